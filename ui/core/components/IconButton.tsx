import type { LucideIcon } from 'lucide-react'
import { Button, type ButtonProps } from './Button'
import { cn } from './cn'
import { Tooltip } from './Tooltip'

type IconButtonProps = Omit<ButtonProps, 'variant' | 'size' | 'children'> & {
  icon: LucideIcon
  /** The tooltip, and the name for screen readers. */
  label: string
  /** Given for a toggle: whether it is on. */
  active?: boolean
  /** The toolbar's icons are 16 pixels, those of panels 14. */
  large?: boolean
  iconClassName?: string
}

export function IconButton({ icon: Icon, label, active, large, className, iconClassName, ...props }: IconButtonProps) {
  return (
    <Tooltip text={label}>
      <Button
        variant="ghost"
        size="icon"
        aria-label={label}
        aria-pressed={active}
        className={cn('size-6', active && 'text-accent hover:text-accent', className)}
        {...props}
      >
        <Icon className={cn(!large && 'size-3.5', iconClassName)} />
      </Button>
    </Tooltip>
  )
}

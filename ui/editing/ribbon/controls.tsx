import { ChevronUp, type LucideIcon } from 'lucide-react'
import { type ReactNode, useState, type WheelEvent } from 'react'
import { Button, type ButtonProps } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { DropdownMenu } from '@/core/components/DropdownMenu'

const LOOKS = {
  active: 'border-accent bg-accent/20 text-accent hover:bg-accent/25',
  danger: 'border-error/50 text-error hover:bg-error/10',
  accent: 'border-accent/50 bg-pick text-accent hover:bg-accent/25',
  plain: 'text-soft hover:text-fg',
}

type RibbonButtonProps = Omit<ButtonProps, 'variant' | 'size'> & {
  look?: keyof typeof LOOKS
  icon?: LucideIcon
  keyHint?: string
  /** In a narrow panel the icon stands for the label. */
  compact?: boolean
}

export function RibbonButton({
  look = 'plain',
  icon: Icon,
  keyHint,
  compact,
  className,
  children,
  ...props
}: RibbonButtonProps) {
  return (
    <Button
      variant="outline"
      size="xs"
      className={cn(
        'gap-1 disabled:pointer-events-auto disabled:cursor-not-allowed disabled:opacity-40',
        LOOKS[look],
        className,
      )}
      // A button that took the focus would also take the next Enter, which is meant for the drawing.
      onMouseDown={(event) => event.preventDefault()}
      {...props}
    >
      {Icon && <Icon />}
      {compact ? <span className="@max-3xl:sr-only">{children}</span> : children}
      {keyHint && <kbd className="font-sans text-2xs opacity-60">{keyHint}</kbd>}
    </Button>
  )
}

export function Divider() {
  return <span className="mx-0.5 h-4 w-px flex-none bg-line" />
}

type UpwardMenuProps = RibbonButtonProps & { label?: ReactNode }

/** A button with a chevron whose children open above it as a menu. */
export function UpwardMenu({ label, className, children, ...button }: UpwardMenuProps) {
  // For whoever works with the pointer, the next Enter is meant for the drawing and must not open the menu again.
  const [byKeyboard, setByKeyboard] = useState(false)
  const trigger = (
    <RibbonButton
      aria-label={button.title}
      className={cn('group', className)}
      onKeyDown={() => setByKeyboard(true)}
      onPointerDown={() => setByKeyboard(false)}
      {...button}
    >
      {label}
      <ChevronUp className="size-3! transition-transform group-data-[state=open]:rotate-180" />
    </RibbonButton>
  )
  return (
    <DropdownMenu side="top" trigger={trigger} returnFocus={byKeyboard} className="min-w-44">
      {children}
    </DropdownMenu>
  )
}

type SplitButtonProps = RibbonButtonProps & { menuTitle: string; menu: ReactNode }

export function SplitButton({ menuTitle, menu, ...main }: SplitButtonProps) {
  return (
    <div className="flex flex-none">
      <RibbonButton className="rounded-r-none" {...main} />
      <UpwardMenu look={main.look} title={menuTitle} className="rounded-l-none border-l-0 px-0.5">
        {menu}
      </UpwardMenu>
    </div>
  )
}

const scrollSideways = (event: WheelEvent) => event.currentTarget.scrollBy({ left: event.deltaY })

type BarProps = { status?: ReactNode; actions: ReactNode; children: ReactNode }

/** All bars are equally high, two rows in a narrow panel, so that the map doesn't shift when one replaces another. */
export function Bar({ status, actions, children }: BarProps) {
  return (
    <div role="toolbar" aria-label="Geometry editing" className="@container flex-none border-t bg-panel text-xs">
      <div className="grid @5xl:flex grid-cols-[minmax(0,1fr)_auto] items-center gap-x-2 gap-y-1 px-1.5 py-1">
        <div
          className="col-span-2 flex h-6 min-w-0 items-center @3xl:gap-1 gap-0.5 overflow-x-auto whitespace-nowrap [scrollbar-width:none]"
          onWheel={scrollSideways}
        >
          {children}
        </div>
        <div className="@5xl:ml-auto min-w-0 shrink-100 truncate pl-0.5 text-2xs text-muted">{status}</div>
        <div className="flex flex-none items-center gap-1">{actions}</div>
      </div>
    </div>
  )
}

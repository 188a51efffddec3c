/*
 * Draws a toggle button with a label, its children as a quieter line below, and an optional icon.
 * It keeps no state: the caller owns `selected` and changes it from its own `onClick`, which
 * arrives through `props`.
 */
import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from './cn'

type ChoiceCardProps = ComponentProps<'button'> & { icon?: LucideIcon; label: string; selected: boolean }

/** One of a few choices that each need a second line, given as the children. */
export function ChoiceCard({ icon: Icon, label, selected, children, ...props }: ChoiceCardProps) {
  // `props` is spread last, so a passed `className` replaces the card's styling, selected look
  // included.
  return (
    <button
      type="button"
      aria-pressed={selected}
      className={cn(
        'flex w-full items-center gap-3 rounded-md border px-3 py-2 text-left transition-colors',
        'disabled:pointer-events-none disabled:opacity-50',
        selected ? 'border-accent bg-accent/10' : 'hover:bg-hover active:bg-press',
      )}
      {...props}
    >
      {Icon && <Icon className={selected ? 'text-accent' : 'text-muted'} />}
      <span className="grid min-w-0">
        <span className="truncate font-medium">{label}</span>
        <span className="grid text-2xs text-muted">{children}</span>
      </span>
    </button>
  )
}

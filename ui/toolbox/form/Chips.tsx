/*
 * Shows the chosen values as chips and, when one is removed, hands the remaining ones to the
 * parent as one joined text. It keeps no state: the parent parses that text and passes the new
 * list back.
 */
import { X } from 'lucide-react'
import { joinCols } from '../operations/r-text'

type ChipsProps = { chosen: readonly string[]; labelOf?(value: string): string; onChange(value: string): void }

/** The entries of a picker of several, each with its way out. */
export function Chips({ chosen, labelOf = (value) => value, onChange }: ChipsProps) {
  // An empty list would still take up a gap in the picker's flex column.
  if (chosen.length === 0) return null
  return (
    <ul className="flex flex-wrap gap-1">
      {chosen.map((value) => (
        <li key={value} className="flex h-5.5 max-w-full items-center rounded bg-pick pl-2 font-mono text-accent">
          <span className="truncate">{labelOf(value)}</span>
          <button
            type="button"
            aria-label={`Remove ${labelOf(value)}`}
            className="grid size-5.5 flex-none place-items-center rounded hover:text-fg"
            // The focus stays in the picker's field.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChange(joinCols(chosen.filter((other) => other !== value)))}
          >
            <X className="size-3" />
          </button>
        </li>
      ))}
    </ul>
  )
}

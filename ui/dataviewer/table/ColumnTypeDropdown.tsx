import { useRef, useState } from 'react'
import { COLUMN_TYPES, type ColumnType } from '@/core/column-types'
import { cn } from '@/core/components/cn'
import { DropdownMenu, MenuItem } from '@/core/components/DropdownMenu'

type Props = { currentType: string; onTypeChange(type: ColumnType): void }

/** The type under a column's name. A single click does nothing, since it may be the start of a column drag. */
export function ColumnTypeDropdown({ currentType, onTypeChange }: Props) {
  const [open, setOpen] = useState(false)
  // The menu takes a press on its own button for one outside; here only the double click may close it.
  const isPressed = useRef(false)
  const label = (
    <button
      type="button"
      title="Double-click to change type"
      className="max-w-full truncate rounded-xs font-normal text-2xs text-muted leading-3.5 hover:text-accent"
      onPointerDown={(event) => {
        event.preventDefault()
        isPressed.current = true
        window.addEventListener('pointerup', () => (isPressed.current = false), { once: true })
      }}
      onDoubleClick={() => setOpen(!open)}
    >
      {currentType}
    </button>
  )
  return (
    <DropdownMenu
      trigger={label}
      open={open}
      onOpenChange={(next) => isPressed.current || setOpen(next)}
      className="min-w-25 font-normal"
    >
      {COLUMN_TYPES.map((type) => (
        <MenuItem
          key={type}
          aria-current={type === currentType}
          className={cn(type === currentType && 'font-medium text-accent')}
          // React would carry the press on to the header cell.
          onPointerDown={(event) => event.stopPropagation()}
          onSelect={() => type !== currentType && onTypeChange(type)}
        >
          {type}
        </MenuItem>
      ))}
    </DropdownMenu>
  )
}

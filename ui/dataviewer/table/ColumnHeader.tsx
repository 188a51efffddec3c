/*
 * Draws the header cell of one column and turns gestures on it into table operations. The name is
 * a button that gives way to a text field while renaming, with the type dropdown below it. Presses
 * go to the column drag by display position, whereas renaming, deleting and type changes go to the
 * operations by column index; the two numbers must not be swapped.
 */
import { useRef, useState } from 'react'
import { cn } from '@/core/components/cn'
import { Input } from '@/core/components/fields'
import { HeaderCell } from '../grid/HeaderCell'
import type { Sheet } from '../grid/sheet'
import type { DrawnColumn } from '../grid/use-drawn-columns'
import { ColumnTypeDropdown } from './ColumnTypeDropdown'
import type { TableOperations } from './operations'
import type { ColumnDrag } from './use-drags'
import type { OpenMenu } from './use-map-links'

type Props = {
  column: DrawnColumn
  sheet: Sheet
  drag: ColumnDrag
  operations: TableOperations
  openMenu: OpenMenu
}

const DROP_LINE = {
  left: 'shadow-[inset_2px_0_var(--color-accent)]',
  right: 'shadow-[inset_-2px_0_var(--color-accent)]',
}

export function ColumnHeader({ column, sheet, drag, operations, openMenu }: Props) {
  const { position } = column
  const [renaming, setRenaming] = useState(false)

  // An empty or unchanged name only closes the field, which is also how Escape cancels. Otherwise
  // the field stays open until the operation has answered, so the old name doesn't flash back
  // while the change is under way.
  async function rename(name: string) {
    if (name !== '' && name !== column.name) await operations.handleRenameColumn(column.index, name)
    setRenaming(false)
  }

  return (
    <HeaderCell
      column={column}
      sheet={sheet}
      className={cn(
        drag.from === position && 'opacity-40',
        drag.target?.position === position && DROP_LINE[drag.target.side],
      )}
      onPointerDown={(press) => renaming || drag.handleColHeaderMouseDown(press, position)}
      onContextMenu={(event) =>
        openMenu(event, [{ label: 'Delete Column', onClick: () => operations.handleDeleteColumn(column.index) }])
      }
    >
      {renaming ? (
        <NameField name={column.name} onFinish={rename} />
      ) : (
        <button
          type="button"
          title="Double-click to rename; double-click+hold to reorder; right-click for options"
          className="h-4 w-full truncate rounded-xs [text-align:inherit]"
          onDoubleClick={() => setRenaming(true)}
          // A click without a pointer is Enter or the space bar.
          onClick={({ detail }) => detail === 0 && setRenaming(true)}
        >
          {column.name}
        </button>
      )}
      <ColumnTypeDropdown
        currentType={column.type}
        onTypeChange={(type) => operations.handleTypeChange(column.index, type)}
      />
    </HeaderCell>
  )
}

function NameField({ name, onFinish }: { name: string; onFinish(name: string): void }) {
  // Enter finishes the field but leaves it mounted while the rename is awaited, so a later blur
  // would finish it again. The ref changes at once, without waiting for a render, and lets only
  // the first finish through.
  const finished = useRef(false)
  function finish(text: string) {
    if (!finished.current) onFinish(text)
    finished.current = true
  }
  return (
    <Input
      autoFocus
      aria-label="Column name"
      className="z-2 -mx-1.5 h-5 w-[calc(100%+0.75rem)] min-w-32 flex-none self-start rounded px-1 font-semibold"
      defaultValue={name}
      onFocus={({ target }) => target.select()}
      onBlur={({ target }) => finish(target.value === name ? name : target.value.trim())}
      onKeyDown={(event) => {
        // While an input method is composing, Enter picks a candidate and must not end the
        // renaming.
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.stopPropagation()
        finish(event.key === 'Enter' ? event.currentTarget.value.trim() : name)
      }}
    />
  )
}

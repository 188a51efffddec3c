/*
 * Draws the header row of the grid: the `#` cell over the row numbers, the cells that `cell` makes
 * for the drawn columns, and the button that adds a column.
 */
import { Plus } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { cn } from '@/core/components/cn'
import { IconButton } from '@/core/components/IconButton'
import { ROW_NUMBER_CELL } from './GridRow'
import { ADD_BTN_WIDTH, rem } from './geometry'
import type { DrawnColumn } from './use-drawn-columns'

type Props = {
  columns: readonly DrawnColumn[]
  /** Of the columns at the right that are not drawn. */
  widthAfter: number
  labelWidth: string
  height: number
  /**
   * Its results are rendered as a list, so each needs a key. A new function on every render would
   * defeat the memo.
   */
  cell(column: DrawnColumn): ReactNode
  onAddColumn(): void
}

/** Like the rows, it is not drawn again for a scroll. */
export const GridHeader = memo(function GridHeader({
  columns,
  widthAfter,
  labelWidth,
  height,
  cell,
  onAddColumn,
}: Props) {
  // The margin before the button fills the width of the undrawn columns, which keeps it at the far
  // end.
  return (
    <thead className="relative z-2 block bg-panel">
      <tr aria-rowindex={1} className="flex border-b" style={{ height }}>
        <th scope="col" className={cn(ROW_NUMBER_CELL, 'flex items-center justify-end')} style={{ width: labelWidth }}>
          #
        </th>
        {columns.map(cell)}
        <td
          className="grid flex-none place-items-center p-0"
          style={{ width: rem(ADD_BTN_WIDTH), marginLeft: rem(widthAfter) }}
        >
          <IconButton icon={Plus} label="Add column" onClick={onAddColumn} />
        </td>
      </tr>
    </thead>
  )
})

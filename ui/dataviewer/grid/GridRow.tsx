import { type MouseEvent, memo, type ReactNode } from 'react'
import { isGeomColumn } from '@/core/column-types'
import { cn } from '@/core/components/cn'
import { digitsFit } from './geometry'
import type { Row } from './sheet'
import type { EditedCell } from './use-cell-editor'
import type { DrawnColumn } from './use-drawn-columns'

/** What the rows of a table can do, and those of a matrix or a vector can't. */
export type RowGestures = {
  selection: ReadonlySet<number>
  selecting: boolean
  dragged: number | null
  onClick(event: MouseEvent, row: number): void
  onNumberPress: ((event: MouseEvent, row: number) => void) | null
  onNumberMenu(event: MouseEvent, row: number): void
  geometryCell(row: number, column: DrawnColumn, held: Row): ReactNode
}

type Props = {
  row: number
  held: Row | undefined
  columns: readonly DrawnColumn[]
  label: string
  labelWidth: string
  height: number
  /** The edited row stays in the page, unseen at this height, when it is scrolled away, or its field would lose the focus. */
  parkedAt: number | undefined
  gestures: RowGestures | undefined
  field: { column: number; element: ReactNode } | null
  onOpen(cell: EditedCell): void
}

export const ROW_NUMBER_CELL =
  'sticky left-0 z-1 flex-none bg-panel p-0 pr-3 text-right font-normal text-2xs text-muted'

/** No column is wide enough for more, and laying out a whole document would stall the scrolling. */
const MAX_DRAWN_CHARS = 1000

export const GridRow = memo(function GridRow(props: Props) {
  const { row, held, columns, label, labelWidth, height, parkedAt, gestures, field, onOpen } = props
  const selected = gestures?.selection.has(row) ?? false

  function onClick(event: MouseEvent) {
    gestures?.onClick(event, row)
    const cell = event.target instanceof Element ? event.target.closest('td') : null
    const column = cell && columns[cell.cellIndex - 1]
    if (held && column && column.index !== field?.column && !isGeomColumn(column.type)) {
      onOpen({ row, column: column.index })
    }
  }

  return (
    <tr
      aria-rowindex={row + 2}
      aria-selected={gestures && selected}
      style={{ top: parkedAt, height, lineHeight: `${height - 1}px` }}
      className={cn(
        'group/row flex border-line/70 border-b',
        selected ? 'bg-pick' : 'hover:bg-hover',
        gestures?.selecting && 'cursor-pointer',
        // Contained, a row is painted once. The field of a text with several lines reaches out of it.
        field ? 'relative z-1' : 'contain-strict',
        parkedAt !== undefined && 'pointer-events-none absolute opacity-0',
      )}
      onClick={onClick}
    >
      <th
        scope="row"
        style={{ width: labelWidth }}
        className={cn(
          ROW_NUMBER_CELL,
          'leading-[inherit]',
          selected
            ? 'bg-linear-to-r from-pick to-pick font-semibold text-accent shadow-[inset_2px_0_var(--color-accent)]'
            : 'group-hover/row:bg-linear-to-r group-hover/row:from-hover group-hover/row:to-hover',
          gestures?.onNumberPress && !gestures.selecting && 'cursor-grab',
          gestures?.dragged === row && 'text-muted/40',
        )}
        onPointerDown={(event) => gestures?.onNumberPress?.(event, row)}
        onContextMenu={(event) => gestures?.onNumberMenu(event, row)}
      >
        {label}
      </th>
      {columns.map((column) => {
        const text = held?.cells[column.index]
        const isGeometry = held && gestures && isGeomColumn(column.type)
        const isEdited = field?.column === column.index
        // Every clipped cell is painted on its own, which a table of numbers can do without.
        const clipped = !isEdited && !(column.alignRight && digitsFit(text ?? '', column.width))
        return (
          <td
            key={column.index}
            aria-colindex={column.position + 2}
            style={column.style}
            className={`${clipped ? 'truncate' : ''} px-2 py-0 ${column.alignRight ? 'text-right' : ''} ${text === 'NA' ? 'text-muted italic' : ''} ${isGeometry || isEdited ? 'relative' : ''}`}
          >
            {isEdited
              ? field.element
              : isGeometry
                ? gestures.geometryCell(row, column, held)
                : text?.slice(0, MAX_DRAWN_CHARS)}
          </td>
        )
      })}
    </tr>
  )
})

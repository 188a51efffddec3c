import { type CSSProperties, type MouseEvent, memo, type ReactNode } from 'react'
import { cn } from '@/core/components/cn'
import { type Column, isGeomColumn } from '../column-types'
import type { Row } from './sheet'
import type { EditedCell } from './use-cell-editor'

/** A column as it is drawn. */
export type DrawnColumn = Column & {
  index: number
  left: number
  width: number
  style: CSSProperties
  alignRight: boolean
}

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
  /** The edited row stays in the page when it is scrolled out of sight, or its field would lose the focus. */
  outOfSight: boolean
  gestures: RowGestures | undefined
  field: { column: number; element: ReactNode } | null
  onOpen(cell: EditedCell): void
}

export const ROW_NUMBER_CELL =
  'sticky left-0 z-1 flex-none bg-panel p-0 pr-3 text-right font-normal text-2xs text-muted'

export const GridRow = memo(function GridRow(props: Props) {
  const { row, held, columns, label, labelWidth, height, outOfSight, gestures, field, onOpen } = props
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
      style={{ height, lineHeight: `${height - 1}px` }}
      className={cn(
        'group/row flex border-line/70 border-b',
        selected ? 'bg-pick' : 'hover:bg-hover',
        gestures?.selecting && 'cursor-pointer',
        outOfSight && 'pointer-events-none absolute top-8 opacity-0',
      )}
      onClick={onClick}
    >
      <th
        scope="row"
        style={{ width: labelWidth }}
        className={cn(
          ROW_NUMBER_CELL,
          'bg-linear-to-r leading-[inherit]',
          selected
            ? 'from-pick to-pick font-semibold text-accent shadow-[inset_2px_0_var(--color-accent)]'
            : 'group-hover/row:from-hover group-hover/row:to-hover',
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
        return (
          <td
            key={column.index}
            style={column.style}
            className={`truncate px-2 py-0 ${column.alignRight ? 'text-right' : ''} ${text === 'NA' ? 'text-muted italic' : ''} ${isGeometry || isEdited ? 'relative' : ''}`}
          >
            {isEdited ? field.element : isGeometry ? gestures.geometryCell(row, column, held) : text}
          </td>
        )
      })}
    </tr>
  )
})

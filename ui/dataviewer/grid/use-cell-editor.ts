import { useEffect, useState } from 'react'
import { isGeomColumn } from '@/core/column-types'
import { type Direction, nextCell } from './geometry'
import type { SeenRow } from './seen'
import type { CellChange, Sheet } from './sheet'
import type { ShownRows } from './shown-rows'

export type EditedCell = {
  row: number
  /** The column's index, not its display position. */
  column: number
  /** The editor came here by adding a row, and adds further ones without asking for as long as it stays open. */
  autoAdd?: boolean
}

export type CellEditor = {
  cell: EditedCell | null
  open(cell: EditedCell): void
  /** `text` is null when nothing was changed. Without a direction the editor closes. */
  commitAndMove(text: string | null, direction: Direction | null): void
  close(): void
}

type Options = {
  sheet: Sheet
  shown: ShownRows
  write(change: CellChange): Promise<boolean>
  /** The editor was sent down from the last row, and has closed. */
  onPastEnd?(cell: EditedCell): void
}

export function useCellEditor({ sheet, shown, write, onPastEnd }: Options): CellEditor {
  const [cell, setCell] = useState<(EditedCell & { seen: SeenRow | undefined }) | null>(null)
  const open = (to: EditedCell | null) => setCell(to && { ...to, seen: sheet.seenRow(to.row) })

  // When the rows or the columns become others, the editor would stand on a cell that it was not opened on.
  useEffect(
    () =>
      sheet.store.subscribe(({ columns, chunks, timesOutdated }, before) => {
        if (timesOutdated !== before.timesOutdated) setCell(null)
        if (columns === before.columns && chunks === before.chunks) return
        const sameColumn = (column: number) => columns[column]?.name === before.columns[column]?.name
        setCell((cell) => (cell && sameColumn(cell.column) && sheet.stillShows(cell.row, cell.seen) ? cell : null))
      }),
    [sheet],
  )

  /** Geometries are drawn, not typed: the editor passes over them. */
  function neighbour(from: EditedCell, direction: Direction): EditedCell | null {
    const { colOrder, columns } = sheet.state
    const next = nextCell(
      shown.placeOf(from.row),
      colOrder.indexOf(from.column),
      shown.count,
      colOrder.length,
      direction,
    )
    const column = next && colOrder[next.col]
    if (!next || column == null) return null
    const to = { ...from, row: shown.rowAt(next.row), column }
    return isGeomColumn(columns[column]?.type ?? '') ? neighbour(to, direction) : to
  }

  function commitAndMove(text: string | null, direction: Direction | null) {
    if (!cell) return
    if (text !== null) {
      const change = { row: cell.row, column: cell.column, text }
      void sheet.handleCellEdit(change, () => write(change))
    }
    const next = direction ? neighbour(cell, direction) : null
    open(next)
    if (!next && direction === 'down') onPastEnd?.(cell)
  }

  return { cell, open, commitAndMove, close: () => setCell(null) }
}

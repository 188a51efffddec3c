import { type KeyboardEvent, useEffectEvent, useLayoutEffect } from 'react'
import { isGeomColumn } from '@/core/column-types'
import { CellField } from './CellField'
import { offsetToShow } from './geometry'
import { rowAt, type SheetState } from './sheet'
import type { ShownRows } from './shown-rows'
import type { CellEditor } from './use-cell-editor'
import type { DrawnColumn } from './use-drawn-columns'
import type { useViewport } from './use-viewport'

type Options = {
  editor: CellEditor
  viewport: ReturnType<typeof useViewport>
  shown: ShownRows
  columns: readonly DrawnColumn[]
  chunks: SheetState['chunks']
  /** The row numbers cover this much of the left edge. */
  numberWidth: number
  singleColumn: boolean | undefined
}

const DOWN_THE_COLUMN = { left: 'up', right: 'down', up: 'up', down: 'down' } as const

/** The editor's field in a grid: brought into sight when it moves or is typed in, and reachable without a pointer. */
export function useCellField({ editor, viewport, shown, columns, chunks, numberWidth, singleColumn }: Options) {
  const { scroller, view, uiScale, scrollTo } = viewport
  const { cell } = editor

  function reveal() {
    const element = scroller.current
    const column = columns.find(({ index }) => index === cell?.column)
    if (!cell || !column || !element) return
    scrollTo(offsetToShow(view.offset, view.height, shown.placeOf(cell.row) * view.rowHeight, view.rowHeight))
    const room = element.clientWidth - numberWidth * uiScale
    element.scrollLeft = offsetToShow(element.scrollLeft, room, column.left * uiScale, column.width * uiScale)
  }
  const onMoved = useEffectEvent(reveal)
  useLayoutEffect(() => {
    if (cell) onMoved()
  }, [cell])

  /** Enter on the grid itself opens the first cell in sight. */
  function onKeyDown(event: KeyboardEvent) {
    const column = columns.find(
      ({ type, left }) => left * uiScale >= event.currentTarget.scrollLeft && !isGeomColumn(type),
    )
    if (event.key !== 'Enter' || event.target !== event.currentTarget || !column || shown.count === 0) return
    event.preventDefault()
    editor.open({ row: shown.rowAt(Math.ceil(view.offset / view.rowHeight)), column: column.index })
  }

  const focusGrid = () => scroller.current?.focus({ preventScroll: true })
  const field = cell && {
    column: cell.column,
    element: (
      <CellField
        cell={rowAt(chunks, cell.row)?.cells[cell.column]}
        upwards={shown.placeOf(cell.row) * view.rowHeight - view.offset > view.height / 2}
        onFinish={(text, direction) => {
          // If there is no next cell, the keyboard stays in the grid.
          if (direction) focusGrid()
          editor.commitAndMove(text, direction && singleColumn ? DOWN_THE_COLUMN[direction] : direction)
        }}
        onEscape={() => {
          editor.close()
          focusGrid()
        }}
        onType={reveal}
      />
    ),
  }
  return { field, onKeyDown }
}

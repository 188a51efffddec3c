import { type ReactNode, type Ref, useEffect, useImperativeHandle } from 'react'
import { useStore } from 'zustand'
import { cn } from '@/core/components/cn'
import { GridHeader } from './GridHeader'
import { GridRow, type RowGestures } from './GridRow'
import { ADD_BTN_WIDTH, chunkOf, drawnRange, fetchedRange, indicesOf, rem, rowNumberWidth } from './geometry'
import { rowAt, type Sheet } from './sheet'
import type { ShownRows } from './shown-rows'
import type { CellEditor } from './use-cell-editor'
import { useCellField } from './use-cell-field'
import { type DrawnColumn, useDrawnColumns } from './use-drawn-columns'
import { useViewport } from './use-viewport'

export type GridHandle = {
  /** Scrolls the row to the middle, unless it is in sight. */
  bringIntoView(row: number): void
  /** The gap between rows that is nearest to that height of the window; 0 is above the first row. */
  gapAt(y: number): number
}

type Props = {
  ref?: Ref<GridHandle>
  sheet: Sheet
  shown: ShownRows
  editor: CellEditor
  header(column: DrawnColumn): ReactNode
  onAddColumn(): void
  /** One column that fills the width, and in which Tab moves down. */
  singleColumn?: boolean
  gestures?: RowGestures
  /** The gap that a dragged row would drop into. */
  dropGap?: number | null
}

/**
 * Rows keep their place in the layer while so many scroll by, and so need not be painted again. Not longer: Chromium
 * remembers every different inline style, and gets slower with each.
 */
const ROWS_PER_ORIGIN = 32

/**
 * Draws the rows in sight and asks the sheet for them. They lie in a layer that sticks to the viewport and is
 * shifted by the offset, so no element ever stands millions of pixels away.
 */
export function Grid({ ref, sheet, shown, editor, header, onAddColumn, singleColumn, gestures, dropGap }: Props) {
  const state = useStore(sheet.store)
  const { chunks, totalRows, shifting } = state
  const edited = editor.cell
  const viewport = useViewport(shown.count)
  const { columns, totalWidth, widthAfter } = useDrawnColumns(state, {
    ...viewport.sideways,
    edited: edited?.column,
    singleColumn,
  })
  const { scroller, view, headerHeight, scrollHeight, onScroll, scrollTo } = viewport
  const { offset, height, rowHeight } = view

  // Tables are numbered plainly, matrices and vectors as R prints them.
  const labelOf = (row: number) => (gestures ? String(row + 1) : `[${row + 1}]`)
  const numberWidth = rowNumberWidth(labelOf(totalRows - 1))

  useEffect(() => {
    const places = indicesOf(fetchedRange({ offset, height, rowHeight }, shown.count))
    sheet.want([...new Set(places.map((place) => chunkOf(shown.rowAt(place))))])
  }, [sheet, shown, offset, height, rowHeight])

  useImperativeHandle(ref, () => ({
    bringIntoView(row) {
      const top = shown.placeOf(row) * rowHeight
      if (top < offset || top + rowHeight > offset + height) scrollTo(top - height / 2)
    },
    gapAt(y) {
      const top = (scroller.current?.getBoundingClientRect().top ?? 0) + headerHeight
      return Math.max(0, Math.min(shown.count, Math.round((y - top + offset) / rowHeight)))
    },
  }))

  const { field, onKeyDown } = useCellField({ editor, viewport, shown, columns, chunks, numberWidth, singleColumn })

  const inSight = indicesOf(drawnRange(view, shown.count)).map(shown.rowAt)
  const parked = edited && !inSight.includes(edited.row) ? edited.row : null
  // In ascending order no row is ever moved in the page, which would cost its field the focus.
  const drawn = parked === null ? inSight : [...inSight, parked].sort((a, b) => a - b)
  const shift = offset % (ROWS_PER_ORIGIN * rowHeight)
  const width = singleColumn ? undefined : rem(numberWidth + totalWidth + ADD_BTN_WIDTH)

  return (
    <section
      ref={scroller}
      aria-label="Rows"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a scrolling region is scrolled by keys, and Enter starts editing
      tabIndex={0}
      className="min-h-0 flex-1 overflow-auto overscroll-none [overflow-anchor:none]"
      onScroll={onScroll}
      onKeyDown={onKeyDown}
    >
      <div className="min-w-full" style={{ width, height: headerHeight + scrollHeight }}>
        <div
          className={cn('sticky top-0', scrollHeight > height && 'overflow-clip')}
          style={{ height: headerHeight + Math.min(height, scrollHeight + 1) }}
        >
          <table
            aria-rowcount={shown.count + 1}
            aria-colcount={state.columns.length + 1}
            className="block text-xs tabular-nums"
          >
            <GridHeader
              columns={columns}
              widthAfter={widthAfter}
              labelWidth={rem(numberWidth)}
              height={headerHeight}
              cell={header}
              onAddColumn={onAddColumn}
            />
            <tbody
              inert={shifting}
              className="relative block transition-opacity will-change-transform inert:opacity-50 inert:delay-300"
              style={{ paddingTop: shift - (offset % rowHeight), transform: `translateY(${-shift}px)` }}
            >
              {drawn.map((row) => (
                <GridRow
                  key={row}
                  row={row}
                  held={rowAt(chunks, row)}
                  columns={columns}
                  label={labelOf(row)}
                  labelWidth={rem(numberWidth)}
                  height={rowHeight}
                  parkedAt={row === parked ? shift + rowHeight : undefined}
                  gestures={gestures}
                  field={row === edited?.row ? field : null}
                  onOpen={editor.open}
                />
              ))}
            </tbody>
          </table>
          {dropGap != null && (
            <div
              className="absolute inset-x-0 z-3 h-0.5 bg-accent"
              style={{ top: headerHeight + dropGap * rowHeight - offset - 1 }}
            />
          )}
        </div>
      </div>
    </section>
  )
}

// Measures in pixels at a UI scale of 1.
export const ROW_HEIGHT = 28
export const HEADER_HEIGHT = 38
const ROW_NUM_WIDTH = 48
export const ADD_BTN_WIDTH = 32
export const MIN_COL_WIDTH = 50
const MAX_ESTIMATED_WIDTH = 300
const CHAR_PX = 7.5
const COL_PAD = 24

export const CHUNK_SIZE = 500
const ROWS_DRAWN_AHEAD = 2
const ROWS_FETCHED_AHEAD = 5

/** Chromium lays out nothing taller than 2^25 device pixels. */
const MAX_DEVICE_PIXELS = 30_000_000

export const rem = (pixels: number) => `${pixels / 16}rem`

export function estimateColWidth(header: string, samples: readonly string[]): number {
  const longest = samples.reduce((length, sample) => Math.max(length, sample.length), header.length)
  return Math.min(MAX_ESTIMATED_WIDTH, Math.max(MIN_COL_WIDTH, longest * CHAR_PX + COL_PAD))
}

/** Digits are all of one width, so this much can be told without measuring. */
export const digitsFit = (text: string, width: number) => text.length * CHAR_PX + COL_PAD <= width

/** Wider than usual only where the longest label would not fit. */
export const rowNumberWidth = (longest: string) => Math.max(ROW_NUM_WIDTH, longest.length * 7 + 18)

/** The part of the rows that is in sight; `offset` is how far the first row lies above it. */
export type Viewport = { offset: number; height: number; rowHeight: number }

/** From `start` up to, not including, `end`. */
export type Range = { start: number; end: number }

function rowsInSight({ offset, height, rowHeight }: Viewport, count: number, ahead: number): Range {
  const start = Math.floor(offset / rowHeight)
  return { start, end: Math.min(start + Math.ceil(height / rowHeight) + ahead, count) }
}

export const drawnRange = (view: Viewport, count: number) => rowsInSight(view, count, ROWS_DRAWN_AHEAD)
export const fetchedRange = (view: Viewport, count: number) => rowsInSight(view, count, ROWS_FETCHED_AHEAD + 1)

/** Up to so many columns are all drawn, and scroll sideways without any work. */
const FEW_COLUMNS = 20
/** Of more, those are drawn that lie within one or two such steps of the viewport. */
export const COLUMN_STEP = 200

/** `left` is the sideways offset, rounded down to a step. */
export function drawnStretch(left: number, width: number, columnCount: number): Range {
  if (columnCount <= FEW_COLUMNS) return { start: 0, end: Number.POSITIVE_INFINITY }
  return { start: left - COLUMN_STEP, end: left + width + 2 * COLUMN_STEP }
}

export const indicesOf = ({ start, end }: Range) => Array.from({ length: end - start }, (_, i) => start + i)
export const chunkOf = (row: number) => Math.floor(row / CHUNK_SIZE)

/** How tall the scrolled element is made, and how many pixels of rows one pixel of it then stands for. */
export function scrollScale(rowsHeight: number, viewHeight: number, pixelRatio: number) {
  const height = Math.min(rowsHeight, Math.floor(MAX_DEVICE_PIXELS / Math.max(1, pixelRatio)))
  return { height, ratio: height < rowsHeight ? (rowsHeight - viewHeight) / (height - viewHeight) : 1 }
}

/** The offset nearest to `offset` at which the stretch from `start` is whole in a view of that length. */
export function offsetToShow(offset: number, viewLength: number, start: number, length: number): number {
  return Math.min(start, Math.max(offset, start + length - viewLength))
}

/** Where an item ends up that is taken from `from` and dropped into the gap before item `gap`. */
export const dropIndex = (from: number, gap: number) => (gap > from ? gap - 1 : gap)

export function moveItem<T>(items: readonly T[], from: number, to: number): T[] {
  return items.toSpliced(from, 1).toSpliced(to, 0, ...items.slice(from, from + 1))
}

export type Direction = 'up' | 'down' | 'left' | 'right'
export type CellPosition = { row: number; col: number }

export function nextCell(
  row: number,
  col: number,
  totalRows: number,
  totalCols: number,
  direction: Direction,
): CellPosition | null {
  const step = { up: -totalCols, down: totalCols, left: -1, right: 1 }[direction]
  const index = row * totalCols + col + step
  if (index < 0 || index >= totalRows * totalCols) return null
  return { row: Math.floor(index / totalCols), col: index % totalCols }
}

/*
 * Checks the pure arithmetic of the grid: column widths, the ranges of rows to draw and fetch, the
 * scaling of tall tables, the dropping of items and the steps between cells.
 */
import { expect, test } from 'vitest'
import {
  type Direction,
  drawnRange,
  dropIndex,
  estimateColWidth,
  fetchedRange,
  moveItem,
  nextCell,
  scrollScale,
} from './geometry'

test('a width follows the longest text, between 50 and 300 pixels', () => {
  // Three characters need 3 * 7.5 + 24 = 46.5, raised to 50; eight need exactly 84.
  expect(estimateColWidth('[1]', [])).toBe(50)
  expect(estimateColWidth('id', ['x', '12345678'])).toBe(84)
  expect(estimateColWidth('id', ['x'.repeat(100)])).toBe(300)
})

test('two rows are drawn beyond the viewport and five are fetched, never past the end', () => {
  const view = { offset: 1480 * 28 + 5, height: 600, rowHeight: 28 }
  // 600 pixels take 22 rows of 28, so drawing ends at 1480 + 22 + 2. Fetching adds one more for
  // the row cut off at the top: 1480 + 22 + 6.
  expect(drawnRange(view, 5000)).toEqual({ start: 1480, end: 1504 })
  expect(fetchedRange(view, 5000)).toEqual({ start: 1480, end: 1508 })
  expect(fetchedRange(view, 1500).end).toBe(1500)
})

test.each([
  [1_000_000, 2],
  [10_000_000, 1],
  [10_000_000, 3],
])('%i rows on a display of scale %i fit into an element, and its end is theirs', (rows, pixelRatio) => {
  const { height, ratio } = scrollScale(rows * 28, 600, pixelRatio)
  expect(height * pixelRatio).toBeLessThan(2 ** 25)
  // Scrolled to its end, the shortened element must stand for the last offset of the real rows.
  expect((height - 600) * ratio).toBeCloseTo(rows * 28 - 600)
})

test.each([
  [3, 1, [0, 3, 1, 2]],
  [0, 2, [1, 0, 2, 3]],
  [2, 3, [0, 1, 2, 3]],
  [0, 4, [1, 2, 3, 0]],
])('item %i dropped into gap %i', (from, gap, order) => {
  // Gaps are counted before the item is taken out: from 0, gap 2 becomes index 1.
  expect(moveItem([0, 1, 2, 3], from, dropIndex(from, gap))).toEqual(order)
})

test.each<[number, number, Direction, object | null]>([
  [0, 2, 'right', { row: 1, col: 0 }],
  [1, 0, 'left', { row: 0, col: 2 }],
  [0, 1, 'down', { row: 1, col: 1 }],
  [1, 2, 'right', null],
  [0, 0, 'left', null],
  [1, 0, 'down', null],
  [0, 2, 'up', null],
])('from row %i, column %i of 2 x 3, %s', (row, col, direction, next) => {
  expect(nextCell(row, col, 2, 3, direction)).toEqual(next)
})

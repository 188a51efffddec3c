/*
 * Checks how plain, shift and ctrl clicks turn one selection and anchor into the next, first with
 * ten rows shown, then with three of them.
 */
import { expect, test } from 'vitest'
import { allRows, onlyRows } from '../grid/shown-rows'
import { afterRowClick } from './row-click'

const keys = (held: string) => ({ shiftKey: held.includes('shift'), ctrlKey: held.includes('ctrl'), metaKey: false })

// With anchor 7 and a click on 5, the range 5 to 7 goes behind [0, 7], and the repeated 7 keeps
// its first place.
test.each([
  ['', [1, 2], 2, 5, { rows: [5], anchor: 5 }],
  ['shift', [1], null, 5, { rows: [5], anchor: 5 }],
  ['shift ctrl', [1], null, 5, { rows: [1, 5], anchor: 5 }],
  ['shift', [0, 7], 7, 5, { rows: [0, 7, 5, 6], anchor: 7 }],
  ['ctrl', [1, 2], 2, 1, { rows: [2], anchor: 2 }],
  ['ctrl', [2], 2, 2, { rows: [], anchor: null }],
])('keys "%s" with %j selected, anchor %s, on row %i', (held, rows, anchor, row, expected) => {
  expect(afterRowClick({ rows, anchor }, row, keys(held), allRows(10))).toEqual(expected)
})

test('a range takes in no hidden rows', () => {
  const rows = [1, 4, 8]
  expect(afterRowClick({ rows, anchor: 1 }, 8, keys('shift'), onlyRows(rows, 10)).rows).toEqual(rows)
})

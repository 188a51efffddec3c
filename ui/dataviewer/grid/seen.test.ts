/*
 * Checks which rows of a chunk count as still in their places when the rows are read again. Tables
 * are written as short strings, and the expected flags follow the order of the rows seen before.
 */
import { expect, test } from 'vitest'
import { keptPlaces } from './seen'

/**
 * `a x 1, b x 2` becomes two rows of three cells each, without keys.
 */
const rowsOf = (table: string) => table.split(', ').map((row) => ({ cells: row.split(' '), key: null }))

test.each<[what: string, seen: string, now: string, inPlace: boolean[]]>([
  ['a column was recomputed', 'a x 1, b x 2, c x 3', 'a x 2, b x 4, c x 6', [true, true, true]],
  ['two rows are alike but for it', 'a x 1, a x 2, c x 3', 'a x 2, a x 4, c x 6', [false, false, true]],
  ['the table was sorted', 'a x 1, b x 2, c x 3', 'c x 3, b x 2, a x 1', [false, false, false]],
  ['it was sorted within its groups', 'a x 1, a y 2, b x 3', 'a y 2, a x 1, b x 3', [false, false, true]],
  ['a row was removed', 'a x 1, b x 2, c x 3', 'a x 2, b x 4', [false, false, false]],
  ['rows were added and a column recomputed', 'a x 1, b x 2', 'a x 2, b x 4, a x 6', [true, true]],
  ['the only row is another one', 'a x 1', 'b y 2', [false]],
])('%s', (_what, seen, now, inPlace) => {
  const chunk = rowsOf(seen)
  // Only rows seen before are asked about, so added rows have no flag.
  expect(chunk.map((_, row) => keptPlaces(chunk, chunk, rowsOf(now))(row))).toEqual(inPlace)
})

test('a row like another one that the grid holds elsewhere is not known again', () => {
  // Both `a x 1` and `a x 9` begin with `a x`, so only the row with `b` can be told apart.
  const [chunk, elsewhere] = [rowsOf('a x 1, b x 2'), rowsOf('a x 9')]
  const isInPlace = keptPlaces([...chunk, ...elsewhere], chunk, rowsOf('a x 2, b x 4'))
  expect([isInPlace(0), isInPlace(1)]).toEqual([false, true])
})

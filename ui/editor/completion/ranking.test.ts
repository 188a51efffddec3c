/*
 * Pins the scores of fuzzyMatch and the order and number of rank's results.
 */
import { expect, test } from 'vitest'
import { fuzzyMatch, rank } from './ranking'

test.each([
  ['df', 'df2', 997, [0, 1]],
  ['Df', 'df', 898, [0, 1]],
  ['gb', 'group_by', 9.6, [0, 6]],
  ['fltr', 'filter', 10.7, [0, 2, 3, 5]],
  ['rc', 'readCsv', 9.65, [0, 4]],
])('%s matches %s', (query, label, score, matched) => {
  expect(fuzzyMatch(query, label)).toEqual({ score: expect.closeTo(score), matched })
})

const ranked = (prefix: string, biases: Record<string, number>) =>
  rank(
    Object.entries(biases).map(([label, bias]) => ({ id: label, label, bias })),
    prefix,
  ).map(({ label }) => label)

test('prefix matches go by length whatever their bias, weak matches by bias first', () => {
  // `nothing` has no "a" and drops out; `NA` gets 898 for its other case, behind the 993 of
  // `na_long`.
  const biases = { n_a: 4, nxxa: -2, nothing: 0, NA: 8, na_long: -2, nan: 4 }
  expect(ranked('na', biases)).toEqual(['nan', 'na_long', 'NA', 'nxxa', 'n_a'])
})

test('the best 60 are kept, wherever they stood', () => {
  // 77 and 200 share no factor, so this yields x100 to x299 once each, out of order.
  const names = Array.from({ length: 200 }, (_, i) => `x${100 + ((i * 77) % 200)}`)
  expect(ranked('x', Object.fromEntries(names.map((name) => [name, 0])))).toEqual(names.toSorted().slice(0, 60))
})

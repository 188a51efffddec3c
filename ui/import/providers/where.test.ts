/*
 * Checks the exact text of the where clauses that buildWhere produces. Each row pairs a dialect
 * with one filter and the clause expected from it, and the filter is wrapped in a query so that
 * the incomplete ones are dropped on the way.
 */
import { expect, test } from 'vitest'
import { filter, queryOf } from '../../../tests/support/queries'
import { ARCGIS, buildWhere, CQL, ODATA, POSTGRES, SOQL } from './where'

// 9007199254740993 is 2^53 + 1, which a JavaScript number cannot hold, so that row fails if the
// digits ever pass through Number. 2024 is a leap year, so the day after 28 February is the 29th.
// 9999-12-31 has no next day to compare with, hence its `<=`.
test.each([
  [CQL, filter('n', 'is', "O'Brien"), "n = 'O''Brien'"],
  [CQL, filter('n', 'eq', ' 007 '), 'n = 7'],
  [CQL, filter('n', 'gte', '1e3'), 'n >= 1000'],
  [CQL, filter('n', 'eq', '9007199254740993'), 'n = 9007199254740993'],
  [CQL, filter('n', 'lt', '1 OR 1=1'), "n < '1 OR 1=1'"],
  [CQL, filter('n', 'between', '1', ' '), ''],
  [CQL, filter('n', 'isAnyOf'), ''],
  [CQL, filter('d', 'on', '2024-02-28'), "d >= '2024-02-28' AND d < '2024-02-29'"],
  [CQL, filter('d', 'before', '2024-02-28'), "d < '2024-02-28'"],
  [CQL, filter('d', 'after', '2023-12-31'), "d >= '2024-01-01'"],
  [CQL, filter('d', 'dateBetween', '2024-01-01', '9999-12-31'), "d >= '2024-01-01' AND d <= '9999-12-31'"],
  [ARCGIS, filter('d', 'dateBetween', '2024-01-01', '2024-01-31'), "d >= DATE '2024-01-01' AND d < DATE '2024-02-01'"],
  [ARCGIS, filter('n', 'contains', "it's"), "n LIKE '%it''s%'"],
  [POSTGRES, filter('a"b', 'contains', 'x'), `"a""b" ILIKE '%x%'`],
  [POSTGRES, filter('n', 'isAnyOf', '1', '2'), `"n" IN ('1', '2')`],
  [SOQL, filter('n', 'contains', 'x'), "upper(n) like upper('%x%')"],
  [SOQL, filter('n', 'between', '.5', '2.50'), 'n between 0.5 and 2.5'],
  [ODATA, filter('n', 'isAnyOf', 'a', 'b'), "(n eq 'a' or n eq 'b')"],
  [ODATA, filter('n', 'between', '1', '2'), '(n ge 1 and n le 2)'],
  [ODATA, filter('n', 'contains', "'"), "contains(n,'''')"],
  [ODATA, filter('n', 'is', 'true'), "n eq 'true'"],
  [ODATA, { ...filter('n', 'isAnyOf', 'true', 'true or 1'), type: 'boolean' }, "(n eq true or n eq 'true or 1')"],
])('where clause %#', (dialect, one, clause) => {
  expect(buildWhere(queryOf(one), dialect)).toBe(clause)
})

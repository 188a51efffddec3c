/*
 * Pins down the rules of the filter form: how a service's type word becomes a kind, which operator
 * a new or moved filter gets, how a map point becomes two equality filters, and which filters are
 * held back. The helpers run on plain data, without a service or a component.
 */
import { expect, test } from 'vitest'
import { filter, queryOf } from '../../../tests/support/queries'
import { newFilter, pointFields, withField, withPoint } from './filter-edits'
import { completeFilters, defaultOpsFor, fieldKind, UNREADABLE, unsentIssue } from './query'

// The patterns are partly anchored, and these words probe the edges. "interval" is numeric because
// it starts with "int", while "point" merely ends in it and stays text. "longtext" is text because
// "long" must be the whole word.
test.each([
  ['timestamp', ['esriFieldTypeDate', 'floating_timestamp', 'dateTime', 'time']],
  [
    'numeric',
    ['int4', 'interval', 'bigserial', 'esriFieldTypeOID', 'esriFieldTypeSingle', 'long', 'ubyte', 'unsignedInt'],
  ],
  ['text', ['esriFieldTypeString', 'boolean', 'point', 'longtext', '']],
])('types of the kind %s', (kind, types) => {
  // Collecting the misfits makes a failure name the types that were misread.
  expect(types.filter((type) => fieldKind(type) !== kind)).toEqual([])
})

test('a new filter takes the first operator on offer when the default is not', () => {
  expect(newFilter({ id: 'n', type: 'int' }, () => ['between', 'lt']).op).toBe('between')
})

test('another column keeps the operator only within its kind, and never the value', () => {
  // "contains" is on offer for text but not for numbers, so the second move falls back to "eq".
  const contains = filter('a', 'contains', 'x')
  expect(withField(contains, { id: 'b', type: 'text' }, defaultOpsFor)).toMatchObject({ op: 'contains', value: '' })
  expect(withField(contains, { id: 'n', type: 'int' }, defaultOpsFor)).toMatchObject({ op: 'eq', kind: 'numeric' })
})

test('a point needs two numeric fields, and setting it again changes the same two filters', () => {
  const lon = { id: 'LON', type: 'double' }
  expect(pointFields([{ id: 'lat', type: 'string' }, lon])).toBeUndefined()
  const fields = { lat: 'Latitude', lng: 'LON' }
  expect(pointFields([{ id: 'Latitude', type: 'double' }, lon])).toEqual(fields)

  // The range already sits on LON, so its filter is reused under its own id: the operator turns to
  // "eq" and the upper bound is emptied. The longitude -0.000001 rounds to "0", without a minus
  // sign.
  const range = filter('LON', 'between', '1', '2')
  const { filters } = withPoint(withPoint(queryOf(range), fields, [10, 10]), fields, [-0.000001, 45.1234567])
  expect(filters).toMatchObject([
    { id: range.id, op: 'eq', value: '0', value2: '' },
    { field: 'Latitude', op: 'eq', value: '45.12346' },
  ])
})

// UNREADABLE is white space to trim(), so such a filter counts as incomplete, yet it is reported.
// A range with both bounds empty is merely unused and raises nothing.
test.each([
  [filter('n', 'eq', UNREADABLE), 'The filter on n holds no number.'],
  [filter('d', 'on', UNREADABLE), 'The filter on d holds no date.'],
  [filter('n', 'between', '1', ''), 'The filter on n lacks one of its two values.'],
  [filter('n', 'between', '', ''), undefined],
  [filter('n', 'eq', ''), undefined],
])('a value that would not be sent is an issue: %#', (given, issue) => {
  expect(unsentIssue(queryOf(given))).toBe(issue)
  expect(completeFilters(queryOf(given))).toEqual([])
})

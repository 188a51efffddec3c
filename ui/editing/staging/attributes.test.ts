/*
 * Checks how text typed for a column becomes R code: first single values, accepted or refused,
 * then whole assignments.
 */
import { expect, test } from 'vitest'
import { attributeCode, rValueFor } from './attributes'

test.each([
  ['integer', ' 12 ', '12L'],
  ['units', '2.5', '2.5'],
  ['numeric', '-1e3', '-1e3'],
  ['numeric', '-0x1F', '-0x1F'],
  ['logical', 'f', 'F'],
  ['logical', 'NA', 'NA'],
  ['character', 'na', 'NA'],
  ['character', 'a"b\\', '"a\\"b\\\\"'],
  ['Date', '2024-02-29', 'as.Date("2024-02-29")'],
])('%s column: %j is written as %s', (type, text, value) => {
  expect(rValueFor(type, text, 'x$a')).toBe(value)
})

// JavaScript's Number would read 0b11 as 3 and turn 1e999 into Infinity, so both need an explicit
// refusal.
test.each([
  ['numeric', '12,500', 'a number'],
  ['difftime', 'soon', 'a number'],
  ['numeric', '0b11', 'a number'],
  ['numeric', '1e999', 'a number'],
  ['integer', 'quit()', 'a number'],
  ['logical', 'yes', 'TRUE, FALSE or NA'],
])('%s column: %j is refused', (type, text, wanted) => {
  // A string given to toThrow matches any part of the message, so the examples that follow "a
  // number" can be left out.
  expect(() => rValueFor(type, text, 'x$a')).toThrow(`"${text}" is not ${wanted}`)
})

test('fields go to their row, a new level with them', () => {
  const table = { path: 'e1$`my data`', classes: ['sf'], columns: [], sfColumn: null, totalRows: 3 }
  const fields = [
    { name: 'say "hi"', type: 'character', text: 'hi' },
    { name: 'kind', type: 'factor', text: 'park' },
  ]
  // Row 2 counts from zero and becomes 3L. The level has to be added before the assignment, or R
  // would store NA.
  expect(attributeCode(table, 2, fields).split('\n')).toEqual([
    'e1$`my data`[3L, "say \\"hi\\""] <- "hi"',
    'levels(e1$`my data`[["kind"]]) <- union(levels(e1$`my data`[["kind"]]), "park")',
    'e1$`my data`[3L, "kind"] <- "park"',
  ])
})

test('a column of several columns is refused, for one text would fill them all', () => {
  // The refusal comes from `storage`, before the text is looked at, so a valid number such as 5
  // fails too.
  const field = { name: 'xy', type: 'matrix', storage: 'nested', text: '5' }
  const table = { path: 'x', classes: ['sf'], columns: [], sfColumn: null, totalRows: 3 }
  expect(() => attributeCode(table, 2, [field])).toThrow('xy can only be filled in from the console')
})

import { expect, test } from 'vitest'
import { suggestNames } from './completion'

const NAMES = ['df', 'DF', 'df2', ...'abcdefg']

test.each([
  ['df', []],
  ['see [df', ['DF', 'df2']],
  ['see [df]', []],
  ['[df] and [', NAMES.slice(0, 8)],
])('"%s" offers %j', (input, expected) => {
  expect(suggestNames(input, NAMES)).toEqual(expected)
})

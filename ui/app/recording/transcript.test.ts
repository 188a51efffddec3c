/*
 * Checks how console entries are appended to a script: which kinds are copied, how output turns
 * into comments, and when the line that loads the session's functions is added. The expected texts
 * are exact, line breaks included.
 */
import { expect, test } from 'vitest'
import type { ConsoleEntryType } from '@/core/stores/session'
import { appendEntries } from './transcript'

/**
 * In the case of the final line break, 'a\n' splits into 'a' and an empty line, so 'b' is pushed
 * as a third line and a blank one remains between them.
 */
type Case = [name: string, script: string, entries: [ConsoleEntryType, string][], withOutput: boolean, expected: string]

// biome-ignore format: one case to a line
test.each<Case>([
  ['an empty script gets the bare code', '', [['input', 'x <- 1'], ['output', 'no']], false, 'x <- 1'],
  ['a final line break stays', 'a\n', [['input', 'b']], false, 'a\n\nb'],
  ['status lines are never copied', 'a', [['info', 'R session ready.']], true, 'a'],
  ['output becomes comments', '', [['input', '1:3'], ['output', '[1] 1 2 3\n']], true, '1:3\n# [1] 1 2 3\n# '],
  ['lines that come one by one stay together', 'f()\n# one\n# ', [['output', 'two\n']], true, 'f()\n# one\n# two\n# '],
  ['no line of an error becomes code', '', [['error', 'a\rq()\r\nq()']], true, '# a\n# q()\n# q()'],
])('%s', (_name, script, entries, withOutput, expected) => {
  const history = entries.map(([type, text], i) => ({ id: String(i), type, text, timestamp: 0 }))
  // No functions script is passed, so these cases never get a loading line.
  expect(appendEntries(script, history, withOutput)).toBe(expected)
})

test("the session's own functions are fetched once, before the first code that calls one", () => {
  const record = (script: string, text: string) =>
    appendEntries(script, [{ id: text, type: 'input', text, timestamp: 0 }], false, 'C:\\Tervik\\functions.R')
  // Each step's result is the next step's script. The first call gets no loading line, since the
  // underscore before "tervik_" leaves no word boundary; the third finds the line that the second
  // added.
  const script = ['my_tervik_tool(x)', 'y <- tervik_linearize(x)', 'tervik_calc_crs(y)'].reduce(record, '')
  // The explanatory comment is filtered out. String.raw keeps both backslashes, as R needs them
  // escaped inside its string.
  expect(script.split('\n').filter((line) => !line.startsWith('#'))).toEqual([
    'my_tervik_tool(x)',
    String.raw`if (!exists("tervik_linearize")) source("C:\\Tervik\\functions.R", chdir = TRUE)`,
    'y <- tervik_linearize(x)',
    'tervik_calc_crs(y)',
  ])
})

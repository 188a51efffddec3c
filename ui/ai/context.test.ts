/*
 * Pins down the exact text that the context builders make of hand-made listings, console entries
 * and a stubbed R client. One API key is put in the key store as the module loads, so that the
 * sections can be seen to mask it. Most results are compared as whole strings, so a moved blank
 * line or heading in a builder fails here too.
 */
import { expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import type { EnvironmentObject } from '@/core/r/protocol'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { buildConsoleContext, buildEnvContext, buildSystemPrompt, truncateForModel } from './context'

const KEY = 'abcdefgh12345678'
useApiKeysStore.setState({ keys: { census: KEY } })

function object(name: string, cls: string, more: Partial<EnvironmentObject> = {}): EnvironmentObject {
  return {
    name,
    class: cls,
    size: 0,
    length: null,
    dim: null,
    preview: '…',
    isEnvironment: false,
    isList: false,
    ...more,
  }
}
const entry = (name: string, ...objects: EnvironmentObject[]) => ({
  name,
  isSearchPath: name.startsWith('package:'),
  objects,
})

test("the environment section lists the user's objects, under headings when there are several environments", () => {
  const columns = [
    { name: 'a', type: 'numeric' },
    { name: 'b', type: 'factor' },
  ]
  // The objects take the branches of the dimension note in turn: `dim` wins over `length`, an
  // unknown extent becomes `?`, a length stands alone, and `e` has neither.
  const global = entry(
    '.GlobalEnv',
    object('df', 'data.frame', { dim: [150, 2], length: 2, columns }),
    object('lazy', 'tbl_dbi', { dim: [null, 3] }),
    object('key', 'character', { length: 1, preview: KEY }),
    object('e', 'environment'),
  )
  const lines = [
    '- `df`: data.frame [150×2] — …',
    '  columns: a (numeric), b (factor)',
    '- `lazy`: tbl_dbi [?×3] — …',
    '- `key`: character (length 1) — ********',
    '- `e`: environment — …',
  ].join('\n')
  const base = entry('package:base', object('pi', 'numeric'))
  expect(buildEnvContext([global, base])).toBe(`## R Environment\n${lines}`)
  // `Autoloads` is no search path entry, so it counts as a second environment and brings in the
  // headings, but being empty it gets none itself.
  expect(buildEnvContext([global, entry('Autoloads')])).toBe(`## R Environment\n\n### .GlobalEnv\n${lines}`)
  expect(buildEnvContext([base])).toBe('')
})

test('the console section is single-spaced, and masked before it is cut', () => {
  const history = (...given: Parameters<typeof buildConsoleContext>) => buildConsoleContext(...given).split('\n\n')[1]
  const entries = [
    { type: 'info', text: 'ready' },
    { type: 'input', text: 'f(\n1)' },
    { type: 'output', text: '[1] 1\n' },
    { type: 'error', text: 'no' },
  ] as const
  expect(history(entries, 3)).toBe('> f(\n1)\n[1] 1\n[error] no')
  // Masked, the line is `> ********🌍🌍`, and its last 6 characters are four asterisks and both
  // globes. Cut first, it would have shown `5678` of the key.
  expect(history([{ type: 'input', text: `${KEY}🌍🌍` }], 25, 6)).toBe('****🌍🌍')
  expect(buildConsoleContext([])).toBe('')
})

test('rows are asked for once per named object, and of no function', async () => {
  const table = { totalRows: 9, classes: [], sfColumn: null, storages: [] }
  const asked = vi.spyOn(rClient, 'getObjectDataFrame').mockImplementation(async (name) => {
    if (name === 'iris' || name === 'süd 2') throw new Error('timeout')
    return { success: true, ...table, columns: [{ name: 'k', type: '' }], rows: name === '_raw' ? [[KEY], ['2']] : [] }
  })
  const show = object('show', 'standardGeneric', { isFunction: true })
  const listing = [
    entry('.GlobalEnv', object('_raw', 'data.frame'), object('unnamed', 'data.frame'), object('süd 2', 'sf')),
    entry('attached', object('.t', 'data.frame')),
    entry('package:x', object('iris', 'data.frame'), object('with', 'function'), show),
  ]
  const prompt = await buildSystemPrompt('show [.t] with iris, [_raw], [süd 2] and _raw.', listing, [], true)
  // Bare words come first, in the order of the text, then the bracketed ones. `.t` is found only
  // by its brackets, and `_raw` is asked for once though it is named twice.
  expect(asked.mock.calls).toEqual([
    ['iris', 'package:x', 'iris', 0, 5],
    ['_raw', '.GlobalEnv', '`_raw`', 0, 5],
    ['.t', 'as.environment("attached")', '.t', 0, 5],
    ['süd 2', '.GlobalEnv', '`süd 2`', 0, 5],
  ])
  // The two names whose request threw have no heading. `.t` has columns but no rows, so its table
  // ends after the rule.
  expect(prompt.split('directly from the data.\n\n')[1]).toBe(
    '## Referenced Object Previews\n### `_raw` preview\n| k |\n| --- |\n| ******** |\n| 2 |\n\n### `.t` preview\n| k |\n| --- |\n',
  )
})

test('a long result keeps its head and its tail, counted in characters', () => {
  // A globe is one character but two UTF-16 units: 4800 + 3200 makes exactly 8000 characters,
  // which is let through, and 12800 units.
  const [head, tail] = ['🌍'.repeat(4800), 'z'.repeat(3200)]
  expect(truncateForModel(head + tail)).toBe(head + tail)
  expect(truncateForModel(`${head}-${tail}`)).toBe(`${head}\n… [1 characters truncated] …\n${tail}`)
})

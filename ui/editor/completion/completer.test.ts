/*
 * Tests the completer with the real stores and ranking behind it; just the calls to R are mocked.
 * Before each test the stores are filled with the same small session. A test types into textBox,
 * which stands in for the editor and waits for the mocked answers, then presses keys and looks at
 * the text or at the labels on offer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import type { EnvironmentEntry, EnvironmentObject } from '@/core/r/protocol'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { createCompleter } from './completer'

function environment(name: string, classes: Record<string, string>): EnvironmentEntry {
  const blank = { size: 0, length: null, dim: null, preview: '', isEnvironment: false, isList: false }
  const objects = Object.entries(classes).map(
    ([name, rClass]): EnvironmentObject => ({ ...blank, name, class: rClass }),
  )
  return { name, isSearchPath: name.startsWith('package:'), objects }
}

/**
 * sd is here and in STATS, where this one masks it, so stats::s must offer ts<- alone. router is
 * also listed in systemNames, and rout must therefore offer nothing.
 */
const GLOBAL = environment('.GlobalEnv', {
  df: 'data.frame',
  Maß: 'data.frame',
  lst: 'list',
  sd: 'function',
  router: 'function',
})
/**
 * if and ts<- are there for their spelling: the first is inserted bare, the second in backticks.
 */
const STATS = environment('package:stats', {
  median: 'function',
  me: 'numeric',
  NAflag: 'function',
  sd: 'function',
  if: 'function',
  'ts<-': 'function',
})
const COLUMNS = ['height', 'my col'].map((name) => ({ name, type: 'numeric' }))
// The slice picks df alone, and the one in the next line picks me. Their column names, medi and
// NAfl, are words that Enter must leave alone once a script uses them as columns. They differ from
// what the mocked fetch returns for df.
for (const table of GLOBAL.objects.slice(0, 1)) table.columns = [{ name: 'medi', type: 'numeric' }]
for (const table of STATS.objects.slice(1, 2)) table.columnNames = ['NAfl']

/** A text box with a completer; "|" in `shown()` is the cursor. */
function textBox() {
  const box = { text: '', offset: 0, focused: true }
  const completer = createCompleter({
    // Null without the focus, as the host's contract demands; the test of late answers relies on
    // it.
    place: () => (box.focused ? { text: box.text, offset: box.offset } : null),
    caretRect: () => ({ left: 0, top: 0, height: 0 }),
    insert({ from, to, insertText, caret }) {
      box.text = box.text.slice(0, from) + insertText + box.text.slice(to)
      // The caret counts from the start of the replaced text: median() with caret 7 puts the
      // cursor between the parentheses.
      box.offset = from + caret
    },
  })
  return {
    box,
    completer,
    // Replaces the whole text instead of adding to it, and puts the cursor between text and after.
    async type(text: string, after = '') {
      Object.assign(box, { text: text + after, offset: text.length })
      completer.query()
      // The mocked promises settle before setImmediate fires, so a list that opens only with R's
      // answer is there when this returns.
      await new Promise(setImmediate)
    },
    // A closed list reads as an empty one.
    offered: () => completer.store.getState()?.candidates.map(({ label }) => label) ?? [],
    shown: () => `${box.text.slice(0, box.offset)}|${box.text.slice(box.offset)}`,
  }
}

beforeEach(() => {
  useEnvironmentStore.setState({ environments: [GLOBAL, STATS], systemNames: ['router'] })
  const installed = (name: string, loaded: boolean) => ({ name, version: '1.0', loaded, isBase: false })
  // sf is installed in two libraries but must be offered once.
  usePackagesStore.getState().setLibraries([
    { path: 'a', packages: [installed('sf', false), installed('stats', true)] },
    { path: 'b', packages: [installed('sf', false)] },
  ])
  const noRows = { rows: [], totalRows: 0, classes: ['data.frame'], sfColumn: null, storages: [] }
  vi.spyOn(rClient, 'getObjectDataFrame').mockResolvedValue({ success: true, columns: COLUMNS, ...noRows })
  vi.spyOn(rClient, 'getObjectFormals').mockResolvedValue({ success: true, args: [{ name: 'na.rm', default: '' }] })
})

// Also drops the recorded calls, which some tests count.
afterEach(() => vi.restoreAllMocks())

test.each([
  ['medi', '', 'median(|)'],
  ['mda', '', 'median(|)'],
  ['medi', '(x)', 'median|(x)'],
  ['median(', ')', 'median(na.rm = |)'],
  ['df$my', '', 'df$`my col`|'],
  ['df[["my', '"]]', 'df[["my col|"]]'],
  ['ts', '', '`ts<-`(|)'],
  ['if', '', 'if(|)'],
  ['lib', '', 'library(|)'],
  ['ggpl', '', 'ggplot(|, aes()) +\n  geom_()'],
])('Tab after %j before %j gives %j', async (typed, after, result) => {
  const { type, completer, shown } = textBox()
  await type(typed, after)
  completer.handleKey('Tab')
  expect(shown()).toBe(result)
})

// The order counts too: stats is loaded and has the lower bias, so it comes before sf. After a
// bare single quote nothing opens, because an empty word needs one of a few characters before it,
// and a space is not among them either.
test.each([
  ['library(', ['stats', 'sf']],
  ['library("', ['stats', 'sf']],
  ["library('", []],
  ['stats::s', ['ts<-']],
  ['rout', []],
  ['lst$', []],
  ['median(df, ', []],
  ['x <- "text"', []],
])('%j offers %j', async (typed, labels) => {
  const { type, offered } = textBox()
  await type(typed)
  expect(offered()).toEqual(labels)
})

test.each([
  ['med', true],
  ['df$h', true],
  ['med.1 + med', true],
  ['NAfl', true],
  // Offered itself, known to R, a word of R, a name of the script's own, a table's column, and that of a package's table.
  ['df', false],
  ['me', false],
  ['median(NA', false],
  ['function(x, med) x + med', false],
  ['lm(NAflag ~ medi', false],
  ['lm(data = me, NAfl', false],
  ['mda', false],
  // Names that are being given.
  ['df |> median() -> med', false],
  ['function(x = NA,\n  med', false],
  ['function(x = med', true],
  ['median(', false],
  ['library(', false],
  ['fit()$', false],
  ['df$', true],
  ['Maß$', true],
  ['stats::', true],
  ['stats:::', true],
])('whether Enter after %j accepts instead of ending the line: %s', async (typed, accepts) => {
  const { type, completer, offered } = textBox()
  await type(typed)
  // Enter returns false with no list open as well, so the false rows prove something only if there
  // is one.
  expect(offered()).not.toEqual([])
  expect(completer.handleKey('Enter')).toBe(accepts)
})

test('Enter accepts after a word too when the list was asked for or walked, also after typing on', async () => {
  const { type, completer, shown } = textBox()
  await type('median(')
  // The two arrows lead back to the first candidate, but moving marks the list as wanted. Without
  // that, Enter after an opening bracket would end the line.
  for (const key of ['ArrowDown', 'ArrowUp', 'Enter']) completer.handleKey(key)
  expect(shown()).toBe('median(na.rm = |')
  await type('me')
  completer.query('manual')
  await type('med')
  completer.handleKey('Enter')
  expect(shown()).toBe('median(|)')
  // The wish lasts as long as the name begins at the same place. me and med both begin at 0,
  // whereas after median( the name begins at 7, so Enter ends the line again.
  await type('mda')
  completer.query('manual')
  await type('median(')
  expect(completer.handleKey('Enter')).toBe(false)
})

test('Enter sends the name of what R still computes', async () => {
  const { type, completer } = textBox()
  // Code that R hasn't finished yet will define med, so the word already means something.
  rClient.awaited.add('med <- slow()')
  await type('med')
  expect(completer.handleKey('Enter')).toBe(false)
  // The set belongs to the shared client and is no mock, so restoreAllMocks wouldn't empty it for
  // the next test.
  rClient.awaited.clear()
  await type('med')
  expect(completer.handleKey('Enter')).toBe(true)
})

// An accepted object leaves the cursor behind a whole word, where an acceptance opens nothing. An
// accepted call leaves it behind the bracket, and the list opens once the formals are there, which
// is why the test polls.
test('an accepted name is not offered again, while an accepted call offers its arguments', async () => {
  const { type, completer, offered } = textBox()
  await type('ls')
  expect([completer.handleKey('Tab'), offered()]).toEqual([true, []])
  await type('medi')
  completer.handleKey('Tab')
  await expect.poll(offered).toContain('na.rm')
})

test('the selection wraps at both ends', async () => {
  const { type, completer } = textBox()
  await type('df$')
  const after = (key: string) => completer.handleKey(key) && completer.store.getState()?.selected
  // With two columns, up from 0 gives (0 - 1 + 2) % 2 = 1, and down from there (1 + 1) % 2 = 0.
  expect([after('ArrowUp'), after('ArrowDown')]).toEqual([1, 0])
})

test.each([{ focused: false }, { offset: 0 }, { text: 'xy$' }])(
  'a late answer opens nothing after %j, but is kept',
  async (change) => {
    const { type, box, offered } = textBox()
    const typing = type('df$')
    // Changes the box after the question went out and before the answer comes. The place no longer
    // matches the last query, so nothing is shown.
    Object.assign(box, change)
    await typing
    expect(offered()).toEqual([])
    box.focused = true
    await type('df$')
    expect(offered()).toEqual(['height', 'my col'])
    // The second typing was served from the first answer, without asking R again.
    expect(rClient.getObjectDataFrame).toHaveBeenCalledExactlyOnceWith('df', '.GlobalEnv', 'df', 0, 1)
  },
)

test('a listing without packages is completed, also after a failure', async () => {
  // Without STATS the listing has no package in it, which makes the completer ask R for the full
  // one.
  useEnvironmentStore.setState({ environments: [GLOBAL] })
  vi.spyOn(rClient, 'listEnvironments')
    .mockRejectedValueOnce(new Error('timeout'))
    .mockResolvedValue({ success: true, environments: [GLOBAL, STATS] })
  const { type, offered } = textBox()
  await type('med')
  expect(offered()).toEqual([])
  await type('medi')
  expect(offered()).toEqual(['median'])
  await type('media')
  // The first call failed and the second succeeded, so the third word must not cause another.
  expect(rClient.listEnvironments).toHaveBeenCalledTimes(2)
})

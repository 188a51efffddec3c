/*
 * Checks that keys are masked in plain text, in the key record and in the console history. The key
 * store is filled again before each test, but a remembered secret stays in its module for the
 * tests that follow.
 */
import { beforeEach, expect, test } from 'vitest'
import { hideSecrets, maskKeys, rememberSecret } from './secrets'
import { useApiKeysStore } from './stores/api-keys'
import { flushConsole, useSessionStore } from './stores/session'

/**
 * The value of census begins that of fred, so masking the shorter one first would leave
 * "********-longer". The characters in noaa are spelled differently in a literal and in an
 * address.
 */
const keys = {
  census: 'census-0123',
  fred: 'census-0123-longer',
  noaa: 'a"b\\c/d+e 42',
  socrata: 'short',
  mapbox: '',
  kaggle_username: 'ada_lovelace',
  ollama_url: 'http://localhost:11434',
  ollama_ctx: '10000000',
}

beforeEach(() => useApiKeysStore.setState({ keys }))

test.each([
  ['key("census-0123") and census-0123', 'key("********") and ********'],
  ['census-0123-longer', '********'],
  ['f("a\\"b\\\\c/d+e 42")', 'f("********")'],
  ['?token=a%22b%5Cc%2Fd%2Be%2042&x', '?token=********&x'],
  ['short ada_lovelace http://localhost:11434 10000000', 'short ada_lovelace http://localhost:11434 10000000'],
])('hides the keys in %s', (text, shown) => expect(hideSecrets(text)).toBe(shown))

test('hides a key that is stored or sent later', () => {
  expect(hideSecrets('stored-later sent-later')).toBe('stored-later sent-later')
  useApiKeysStore.setState({ keys: { fred: 'stored-later' } })
  expect(hideSecrets('stored-later sent-later')).toBe('******** sent-later')
  // The key record stays the same object here, so the next call looks for the new secret only
  // because rememberSecret drops the cached spellings.
  rememberSecret('sent-later')
  expect(hideSecrets('stored-later sent-later')).toBe('******** ********')
})

test('the masked record keeps the user name and empty keys', () => {
  // The record has no minimum length: socrata is masked here although hideSecrets leaves its five
  // letters in a text.
  expect(maskKeys(keys)).toMatchObject({ socrata: '********', mapbox: '', kaggle_username: 'ada_lovelace' })
})

test('the console hides a key in output and errors, also one that arrives in two pieces', () => {
  const { appendOutput, addConsoleEntry } = useSessionStore.getState()
  // Neither piece holds the whole key, so masking them one by one would let it through.
  appendOutput('output', 'key: census')
  appendOutput('output', '-0123\n', true)
  flushConsole()
  addConsoleEntry('error', '2: key("census-0123")')
  const texts = useSessionStore.getState().consoleHistory.map(({ text }) => text)
  expect(texts).toEqual(['key: ********\n', '2: key("********")'])
})

/*
 * Checks how printed text turns into console entries: split by line, written out in batches,
 * continued or overwritten, and given unique ids. The tests share one store and its id counter,
 * and only the history is cleared between them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { flushConsole, useSessionStore } from './session'

const session = useSessionStore.getState()
const entries = () => useSessionStore.getState().consoleHistory

beforeEach(() => session.clearConsole())

test('printed lines become entries in one change', async () => {
  const changed = vi.fn()
  const stop = useSessionStore.subscribe(changed)
  session.appendOutput('output', 'a\n\nb\n')
  session.appendOutput('error', 'c')
  await expect.poll(() => entries().map(({ text }) => text)).toEqual(['a\n', '\n', 'b\n', 'c'])
  expect(changed).toHaveBeenCalledTimes(1)
  stop()
})

test('an unfinished line is continued, and a progress bar writes over itself', () => {
  session.appendOutput('output', 'whole')
  session.appendOutput('output', 'Fitting...')
  flushConsole()
  session.appendOutput('output', 'done\n\r 0%', true)
  session.appendOutput('output', '\r50%\r100%', true)
  session.appendOutput('output', '\r\n', true)
  flushConsole()
  // "whole" stays alone because the next piece wasn't marked as continuing it. "\r 0%" followed by
  // "\r50%\r100%" shrinks to "100%", and the closing "\r\n" is kept since no text follows its
  // "\r".
  expect(entries().map(({ text }) => text)).toEqual(['whole', 'Fitting...done\n', '100%\r\n'])
})

test('an error stands below the output that came before it', () => {
  session.appendOutput('output', '[1] 1\n')
  session.addConsoleEntry('error', 'boom')
  expect(entries().map(({ type }) => type)).toEqual(['output', 'error'])
})

test('a new entry never takes the id of a restored one', () => {
  const restored = Array.from({ length: 42 }, (_, id) => ({
    id: `${id}`,
    type: 'info' as const,
    text: '',
    timestamp: 0,
  }))
  // Ids 0 to 41 come from outside the store's own writes, so the next flush must raise the counter
  // to 42.
  useSessionStore.setState({ consoleHistory: restored })
  session.addConsoleEntry('info', 'new')
  expect(new Set(entries().map(({ id }) => id)).size).toBe(43)
})

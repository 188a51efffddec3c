import { beforeEach, expect, test, vi } from 'vitest'
import { useSessionStore } from './session'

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
  useSessionStore.setState({ consoleHistory: restored })
  session.addConsoleEntry('info', 'new')
  expect(new Set(entries().map(({ id }) => id)).size).toBe(43)
})

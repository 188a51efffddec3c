/*
 * Triggers a debouncer once per simulated second for 65 seconds, then lets it rest.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { debouncer } from './debouncer'

afterEach(() => vi.useRealTimers())

test.each([
  ['an autosave runs all the same', undefined, [20, 40, 60]],
  ['a search waits for the pause', Infinity, []],
])('while something happens each second, %s', (_name, longestMs, expected) => {
  vi.useFakeTimers()
  const start = Date.now()
  const runs: number[] = []
  const { trigger } = debouncer(() => runs.push(Math.round((Date.now() - start) / 1000)), 2000, longestMs)
  for (let second = 0; second < 65; second++) {
    trigger()
    vi.advanceTimersByTime(1000)
  }
  // The trigger at 0 s sets the deadline at 20 s, and the first one after that run sets 40 s.
  expect(runs).toEqual(expected)
  vi.advanceTimersByTime(2000)
  expect(runs).toEqual([...expected, 66])
})

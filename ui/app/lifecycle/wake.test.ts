/*
 * Runs watchForWake on fake timers through steady ticking, one clock jump and steady ticking
 * again.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { watchForWake } from './wake'

test('a sleep is noticed once, within ten seconds of its end', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const onWake = vi.fn()
  watchForWake(onWake)
  vi.advanceTimersByTime(120_000)
  expect(onWake).not.toHaveBeenCalled()

  // Moves the clock without firing timers, as a sleep does. The 300 s exceed the 30 s gap, so the
  // next tick reports it.
  vi.setSystemTime(Date.now() + 300_000)
  vi.advanceTimersByTime(10_000)
  expect(onWake).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(120_000)
  expect(onWake).toHaveBeenCalledOnce()
})

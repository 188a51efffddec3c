/*
 * Checks with a running R session server that `runPlainest` chooses between guarded and plain
 * code, and runs neither after an interrupt. Both tests share that server and the console store.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { r, type SessionServer, startSessionServer } from '../../../tests/support/session-server'
import { useSessionStore } from '../stores/session'
import { rClient } from './client'
import { type Guarded, runPlainest } from './plainest'

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 })

let server: SessionServer
beforeAll(async () => {
  server = await startSessionServer()
})
afterAll(() => server.stop())

/**
 * `as.integer(1.5)` gives 1L, as does the block after its message, so the condition holds and the
 * plain code is chosen.
 */
const WHOLE: Guarded = {
  guarded: 'x <- "guarded"',
  plain: 'x <- "plain"',
  condition: 'identical(as.integer(1.5), { message("1 value has lost its decimals."); 1L })',
}

// Compares the whole console history, so an entry left by an earlier test would fail it.
test('the plain code runs in the place of the guarded, and what the guard has to say is told', async () => {
  await runPlainest(WHOLE)
  const said = useSessionStore.getState().consoleHistory.map(({ text }) => text.trim())
  expect(said).toEqual(['x <- "plain"', '1 value has lost its decimals.'])
})

test('an interrupt before R has judged keeps both from running', async () => {
  await r('x <- "old"')
  vi.stubGlobal('desktopBridge', { ...desktopBridge, r: { ...desktopBridge.r, interrupt: () => {} } })
  // `runPlainest` takes the `interrupted` signal before its first await, so the interrupt on the
  // next line still reaches this run.
  const run = runPlainest(WHOLE)
  rClient.interrupt()
  await expect(run).rejects.toThrow('Not run: R was interrupted')
  expect(await r('x')).toBe('[1] "old"')
})

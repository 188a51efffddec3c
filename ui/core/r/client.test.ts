/*
 * Checks the client's order of requests, its failures and its busy state against a local HTTP
 * server. The server only collects the requests, and `answer` replies to the oldest one, so a test
 * decides when R is done. The tests share one connected client and one set of mocks, and so depend
 * on what earlier tests left behind: a request without a reply would get the next test's answer.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { inspect } from 'node:util'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { useSessionStore } from '../stores/session'
import { RClient } from './client'
import { errorText } from './errors'
import { noteMessage, startListening, stopListening } from './message-order'

// A server that answers when the test says so: the real one can't be made to overlap or overtake on cue.
const waiting: ServerResponse[] = []
const server = createServer((_request, response) => waiting.push(response))
/**
 * Serves as the bridge's `power` too. Port and token are read from here at each call, so a test
 * can change them later.
 */
const shell = { port: 0, token: 'the-token', block: vi.fn(async () => {}), unblock: vi.fn(async () => {}) }
const client = new RClient()

async function answer(status: number, body: object, headers = {}) {
  // A request reaches the server some time after the client's method was called, and a queued one
  // only after its predecessor's reply.
  await expect.poll(() => waiting.length).toBeGreaterThan(0)
  waiting
    .shift()
    ?.writeHead(status, { 'Content-Type': 'application/json', Connection: 'close', ...headers })
    .end(JSON.stringify(body))
}

beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  shell.port = typeof address === 'object' && address ? address.port : 0
  vi.stubGlobal('desktopBridge', {
    r: { getPort: () => shell.port, getToken: () => shell.token, interrupt() {} },
    power: shell,
  })
  await client.connect()
})
afterEach(stopListening)
afterAll(() => void server.close())

test('before the first connection every kind of method fails in its own way', async () => {
  const fresh = new RClient()
  const error = 'R client not initialized. Call connect() first.'
  await expect(fresh.listEnvironments()).rejects.toThrow(error)
  expect(await fresh.health()).toBe(false)
  expect(await fresh.dbOpen('a.Tvik')).toEqual({ success: false, error })
})

// The same refusal rejects in `envRemove` but is the plain result of `dbClose`.
test("a refusal carries R's message and not the token", async () => {
  const refusal = { success: false, error: 'name required' }
  const [failure] = await Promise.all([client.envRemove('', '').catch((error) => error), answer(500, refusal)])
  expect(errorText(failure)).toBe('name required')
  // By default `inspect` stops at depth 2, and a token nested deeper would go unnoticed.
  expect(inspect(failure.toJSON(), { depth: 5 })).not.toContain('the-token')

  const [reply] = await Promise.all([client.dbClose('h'), answer(500, refusal)])
  expect(reply).toEqual(refusal)
})

test('overlapping evaluations share one power block, and R is busy until the last has answered', async () => {
  const both = [client.execute('1'), client.execute('2')]
  await answer(200, { success: true })
  await Promise.race(both)
  expect(useSessionStore.getState().isExecuting).toBe(true)
  expect(shell.unblock).not.toHaveBeenCalled()
  // The second evaluation fails, and must release the block and the busy state all the same.
  await Promise.all([answer(500, {}), Promise.allSettled(both)])
  expect(useSessionStore.getState().isExecuting).toBe(false)
  // Nothing in this file resets the mocks, so an evaluation in a test above this one could change
  // the counts.
  expect([shell.block.mock.calls.length, shell.unblock.mock.calls.length]).toEqual([1, 1])
})

test('saves and changes of databases and packages do not overtake evaluations that wait for their turn', async () => {
  const dataset = { handle: 'h', name: 't' }
  const all = Promise.all([
    client.execute('slow()'),
    client.execute('x <- 1'),
    client.envSave([], 'a.RData'),
    client.datasetUpdateCell(dataset, 1, 'n', 2),
    client.loadPackage('sf'),
  ])
  const outputs = ['first', 'second', 'third', 'fourth', 'fifth']
  // The outputs go out in the order in which requests arrive, and are compared in the order of the
  // calls. Had the save overtaken `x <- 1`, it would hold 'second' instead of 'third'.
  for (const output of outputs) await answer(200, { success: true, output })
  expect(await all).toMatchObject(outputs.map((output) => ({ output })))
})

test('an interrupt withdraws the evaluations that wait, but no save and nothing that comes later', async () => {
  // Taken before the interrupt: `late()` is called afterwards but passes this older value, and so
  // is withdrawn as well.
  const { interrupted } = client
  const before = [client.execute('slow()'), client.execute('write.csv(x)'), client.envSave([], 'a.RData')]
  const settled = Promise.allSettled(before)
  // Only `slow()` has reached the server; the other two still wait in the client.
  await expect.poll(() => waiting.length).toBe(1)
  client.interrupt()
  const later = Promise.allSettled([client.execute('late()', interrupted), client.execute('1')])
  // Three answers serve five calls, because the two withdrawn ones never send a request.
  for (const output of ['Interrupted', 'saved', 'later']) await answer(200, { success: true, output })
  const notRun = { reason: { message: 'Not run: R was interrupted while this waited.' } }
  expect(await settled).toMatchObject([{ value: { output: 'Interrupted' } }, notRun, { value: { output: 'saved' } }])
  expect(await later).toMatchObject([notRun, { value: { output: 'later' } }])
})

test('a new R gets nothing that was meant for the old one, and does not wait for its replies', async () => {
  const old = Promise.allSettled([client.execute('crash()'), client.execute('unlink(x)')])
  const health = client.health()
  // These are `crash()` and the health check, which doesn't queue behind evaluations. `unlink(x)`
  // is still held in the client.
  await expect.poll(() => waiting.length).toBe(2)
  // Forgets both without a reply, or the next `answer` would go to `crash()` instead of the new
  // evaluation.
  waiting.length = 0
  shell.token = 'another'
  await client.connect()
  const [reply] = await Promise.all([client.execute('1'), answer(200, { success: true })])
  expect(reply.success).toBe(true)
  expect(await health).toBe(false)
  // Both fail alike, the one that was sent and the one that never was.
  expect(await old).toMatchObject(Array(2).fill({ reason: { message: 'R ended before it answered.' } }))
})

test('a reply waits for the messages that it overtook', async () => {
  const events: string[] = []
  startListening(() => {
    // Each message arrives a little later, and its number is the count so far.
    setImmediate(() => {
      events.push('message')
      noteMessage(events.length)
    })
  })
  const run = client.execute('cat(1); cat(2)').then(() => events.push('reply'))
  // The header names message 2 as the last one sent before this reply, so `execute` may not
  // resolve until 2 has been noted.
  await answer(200, { success: true }, { 'X-Last-Message': '2' })
  await run
  expect(events).toEqual(['message', 'message', 'reply'])
})

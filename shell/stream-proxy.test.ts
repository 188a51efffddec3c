/*
 * Runs the stream proxy against real local servers, with doubles for the platform and the page.
 * The handlers of a stream write all they hear into one list, so a test checks the order of the
 * calls together with their content. The list fills while the reply comes in, which is why the
 * tests poll it.
 */
import type { ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { serve } from '../tests/support/web-server'
import type { StreamRequest } from './bridge/contract'
import { PageDouble, PlatformDouble } from './platform/platform-double'
import { registerStreamProxy } from './stream-proxy'

function stream(request: StreamRequest) {
  const platform = new PlatformDouble()
  registerStreamProxy(platform)
  const heard: string[] = []
  const abort = new PageDouble(platform).bridge.ai.stream(request, {
    onMeta: ({ ok, status }) => heard.push(`${ok} ${status}`),
    onChunk: (bytes) => heard.push(Buffer.from(bytes).toString()),
    onDone: () => heard.push('done'),
    onError: (message) => heard.push(`error: ${message}`),
  })
  return { heard, abort }
}

/** A stream whose reply the test writes by hand. */
async function heldStream() {
  let arrive = (_: ServerResponse) => {}
  const arrived = new Promise<ServerResponse>((resolve) => {
    arrive = resolve
  })
  // The properties are evaluated in order: the request goes out first, and only then is its
  // arrival awaited. The other way round would wait for ever.
  return { ...stream({ url: await serve((_, response) => arrive(response)) }), response: await arrived }
}

test('an error status is a reply like any other', async () => {
  const url = await serve(async (request, response) => {
    response.writeHead(401).end(`${request.method} ${request.headers['x-key']} ${await text(request)}`)
  })
  const { heard } = stream({ url, method: 'POST', headers: { 'X-Key': 'k' }, body: 'Größe' })
  await expect.poll(() => heard).toEqual(['false 401', 'POST k Größe', 'done'])
})

test('a reply without a body ends at once', async () => {
  const { heard } = stream({ url: await serve((_, response) => response.writeHead(204).end()) })
  await expect.poll(() => heard).toEqual(['true 204', 'done'])
})

// The single entry expected also shows that a request without a reply calls neither onMeta nor
// onDone.
test.each([
  ['http://127.0.0.1:2', 'ECONNREFUSED'],
  ['file:///etc/passwd', 'fetch failed'],
  ['no address', 'Invalid URL'],
])('%s fails with its cause', async (url, cause) => {
  const { heard } = stream({ url })
  await expect.poll(() => heard).toEqual([expect.stringMatching(`^error: .*${cause}`)])
})

test('a body that breaks off ends in an error', async () => {
  const { heard, response } = await heldStream()
  response.write('half')
  // Status and first piece must both be in before the connection breaks, or the error could
  // overtake them.
  await expect.poll(() => heard).toHaveLength(2)
  response.destroy()
  await expect.poll(() => heard).toEqual(['true 200', 'half', expect.stringMatching(/^error/)])
})

test('an abort closes the connection, and no handler is called', async () => {
  const { heard, abort, response } = await heldStream()
  // No headers have been sent yet, so this strikes while fetch still waits. The relay reports an
  // aborted fetch as an error, which must not get through to the handlers.
  abort()
  await expect.poll(() => response.closed).toBe(true)
  expect(heard).toEqual([])
})

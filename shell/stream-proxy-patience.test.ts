// A file of its own: the HTTP client keeps one clock for all requests, and it must be the fake one from the start.
import { EventEmitter, once } from 'node:events'
import { expect, test, vi } from 'vitest'
import { serve } from '../tests/support/web-server'
import { PageDouble, PlatformDouble } from './platform/platform-double'
import { registerStreamProxy } from './stream-proxy'

/**
 * Longer than the five minutes that undici allows by default, both for the headers and between two
 * pieces of a body.
 */
const SIX_MINUTES = 360_000

test('a server may take six minutes for its headers, and as long between two pieces', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const events = new EventEmitter()
  const tell = (what: string) => events.emit('heard', what)
  const next = async () => (await once(events, 'heard'))[0]
  const platform = new PlatformDouble()
  registerStreamProxy(platform)
  const url = await serve((_, response) => events.emit('asked', response))
  const handlers = { onMeta: () => {}, onChunk: () => tell('piece'), onDone: () => tell('done'), onError: tell }
  new PageDouble(platform).bridge.ai.stream({ url }, handlers)

  const [response] = await once(events, 'asked')
  // Nothing is sent before the first wait, so that one tests the headers; the first write sends
  // them along with a piece, and the second wait falls within the body.
  for (const _ of ['headers', 'body']) {
    // The listener must be there before the clock moves, as an emitter keeps nothing for
    // latecomers. A timeout's error message would arrive here too, and fail the comparison.
    const heard = next()
    await vi.advanceTimersByTimeAsync(SIX_MINUTES)
    response.write('piece')
    expect(await heard).toBe('piece')
  }
  response.end()
  expect(await next()).toBe('done')
})

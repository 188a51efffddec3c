/*
 * Runs the model listing, the context size lookup and the proxy's stream against a stub that
 * answers by exact address and with a 404 for any other. A wrongly built address therefore shows
 * as a wrong result. The two lookups are expected to return values even on failure, while the last
 * two tests use `proxyFetch` directly and expect its reads to reject.
 */
import { expect, test } from 'vitest'
import { proxyFetch } from '@/core/proxy-fetch'
import { type Answer, byteByByte, stubProxy } from '../../tests/support/proxy'
import { fetchLocalContextSize, fetchLocalModels } from './local-models'

const reply = (body: unknown, status = 200) => byteByByte(JSON.stringify(body), status)

const serve = (answers: Record<string, Answer>) => stubProxy(({ url }) => answers[url] ?? reply({}, 404))

/**
 * The message holds words that `isConnectionError` looks for, so the listing answers with its
 * advice instead of the raw text.
 */
const refused: Answer = ({ onError }) => onError('fetch failed: connect ECONNREFUSED')

// biome-ignore format: one case to a line
test.each([
  ['ollama', 'http://h/api/tags', reply({ models: [{ name: 'größe' }] }), { models: ['größe'] }],
  ['ollama', 'http://h/api/tags', refused, { models: [], error: 'Cannot reach Ollama at http://h/ — is it running? (ollama serve)' }],
  ['jan', 'http://h/models', reply({ data: [{ id: 'a' }, { id: 'b' }] }), { models: ['a', 'b'] }],
  ['jan', 'http://h/models', reply(null), { models: [], error: 'Jan is running but no model is loaded.' }],
  ['lmstudio', 'http://h/models', reply({ error: 'Unexpected endpoint' }), { models: [], error: 'Error: Unexpected endpoint' }],
  ['vllm', 'http://h/models', reply({}, 401), { models: [], error: 'HTTP 401 from vLLM' }],
  ['other', '', refused, { models: [], error: 'Unknown provider: other' }],
])('the models of %s at %s', async (provider, url, answer, expected) => {
  const { stream } = serve({ [url]: answer })
  expect(await fetchLocalModels(provider, 'http://h/', 'key')).toEqual(expected)
  // The unknown provider makes no request, so the loop has nothing to check there. Ollama is given
  // a key as well, but must not send it.
  for (const [{ headers }] of stream.mock.calls) {
    expect(headers).toEqual(provider === 'ollama' ? {} : { Authorization: 'Bearer key' })
  }
})

// 8192.5 is rounded down and beats the outer `n_ctx`. The text '4096' is no number, so the list is
// read, where 0 is passed over for 2000. An unknown model falls back to the first entry, with
// 1000.
test.each([
  [reply({ default_generation_settings: { n_ctx: 8192.5 }, n_ctx: 1 }), 'b', 8192],
  [reply({ n_ctx: '4096' }), 'b', 2000],
  [refused, 'missing', 1000],
])('the context size comes from the properties, else from the model list (%#)', async (props, model, expected) => {
  const data = [
    { id: 'a', max_model_len: 1000 },
    { id: 'b', context_length: 0, meta: { n_ctx_train: 2000 } },
  ]
  serve({ 'http://h/props': props, 'http://h/v1/models': reply({ data }) })
  expect(await fetchLocalContextSize('llamacpp', 'http://h/v1/', '', model)).toBe(expected)
})

test('what arrived before a connection broke is read before the failure', async () => {
  // The chunk and the failure come before anyone reads. A web stream that is put in error drops
  // what it has queued, so the failure has to wait its turn.
  serve({
    url: ({ onMeta, onChunk, onError }) => {
      onMeta({ ok: true, status: 200, statusText: 'OK' })
      onChunk(Uint8Array.of(1))
      onError('terminated')
    },
  })
  const reader = (await proxyFetch('url')).body.getReader()
  expect(await reader.read()).toEqual({ done: false, value: Uint8Array.of(1) })
  await expect(reader.read()).rejects.toThrow('terminated')
})

test('an abort reaches the shell and ends the waiting read', async () => {
  const { abort } = serve({ url: ({ onMeta }) => onMeta({ ok: true, status: 200, statusText: 'OK' }) })
  const controller = new AbortController()
  // Not awaited yet: no chunk ever comes, so only the abort below can end this read.
  const text = (await proxyFetch('url', { signal: controller.signal })).text()
  controller.abort()
  await expect(text).rejects.toMatchObject({ name: 'AbortError' })
  expect(abort).toHaveBeenCalledOnce()
})

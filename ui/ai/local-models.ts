/*
 * Asks a local model server which models it offers and how large a context it has. Both lookups
 * find the provider in the shared table, whose `transport` decides what is asked. Replies are read
 * as unknown data, field by field, and failures become values: an `error` text for the list, null
 * for the size. The size is sought in the server's properties first and in its model list only if
 * they hold no usable number.
 */
import { proxyFetch } from '@/core/proxy-fetch'
import { elements, isText, member } from '@/core/records'
import { LOCAL_PROVIDER_MAP, withoutFinalSlash } from './providers'
import { unlessFailed } from './wire/exchange'

/** `error` says why the list is empty. */
export type LocalModelList = { models: string[]; error?: string }

/**
 * Keyed by transport. `list` is the field that holds the entries and `name` the field of an entry
 * that holds the model's name.
 */
const LISTINGS = {
  ollama: { path: '/api/tags', list: 'models', name: 'name', sendsKey: false, advice: 'is it running? (ollama serve)' },
  openai: { path: '/models', list: 'data', name: 'id', sendsKey: true, advice: 'is the server running?' },
}

/**
 * Browsers and Node word a failed connection differently, and only the message tells it from other
 * errors.
 */
const isConnectionError = (text: string) =>
  /Failed to fetch|NetworkError|ERR_CONNECTION_REFUSED|fetch failed|ECONNREFUSED/.test(text)

const get = (url: string, key: string) =>
  proxyFetch(url, { method: 'GET', headers: key ? { Authorization: `Bearer ${key}` } : {} })

/** The models that a running local server offers. Never fails. */
export async function fetchLocalModels(provider: string, baseUrl: string, key = ''): Promise<LocalModelList> {
  const row = LOCAL_PROVIDER_MAP.get(provider)
  if (!row) return { models: [], error: `Unknown provider: ${provider}` }
  const { path, list, name, sendsKey, advice } = LISTINGS[row.transport]
  try {
    const response = await get(withoutFinalSlash(baseUrl) + path, sendsKey ? key : '')
    if (!response.ok) return { models: [], error: `HTTP ${response.status} from ${row.label}` }
    // A server may report an error with status 200; that is thrown here and ends as text in the
    // catch below. A body without the list gives no entries, and so the provider's hint.
    const entries = elements(member(unlessFailed(await response.json()), list))
    const models = entries.map((entry) => member(entry, name)).filter(isText)
    return models.length > 0 ? { models } : { models, error: row.modelHint }
  } catch (failure) {
    const text = String(failure)
    return { models: [], error: isConnectionError(text) ? `Cannot reach ${row.label} at ${baseUrl} — ${advice}` : text }
  }
}

async function jsonOrNothing(url: string, key: string): Promise<unknown> {
  try {
    const response = await get(url, key)
    return response.ok ? await response.json() : undefined
  } catch {
    return undefined
  }
}

function firstSize(...reported: unknown[]): number | null {
  // Takes the first usable number. NaN, Infinity, texts and values below 1 are passed over, so the
  // rounded result is at least 1.
  const size = reported.find((value): value is number => typeof value === 'number' && value >= 1 && value < Infinity)
  return size === undefined ? null : Math.floor(size)
}

/** The context window that a local server was started with, where it tells. Never fails. */
export async function fetchLocalContextSize(
  provider: string,
  baseUrl: string,
  key = '',
  model = '',
): Promise<number | null> {
  if (LOCAL_PROVIDER_MAP.get(provider)?.transport !== 'openai') return null
  const base = withoutFinalSlash(baseUrl)

  const props = await jsonOrNothing(`${base.replace(/\/v1$/, '')}/props`, key)
  const started = firstSize(member(props, 'default_generation_settings', 'n_ctx'), member(props, 'n_ctx'))
  if (started !== null) return started

  const entries = elements(member(await jsonOrNothing(`${base}/models`, key), 'data'))
  // Without a model of that name the first entry speaks for the server. With no entries at all the
  // result is null.
  const entry = entries.find((candidate) => member(candidate, 'id') === model) ?? entries[0]
  return firstSize(
    member(entry, 'max_model_len'),
    member(entry, 'context_length'),
    member(entry, 'meta', 'n_ctx_train'),
  )
}

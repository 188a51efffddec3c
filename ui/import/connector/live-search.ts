/** The catalogues that are searched on the web. They send no cross-origin headers, so the shell asks them. */

import { formatBytes } from '@/core/format-bytes'
import { type ProxyResponse, proxyFetch } from '@/core/proxy-fetch'
import { elements, member, textAt } from '@/core/records'
import { hideSecrets, type Keys } from '@/core/secrets'
import { KAGGLE_API, KAGGLE_KEYS_MISSING, type KaggleCategory } from './kaggle'
import type { DataSource, DynamicType } from './sources/definition'

export type DynamicResult = {
  id: string
  label: string
  description: string
  /** Of a Socrata or CKAN result: where its data is. Empty if it has none. */
  url?: string
  isJson?: boolean
}

/**
 * Callers tell the two apart by whether there is an error property, so an answer must never hold
 * both.
 */
export type SearchAnswer = { results: DynamicResult[] } | { error: string }

type Search = { source: DataSource; text: string; category: KaggleCategory; keys: Keys; signal: AbortSignal }

const RESULTS = '20'

function get({ signal }: Search, address: string, query: Record<string, string>, headers?: Record<string, string>) {
  // Only the values are encoded; the keys are fixed names written in this module.
  const pairs = Object.entries(query).map(([key, value]) => `${key}=${encodeURIComponent(value)}`)
  return proxyFetch(`${address}?${pairs.join('&')}`, { headers, signal })
}

/** The body of an error would read as "No results". */
function jsonOf(response: ProxyResponse): Promise<unknown> {
  if (!response.ok) throw new Error(`Status ${response.status}`)
  return response.json()
}

/**
 * btoa refuses characters above 255, so the text is turned into UTF-8 bytes first and each byte
 * becomes one character. An "é" goes in as two.
 */
const base64 = (text: string) => btoa(String.fromCharCode(...new TextEncoder().encode(text)))

async function searchKaggle(search: Search): Promise<SearchAnswer> {
  const { kaggle_username: user, kaggle: key } = search.keys
  if (!user || !key) return { error: KAGGLE_KEYS_MISSING }
  // The category's term comes before the typed text: NLP with "news" asks for "natural language
  // processing news". With All and an empty box nothing is left, so "data" is asked for.
  const term = [search.category.searchTerm, search.text].filter(Boolean).join(' ') || 'data'
  const query = { search: term, page_size: RESULTS, sort_by: 'votes' }
  const headers = { Authorization: `Basic ${base64(`${user}:${key}`)}` }
  const response = await get(search, `${KAGGLE_API}/datasets/list`, query, headers)
  // Returned instead of thrown, as searchCatalogue would replace a thrown error with its general
  // message and lose the status.
  if (!response.ok) return { error: `Kaggle API error: ${response.status} ${response.statusText}` }
  const results = elements(await response.json()).map((found) => {
    // A size that is missing or not a number becomes NaN, which falls back to 0.
    const size = formatBytes(Number(member(found, 'totalBytes')) || 0)
    return {
      id: textAt(found, 'ref'),
      label: textAt(found, 'title') || textAt(found, 'ref'),
      description: [textAt(found, 'subtitle'), size].filter(Boolean).join(' · '),
    }
  })
  return { results }
}

async function searchSocrata(search: Search): Promise<SearchAnswer> {
  const host = search.source.dynamicDomain ?? ''
  const portal = `https://${host}`
  const ask = async (path: string, kind: Record<string, string>) =>
    jsonOf(await get(search, portal + path, { q: search.text || 'a', limit: RESULTS, ...kind }))
  // Not every portal has its catalogue at the first address.
  const first = await ask('/api/catalog.json', { only: 'dataset' }).catch(() => null)
  // The second address is tried when the first request failed, which leaves null, or when its
  // reply has no list of results. An empty list counts as an answer and is kept.
  const reply = Array.isArray(member(first, 'results'))
    ? first
    : await ask('/api/catalog/v1', { only: 'datasets', search_context: host })
  const results = elements(member(reply, 'results')).map((found) => {
    // If the id is empty, the url below is empty too, so that no address without a dataset is
    // built.
    const id = textAt(found, 'resource', 'id')
    return {
      id,
      label: textAt(found, 'resource', 'name'),
      description: textAt(found, 'resource', 'description'),
      url: id && `${portal}/resource/${id}.json`,
    }
  })
  return { results }
}

async function searchCanada(search: Search): Promise<SearchAnswer> {
  const query = { q: search.text || 'environment', rows: RESULTS }
  const reply = await jsonOf(await get(search, 'https://open.canada.ca/data/en/api/3/action/package_search', query))
  const formatOf = (resource: unknown) => textAt(resource, 'format').toLowerCase()
  const results = elements(member(reply, 'result', 'results')).map((found) => {
    // Takes the first resource that is CSV or JSON, in the order of the reply and whatever the
    // case of its format. If there is none, the dataset is still listed, but with an empty url.
    const resource = elements(member(found, 'resources')).find((each) => ['csv', 'json'].includes(formatOf(each)))
    return {
      id: textAt(found, 'id'),
      label: textAt(found, 'title'),
      description: textAt(found, 'notes').slice(0, 120),
      url: textAt(resource, 'url'),
      isJson: formatOf(resource) === 'json',
    }
  })
  return { results }
}

async function searchFred(search: Search): Promise<SearchAnswer> {
  const key = search.keys.fred
  if (!key) return { error: 'A FRED API key is required. Add it in Settings → API Keys.' }
  const query = { search_text: search.text || 'GDP', api_key: key, file_type: 'json', limit: RESULTS }
  const response = await get(search, 'https://api.stlouisfed.org/fred/series/search', query)
  // The body is read before the status is checked, because a refusal explains itself there and
  // that is more use than a number.
  const reply = await response.json()
  const refusal = textAt(reply, 'error_message')
  // The request carries the key in its address and the message comes from the server, so stored
  // secrets are hidden before it is shown.
  if (refusal) return { error: hideSecrets(refusal) }
  if (!response.ok) throw new Error(`Status ${response.status}`)
  const results = elements(member(reply, 'seriess')).map((series) => ({
    id: textAt(series, 'id'),
    label: `${textAt(series, 'id')} — ${textAt(series, 'title')}`,
    description: `${textAt(series, 'observation_start')} to ${textAt(series, 'observation_end')}`,
  }))
  return { results }
}

/**
 * The Record type makes the compiler ask for a search for each dynamic type, so a new one can't be
 * forgotten here.
 */
const SEARCHES: Record<DynamicType, (search: Search) => Promise<SearchAnswer>> = {
  kaggle: searchKaggle,
  socrata: searchSocrata,
  ckan: searchCanada,
  fred: searchFred,
}

/** Never fails: what went wrong is the answer's error. */
export function searchCatalogue(type: DynamicType, search: Search): Promise<SearchAnswer> {
  // The searches are async, so whatever they throw, even before their first request, arrives here
  // as a rejection. An abort ends up here as well, which is why the caller checks its signal
  // before it shows the answer.
  return SEARCHES[type](search).catch(() => ({ error: 'Failed to fetch catalogue. Check your internet connection.' }))
}

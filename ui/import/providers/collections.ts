/** What OGC API Features and STAC, which builds on it, have in common: collections, queryables, items and intervals. */
import type { JsonObject } from '@/core/json-file'
import { member } from '@/core/records'
import type { ApiProvider, PreviewRow } from '../web/contract'
import {
  type ConnectorFilter,
  type ConnectorQuery,
  completeFilters,
  defaultOp,
  defaultOpsFor,
  type ResourceField,
  type SelectOption,
} from '../web/query'
import { fetchJson } from './http'
import { daySpan, emptySpanIssue, repeatedFieldIssue, timeSpan } from './narrowing'
import { objectAt, objectsAt, textAt } from './replies'

export const BY_COLLECTION: Pick<ApiProvider, 'cascade' | 'opsFor'> = {
  cascade: [{ key: 'collection', label: 'Collection', placeholder: 'Select a collection' }],
  opsFor: (kind) => (kind === 'timestamp' ? defaultOpsFor(kind) : [defaultOp(kind)]),
}

export const getJson = (url: string, service: string): Promise<unknown> =>
  fetchJson(url, service, { headers: { Accept: 'application/json' } })

/** Follows the "next" links until a page brings nothing new. */
export async function listCollections(firstUrl: string, service: string): Promise<SelectOption[]> {
  const titles = new Map<string, string>()
  for (let url = firstUrl; url; ) {
    const page = await getJson(url, service)
    const known = titles.size
    for (const entry of objectsAt(page, 'collections')) titles.set(textAt(entry, 'id'), textAt(entry, 'title'))
    const next = objectsAt(page, 'links').find(({ rel }) => rel === 'next')
    url = next && titles.size > known ? new URL(textAt(next, 'href'), url).href : ''
  }
  return [...titles].map(([id, title]) => ({ value: id, label: title || id }))
}

function queryableType(id: string, schema: unknown): string {
  // A schema may list several types, as in ["number", "null"].
  const type = String(member(schema, 'type'))
  if (id === 'datetime' || type.includes('date')) return 'timestamp'
  return /number|integer/.test(type) ? 'number' : 'string'
}

/** None where the server doesn't describe them. */
export async function queryables(url: string, service: string): Promise<ResourceField[]> {
  const properties = objectAt(await getJson(url, service).catch(() => null), 'properties')
  return Object.entries(properties)
    .filter(([id]) => id !== 'geometry')
    .map(([id, schema]) => ({ id, type: queryableType(id, schema), label: textAt(schema, 'title') || undefined }))
}

/** The fields that one item shows. */
export function fieldsOfItem(item: JsonObject | undefined): ResourceField[] {
  return Object.entries(objectAt(item, 'properties')).map(([id, value]) => {
    if (id === 'datetime') return { id, type: 'timestamp' }
    return { id, type: typeof value === 'number' ? 'number' : 'string' }
  })
}

export const itemRows = (page: unknown): PreviewRow[] =>
  objectsAt(page, 'features').map((item) => ({ id: item.id, ...objectAt(item, 'properties') }))

/** The filters that ask for one value of a property. */
export const equalities = (query: ConnectorQuery): ConnectorFilter[] =>
  completeFilters(query).filter(({ op }) => op === 'is' || op === 'eq')

export const itemsIssue = (query: ConnectorQuery): string | undefined =>
  repeatedFieldIssue(equalities(query)) ?? emptySpanIssue(daySpan(query))

/** All time filters as one interval of whole days. */
export function timeInterval(query: ConnectorQuery): string | undefined {
  const { start, end } = timeSpan(query)
  return start || end ? `${start ?? '..'}/${end ?? '..'}` : undefined
}

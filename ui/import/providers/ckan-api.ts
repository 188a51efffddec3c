/** A client of CKAN's Action API, version 3. */
import type { JsonObject } from '@/core/json-file'
import { proxyFetch } from '@/core/proxy-fetch'
import { elements, isText, member, numberAt } from '@/core/records'
import type { ResourceField } from '../web/query'
import { type Params, withParams } from './http'
import { sqlIdent } from './literals'
import { columnValues, objectsAt, textAt } from './replies'

export type CkanOrganization = { id: string; title: string; packageCount: number }
/**
 * `mapDataset` puts `format` in capitals, and it may be empty. `datastoreActive` decides whether
 * the resource is queried as a table or read as the file behind `url`.
 */
export type CkanResource = { id: string; name: string; format: string; datastoreActive: boolean; url: string }
export type CkanDataset = { id: string; title: string; resources: CkanResource[] }

const MAX_DATASETS = 1000
const MAX_DISTINCT = 1000
const DISTINCT_SAMPLE = 5000

export const actionUrl = (baseUrl: string, action: string, params: Params = {}): string =>
  withParams(`${baseUrl.replace(/\/+$/, '')}/api/3/action/${action}`, params)

function ckanErrorMessage(error: unknown, status: number): string {
  // In order of preference: the plain message, the first database message under `info.orig`, then
  // the kind of error. The first that is text wins, and without any the HTTP status has to do.
  const told = [member(error, 'message'), elements(member(error, 'info', 'orig'))[0], member(error, '__type')]
  return told.find(isText) ?? `Request failed (HTTP ${status})`
}

async function ckanAction(baseUrl: string, action: string, params: Params): Promise<unknown> {
  const { ok, status, json } = await proxyFetch(actionUrl(baseUrl, action, params))
  // A body that isn't JSON, such as an HTML error page, would surface as a bare `SyntaxError`, and
  // the status tells more. Other failures pass unchanged.
  const answer = await json().catch((failure) => {
    throw failure instanceof SyntaxError ? new Error(`Invalid response from portal (HTTP ${status})`) : failure
  })
  // A reply may arrive with a good status and still report failure in `success`, so both are
  // checked.
  if (!ok || member(answer, 'success') !== true) throw new Error(ckanErrorMessage(member(answer, 'error'), status))
  return member(answer, 'result')
}

const byTitle = (a: { title: string }, b: { title: string }) => a.title.localeCompare(b.title)

/** A portal sends 25 at a time and no total; an old one sends all, whatever the offset. */
export async function listOrganizations(baseUrl: string): Promise<CkanOrganization[]> {
  const found = new Map<string, CkanOrganization>()
  // Goes on for as long as a page adds new ids. With 35 organizations the offsets are 0, 25 and
  // 35; the third page is empty, the size stays 35 and the loop ends. A portal that repeats its
  // whole list adds nothing the second time, since the map is keyed by id. Starting at -1 lets the
  // first round run with an empty map.
  for (let offset = -1; found.size > offset; ) {
    offset = found.size
    const page = await ckanAction(baseUrl, 'organization_list', { all_fields: 'true', offset: offset || undefined })
    for (const entry of objectsAt(page)) {
      const id = textAt(entry, 'id')
      const title = textAt(entry, 'title') || textAt(entry, 'display_name') || textAt(entry, 'name')
      found.set(id, { id, title, packageCount: numberAt(entry, 'package_count') ?? 0 })
    }
  }
  return [...found.values()].sort(byTitle)
}

function mapDataset(entry: JsonObject): CkanDataset {
  return {
    id: textAt(entry, 'id'),
    title: textAt(entry, 'title') || textAt(entry, 'name'),
    resources: objectsAt(entry, 'resources').map((resource) => ({
      id: textAt(resource, 'id'),
      name: textAt(resource, 'name') || textAt(resource, 'id'),
      format: textAt(resource, 'format').toUpperCase(),
      datastoreActive: resource.datastore_active === true,
      url: textAt(resource, 'url'),
    })),
  }
}

export async function listDatasets(baseUrl: string, organization: string): Promise<CkanDataset[]> {
  const datasets: CkanDataset[] = []
  // `start` is the number of datasets received so far, so a portal that sends fewer than 100 at a
  // time skips none. With a `count` of 230 the starts are 0, 100 and 200, and `wanted` falls from
  // 1000 to 230. An empty page ends the loop even if the count promised more.
  for (let wanted = MAX_DATASETS; datasets.length < wanted; ) {
    const params = { fq: `owner_org:${organization}`, rows: 100, start: datasets.length }
    const result = await ckanAction(baseUrl, 'package_search', params)
    const page = objectsAt(result, 'results')
    if (page.length === 0) break
    datasets.push(...page.map(mapDataset))
    wanted = Math.min(numberAt(result, 'count') ?? wanted, wanted)
  }
  return datasets.slice(0, MAX_DATASETS).sort(byTitle)
}

export async function getFields(baseUrl: string, id: string): Promise<{ fields: ResourceField[]; total: number }> {
  // A limit of 0 asks for the columns and the row count without any rows. Columns that start with
  // an underscore, such as `_id`, are then left out of the fields.
  const result = await ckanAction(baseUrl, 'datastore_search', { resource_id: id, limit: 0 })
  const fields = objectsAt(result, 'fields').map((field) => ({ id: textAt(field, 'id'), type: textAt(field, 'type') }))
  return { fields: fields.filter((field) => !field.id.startsWith('_')), total: numberAt(result, 'total') ?? 0 }
}

export async function searchRecords(baseUrl: string, id: string, options: Params): Promise<JsonObject[]> {
  return objectsAt(await ckanAction(baseUrl, 'datastore_search', { resource_id: id, ...options }), 'records')
}

export async function searchSql(baseUrl: string, sql: string): Promise<JsonObject[]> {
  return objectsAt(await ckanAction(baseUrl, 'datastore_search_sql', { sql }), 'records')
}

const sqlAvailableCache = new Map<string, boolean>()

/** What `sqlAvailable` found; nothing before it has. */
export const knownToHaveSql = (baseUrl: string, id: string) => sqlAvailableCache.get(`${baseUrl}::${id}`)

export async function sqlAvailable(baseUrl: string, id: string): Promise<boolean> {
  // `??` accepts a remembered `false`, where `||` would ask again. An empty array is truthy, so a
  // table without rows still counts as having SQL, while any failure counts as having none.
  const isAvailable =
    knownToHaveSql(baseUrl, id) ??
    (await searchSql(baseUrl, `SELECT * FROM ${sqlIdent(id)} LIMIT 1`).then(Boolean, () => false))
  sqlAvailableCache.set(`${baseUrl}::${id}`, isAvailable)
  return isAvailable
}

export async function distinctValues(baseUrl: string, id: string, field: string): Promise<string[]> {
  const column = sqlIdent(field)
  const sql = `SELECT DISTINCT ${column} FROM ${sqlIdent(id)} WHERE ${column} IS NOT NULL ORDER BY 1 LIMIT ${MAX_DISTINCT}`
  // Without SQL this is `false`, and after a failed query `null`; both lead on to the sample
  // below. An empty answer is still an array and is returned as it is.
  const records = (await sqlAvailable(baseUrl, id)) && (await searchSql(baseUrl, sql).catch(() => null))
  if (records) return columnValues(records, field)
  return columnValues(await searchRecords(baseUrl, id, { limit: DISTINCT_SAMPLE }), field)
    .slice(0, MAX_DISTINCT)
    .sort((a, b) => a.localeCompare(b))
}

/*
 * Lists the entity sets of an OData v4 service, describes their fields, previews and counts rows,
 * and writes the R call that imports them. A set is known by its address relative to the base URL,
 * which each later request appends. Field types come from the first entity and the service's
 * schema together, and they matter because they decide how filter values are written. Preview,
 * count and script use the same filter text. A failed schema or count request is tolerated, a
 * failed request for rows is not.
 */
import type { JsonObject } from '@/core/json-file'
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { isText, member, numberAt } from '@/core/records'
import { type ApiProvider, IMPORT_PAGE_SIZE } from '../web/contract'
import { defaultOpsFor, type ResourceField } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import { fetchJson, fetchText, formEncode, type Params } from './http'
import { importScript } from './r-lines'
import { columnValues, objectsAt, textAt } from './replies'
import { buildWhere, ODATA, ODATA_BARE_VALUES } from './where'
import { childElems, elems, parseXmlLeniently } from './xml'

const SERVICE = 'OData service'
/**
 * Only the first 1000 entities are searched for distinct values, so rarer ones can be absent from
 * the suggestions.
 */
const DISTINCT_SAMPLE = 1000

/**
 * Form encoding has already turned a real plus into %2B, so each "+" left is a space. The dollar
 * sign is restored only at the start of a name: `%24filter=a+eq+1` becomes `$filter=a%20eq%201`,
 * while one inside a value stays encoded.
 */
function getJson(url: string, params: Params): Promise<unknown> {
  // To an OData service a "+" is a plus sign.
  const query = formEncode(params)
    .replaceAll('+', '%20')
    .replace(/(^|&)%24/g, '$1$$')
  return fetchJson(`${url}?${query}`, SERVICE, { headers: { Accept: 'application/json' } })
}

/**
 * Names that start with "@" are annotations of the protocol, not data.
 */
const properties = (entity: JsonObject) => Object.entries(entity).filter(([name]) => !name.startsWith('@'))

/**
 * Drops the namespace up to the last dot: "Edm.Date" gives "Date".
 */
const localName = (type: string | null | undefined) => type?.replace(/.*\./s, '')

/** What the service's schema says of an entity set's properties, which may come from the types that its own extends. */
async function declaredTypes(baseUrl: string, entitySet = ''): Promise<Map<string, string>> {
  const request = { headers: { Accept: 'application/xml' } }
  // A failed request for the schema doesn't fail the metadata. Types then stay undeclared, and
  // fieldType goes by the look of the values.
  const schema = parseXmlLeniently(await fetchText(`${baseUrl}/$metadata`, SERVICE, request).catch(() => ''))
  // A missing attribute reads as null, never undefined, so a search without a name finds nothing.
  // This ends the climb at a type without a base.
  const named = (element: string, name?: string) =>
    elems(schema, element).find((one) => one.getAttribute('Name') === name)

  const types = new Map<string, string>()
  // The address of a set ends in its name.
  const set = named('EntitySet', entitySet.replace(/.*\//s, ''))
  let entity = named('EntityType', localName(set?.getAttribute('EntityType')))
  // Climbs from the set's type through its base types, since inherited properties are declared
  // there. `seen` stops a schema whose types extend one another in a circle.
  for (const seen = new Set<Element>(); entity && !seen.has(entity); ) {
    seen.add(entity)
    for (const property of childElems(entity, 'Property')) {
      types.set(property.getAttribute('Name') ?? '', localName(property.getAttribute('Type')) ?? '')
    }
    entity = named('EntityType', localName(entity.getAttribute('BaseType')))
  }
  return types
}

/** OData's words for the types of `ODATA_BARE_VALUES` that JSON sends as texts. */
const BARE_TYPES: Record<string, string> = { DateTimeOffset: 'instant', Date: 'day', TimeOfDay: 'clock', Guid: 'guid' }

/** Only the schema knows whether a text that looks like an instant is one. */
function fieldType(value: unknown, declared: string | undefined): string {
  if (!isText(value)) return typeof value
  // A declaration beats appearance: a declared String that looks like an instant stays a string.
  // Declared types outside BARE_TYPES count as strings too.
  if (declared !== undefined) return BARE_TYPES[declared] ?? 'string'
  return ODATA_BARE_VALUES.instant?.test(value) ? 'instant' : 'string'
}

/**
 * Nested values give no field, and neither does a null in this first entity, as its typeof is also
 * 'object'. An empty set has no entity and so no fields.
 */
function inferFields(entity: JsonObject = {}, types: Map<string, string>): ResourceField[] {
  return properties(entity)
    .filter(([, value]) => typeof value !== 'object')
    .map(([id, value]) => ({ id, type: fieldType(value, types.get(id)) }))
}

/**
 * Asks for the count with no rows. An empty filter is left out by formEncode, and a failed request
 * leaves the total unknown instead of raising an error.
 */
async function countRows(url: string, filter = ''): Promise<number | undefined> {
  const reply = await getJson(url, { $count: 'true', $top: 0, $format: 'json', $filter: filter }).catch(() => null)
  return numberAt(reply, '@odata.count')
}

/** The first `count` entities, however few of them the service sends at once. */
async function firstEntities(url: string, count: number, params: Params): Promise<JsonObject[]> {
  const entities: JsonObject[] = []
  // With 1000 wanted and 400 sent at a time, the requests ask for 1000, then 600 after skipping
  // 400, then 200 after skipping 800. The next link is only a sign that more exists; its address
  // is not used.
  for (let hasMore = true; hasMore && entities.length < count; ) {
    const page = { $top: count - entities.length, $skip: entities.length || undefined, $format: 'json' }
    const reply = await getJson(url, { ...page, ...params })
    const sent = objectsAt(reply, 'value')
    entities.push(...sent)
    // An empty page ends the loop even beside a next link, or the same request would repeat
    // forever.
    hasMore = sent.length > 0 && member(reply, '@odata.nextLink') !== undefined
  }
  return entities
}

export const odataProvider: ApiProvider = {
  id: 'odata',
  label: 'OData',
  category: 'Statistics',
  description: 'OData v4 services. Pick an entity set; query with $filter / $select / $top.',
  builtinServers: BUILTIN_SERVERS.odata,
  cascade: [{ key: 'entitySet', label: 'Entity set', placeholder: 'Select an entity set' }],
  opsFor: defaultOpsFor,

  async listLevel(_level, _sel, { baseUrl }) {
    // Some services give whole addresses.
    const addressOf = (entry: JsonObject) => textAt(entry, 'url').replace(`${baseUrl}/`, '') || textAt(entry, 'name')
    return objectsAt(await getJson(`${baseUrl}/`, { $format: 'json' }), 'value')
      .filter(({ name, kind = 'EntitySet' }) => name && kind === 'EntitySet')
      .map((entry) => ({ value: addressOf(entry), label: textAt(entry, 'name') }))
  },

  async getMetadata({ entitySet }, { baseUrl }) {
    const url = `${baseUrl}/${entitySet}`
    // The sample entity and the schema don't depend on each other, so they are fetched at the same
    // time.
    const [[entity], types] = await Promise.all([firstEntities(url, 1, {}), declaredTypes(baseUrl, entitySet)])
    return { fields: inferFields(entity, types), total: await countRows(url), spatial: false, queryable: true }
  },

  async distinctValues({ entitySet }, field, { baseUrl }) {
    const entities = await firstEntities(`${baseUrl}/${entitySet}`, DISTINCT_SAMPLE, { $select: field })
    return columnValues(entities, field).sort((a, b) => a.localeCompare(b))
  },

  async preview({ entitySet }, query, { baseUrl }) {
    const entities = await firstEntities(`${baseUrl}/${entitySet}`, query.limit, { $filter: buildWhere(query, ODATA) })
    // Without this the annotations would show up as columns of the preview.
    return entities.map((entity) => Object.fromEntries(properties(entity)))
  },

  // No page sizes are tried out: both stay at the default, and only the count is asked for. An
  // unknown total never prompts.
  async probeCapacity({ entitySet }, query, { baseUrl }) {
    const total = await countRows(`${baseUrl}/${entitySet}`, buildWhere(query, ODATA))
    const prompt = total !== undefined && total > IMPORT_PAGE_SIZE
    return { requestedPageSize: IMPORT_PAGE_SIZE, workingPageSize: IMPORT_PAGE_SIZE, reduced: false, prompt, total }
  },

  buildCode({ entitySet }, query, varName, { baseUrl }, { pageSize = IMPORT_PAGE_SIZE } = {}) {
    const filter = buildWhere(query, ODATA)
    const call = tallCall(
      'tervik_read_odata',
      `base_url    = ${rStr(`${baseUrl}/${entitySet}`)}`,
      filter && `filter      = ${rStr(filter)}`,
      `max_records = ${query.limit}L`,
      `page_size   = ${Math.min(pageSize, query.limit)}L`,
    )
    return importScript({ comments: [`OData v4 — ${baseUrl}`], varName, value: call })
  },
}

/*
 * Connects the import window to OGC API – Features servers, from the list of collections to a
 * preview and the R code of the import. The preview and the R code build their address with the
 * same two helpers, so both ask for the same items. `getMetadata` has to run before
 * `validateQuery` for a collection, because it records whether the server ignores filters; until
 * then only the general checks of the query apply.
 */
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { numberAt } from '@/core/records'
import type { ApiProvider, LevelSelection, ProviderContext } from '../web/contract'
import { type ConnectorQuery, completeFilters, type ResourceField } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import {
  BY_COLLECTION,
  equalities,
  fieldsOfItem,
  getJson,
  itemRows,
  itemsIssue,
  listCollections,
  queryables,
  timeInterval,
} from './collections'
import { type Params, withParams } from './http'
import { importScript } from './r-lines'
import { objectsAt } from './replies'

const SERVICE = 'OGC API'

/**
 * By a field's type, a value that real items are not expected to hold. A server that still answers
 * with an item has not applied the filter.
 */
const IMPOSSIBLE_VALUES: Record<string, string> = {
  number: '-1987654321',
  string: 'no-such-value-1987654321',
  timestamp: '1001-01-01T00:00:00Z',
}

/** By a collection's address: whether its server answers a filtered request with every item. */
const ignoresFilters = new Map<string, boolean>()

const collectionUrl = ({ collection }: LevelSelection, { baseUrl }: ProviderContext) =>
  `${baseUrl}/collections/${collection}`

/**
 * `f` comes after the spread, so no entry of `params` can change the format.
 */
const itemsUrl = (collection: string, params: Params) => withParams(`${collection}/items`, { ...params, f: 'json' })

/** The time filters that make the interval; it is about one time of the items. */
const timeFields = (query: ConnectorQuery) => [
  ...new Set(completeFilters(query).flatMap(({ kind, field }) => (kind === 'timestamp' ? [field] : []))),
]

/** The parameters that we set ourselves. */
const OWN_PARAMETERS = ['limit', 'f']

/**
 * A column called `limit` or `f` can't be filtered by, since our own value would replace the
 * filter's: with `limit` = 5 and 100 rows wanted, the address would say `limit=100`.
 */
function filterIssue(query: ConnectorQuery): string | undefined {
  const taken = equalities(query).find(({ field }) => OWN_PARAMETERS.includes(field))?.field
  if (taken) return `This service can't filter by ${taken}. Remove the filter, and filter in R after the import.`
  if (timeFields(query).length > 1) return 'This service filters by one date column only. Remove the filters on others.'
  return itemsIssue(query)
}

function itemsParams(query: ConnectorQuery): Params {
  const values = Object.fromEntries(equalities(query).map(({ field, value }) => [field, value]))
  return { ...values, datetime: timeInterval(query), limit: query.limit }
}

/**
 * False means "not shown to ignore filters": it is also the answer without a field to try, and
 * when the request fails, as on a server that refuses the parameter.
 */
async function findsTheImpossible(collection: string, field?: ResourceField): Promise<boolean> {
  if (!field) return false
  const url = itemsUrl(collection, { [field.id]: IMPOSSIBLE_VALUES[field.type], limit: 1 })
  return objectsAt(await getJson(url, SERVICE).catch(() => null), 'features').length > 0
}

export const ogcapiProvider: ApiProvider = {
  id: 'ogcapi',
  label: 'OGC API – Features',
  category: 'Geospatial',
  description: 'OGC API – Features servers. Pick a collection; filter by property/time; imports as sf.',
  builtinServers: BUILTIN_SERVERS.ogcapi,
  ...BY_COLLECTION,

  listLevel: (_level, _sel, { baseUrl }) => listCollections(`${baseUrl}/collections?f=json`, SERVICE),

  async getMetadata(sel, ctx) {
    const collection = collectionUrl(sel, ctx)
    let fields = await queryables(`${collection}/queryables?f=json`, SERVICE)
    const isDescribed = fields.length > 0
    if (!isDescribed) {
      // Without queryables, the fields are read off one sample item. A failure here is not caught,
      // so it fails the metadata as a whole.
      const [item] = objectsAt(await getJson(itemsUrl(collection, { limit: 1 }), SERVICE), 'features')
      fields = fieldsOfItem(item)
    }
    // The extra request is made only for collections without queryables.
    ignoresFilters.set(collection, !isDescribed && (await findsTheImpossible(collection, fields[0])))
    // The count is a bonus: a server that refuses `limit=0` must not cost the user the fields.
    const counted = await getJson(itemsUrl(collection, { limit: 0 }), SERVICE).catch(() => null)
    return { fields, total: numberAt(counted, 'numberMatched'), spatial: true, queryable: true }
  },

  validateQuery(sel, query, ctx) {
    if (!ignoresFilters.get(collectionUrl(sel, ctx)) || completeFilters(query).length === 0) return filterIssue(query)
    return 'This server ignores filters and would send every feature. Remove them, and filter in R after the import.'
  },

  async preview(sel, query, ctx) {
    return itemRows(await getJson(itemsUrl(collectionUrl(sel, ctx), itemsParams(query)), SERVICE))
  },

  buildCode(sel, query, varName, ctx) {
    const [timeField] = timeFields(query)
    // The reader is told the time column only if it isn't called `datetime`. `validateQuery` lets
    // one time column through at most, so the first is the one.
    const call = tallCall(
      'tervik_read_ogcapi',
      `items_url = ${rStr(itemsUrl(collectionUrl(sel, ctx), itemsParams(query)))}`,
      `max_items = ${query.limit}L`,
      timeField && timeField !== 'datetime' ? `time_field = ${rStr(timeField)}` : '',
    )
    return importScript({ packages: ['sf'], comments: [`OGC API – Features — ${ctx.baseUrl}`], varName, value: call })
  },
}

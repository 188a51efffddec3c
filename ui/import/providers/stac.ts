/*
 * Searches the items of a STAC collection and writes the R script that imports their footprints or
 * their raster files. One function builds the search body for the metadata sample, the preview,
 * the page-size probe and the script, so the filters mean the same in all four. The sample asks
 * for a single item, which supplies the raster assets, the total and, where the collection
 * describes no queryable fields, the fields too. The script leaves out the limit and passes it to
 * the R reader as an argument.
 */
import type { JsonObject } from '@/core/json-file'
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { numberAt } from '@/core/records'
import type { ApiProvider, LevelSelection, ProviderContext, RasterAsset } from '../web/contract'
import { type ConnectorQuery, DEFAULT_QUERY } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import {
  BY_COLLECTION,
  equalities,
  fieldsOfItem,
  itemRows,
  itemsIssue,
  listCollections,
  queryables,
  timeInterval,
} from './collections'
import { fetchJson } from './http'
import { probePageSize } from './page-probe'
import { importScript } from './r-lines'
import { objectAt, objectsAt, textAt } from './replies'

/**
 * The script's page size when the caller passes none.
 */
const PAGE_SIZE = 500
const PROBE_FLOOR = 25
const PROBE_CEIL = 1000

/** A search's `limit` is the size of one page; the readers set their own. */
function searchBody({ collection }: LevelSelection, query: ConnectorQuery, limit?: number): string {
  // Each test becomes a pair such as ["cloud", { eq: 10 }]. A numeric value must be a JSON number
  // here, because the text "10" is a different value to the server.
  const tests = equalities(query).map(({ field, kind, value }) => [
    field,
    { eq: kind === 'numeric' ? Number(value) : value },
  ])
  // JSON.stringify drops keys that are undefined, so a search without filters has no `query` key
  // at all.
  return JSON.stringify({
    collections: [collection],
    limit,
    datetime: timeInterval(query),
    query: tests.length > 0 ? Object.fromEntries(tests) : undefined,
  })
}

const withoutTime = (type: string) => (type === 'timestamp' ? 'string' : type)

function search({ baseUrl }: ProviderContext, body: string): Promise<unknown> {
  const headers = { 'Content-Type': 'application/json', Accept: 'application/json' }
  return fetchJson(`${baseUrl}/search`, 'STAC search', { method: 'POST', headers, body })
}

/**
 * Raster files are told by their media type: "image/tiff; application=geotiff" and "image/jp2"
 * pass, "image/png" does not. Without a match the result is undefined, not an empty list.
 */
function rasterAssetsOf(item?: JsonObject): RasterAsset[] | undefined {
  const assets = Object.entries(objectAt(item, 'assets'))
    .map(([key, asset]) => ({ key, title: textAt(asset, 'title') || undefined, type: textAt(asset, 'type') }))
    .filter(({ type }) => /tiff|cog|jp2/i.test(type))
  return assets.length > 0 ? assets : undefined
}

export const stacProvider: ApiProvider = {
  id: 'stac',
  label: 'STAC',
  category: 'Raster / Image Layers',
  description:
    'STAC catalogs (satellite/EO imagery). Pick a collection; search items by time/property; import COG assets as rasters, or item footprints as sf.',
  builtinServers: BUILTIN_SERVERS.stac,
  ...BY_COLLECTION,
  validateQuery: (_sel, query) => itemsIssue(query),

  listLevel: (_level, _sel, { baseUrl }) => listCollections(`${baseUrl}/collections`, 'STAC API'),

  async getMetadata(sel, ctx) {
    const described = await queryables(`${ctx.baseUrl}/collections/${sel.collection}/queryables`, 'STAC API')
    // A failed sample is tolerated, because the queryables may already have given the fields; only
    // what is read from the sample is then missing.
    const sample = await search(ctx, searchBody(sel, DEFAULT_QUERY, 1)).catch(() => null)
    const [item] = objectsAt(sample, 'features')
    const fields = described.length > 0 ? described : fieldsOfItem(item)
    return {
      // A search's interval is about the time of acquisition; any other time can only be given as it is written.
      fields: fields.map((field) => (field.id === 'datetime' ? field : { ...field, type: withoutTime(field.type) })),
      total: numberAt(sample, 'numberMatched'),
      spatial: true,
      queryable: true,
      rasterAssets: rasterAssetsOf(item),
    }
  },

  async preview(sel, query, ctx) {
    return itemRows(await search(ctx, searchBody(sel, query, query.limit)))
  },

  async probeCapacity(sel, query, ctx) {
    // The probe starts at the query's limit but never above the ceiling: a limit of 5000 starts at
    // 1000, one of 200 at 200. It sends the real filters, so that it measures the pages the import
    // will fetch.
    const { reply, ...sizes } = await probePageSize(Math.min(query.limit, PROBE_CEIL), PROBE_FLOOR, (size) =>
      search(ctx, searchBody(sel, query, size)),
    )
    const total = numberAt(reply, 'numberMatched')
    // The user is asked when the size had to be reduced or the items need more than one page: with
    // a page of 500, a total of 1200 prompts and 300 does not. An unknown total counts as 0 and
    // does not prompt by itself.
    return { ...sizes, total, prompt: sizes.reduced || (total ?? 0) > sizes.workingPageSize }
  },

  buildCode(sel, query, varName, { baseUrl }, { pageSize = PAGE_SIZE, rasterAsset, rasterMaxItems = 1 } = {}) {
    // Both readers take the same address and body first, so only the library, the comment and the
    // remaining arguments differ.
    const code = (library: string, comment: string, reader: string, ...inputs: string[]) => {
      const where = [`search_url = ${rStr(`${baseUrl}/search`)}`, `body       = ${rStr(searchBody(sel, query))}`]
      return importScript({
        packages: ['httr2', library],
        comments: [`${comment} — ${baseUrl}`],
        varName,
        value: tallCall(reader, ...where, ...inputs),
      })
    }
    // With an asset chosen, rasterMaxItems bounds the import in place of the query's limit; by
    // default a single item is read.
    if (rasterAsset) {
      return code(
        'terra',
        `STAC raster assets ("${rasterAsset}")`,
        'tervik_read_stac_rasters',
        `asset      = ${rStr(rasterAsset)}`,
        `max_items  = ${rasterMaxItems}L`,
      )
    }
    // A page is never larger than the whole request: a limit of 100 with a page size of 500 writes
    // page_size = 100L.
    return code(
      'sf',
      'STAC item search (paginated footprints + metadata)',
      'tervik_read_stac',
      `max_items  = ${query.limit}L`,
      `page_size  = ${Math.min(pageSize, query.limit)}L`,
    )
  },
}

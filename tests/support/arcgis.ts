/** A stand-in for an ArcGIS server, shaped after the replies of a real one: it caps pages and sends errors as 200. */
import { serve } from './web-server'

type Feature = { attributes: Record<string, string | number | null>; geometry?: object | null }

/**
 * `fields` maps each field name to a type without its prefix, which `describe` adds. A layer
 * without `geometryType` is a table.
 */
type Layer = { name: string; fields: Record<string, string>; features: Feature[]; geometryType?: string; wkid?: number }

/**
 * Quotes of both kinds, a percent sign, an ampersand, a backslash and a line break, so that each
 * step that quotes or escapes a name is put to work. Just one parcel bears it, the one with
 * OBJECTID 4.
 */
export const ODD_NAME = 'O\'Brien "100%ab" & \\ Söhne\nGmbH'

/** One for each noon from 1 January 2020 on. The first 500 have no owner. */
const parcel = (index: number): Feature => ({
  attributes: {
    OBJECTID: index + 1,
    NAME: index === 3 ? ODD_NAME : `Ward ${index % 3}`,
    SEEN: Date.UTC(2020, 0, 1 + index, 12),
    SOLD: index < 500 ? null : -86_400_000,
  },
  geometry: { rings: [pairs(index / 100, 0, index / 100, 0.01, (index + 1) / 100, 0, index / 100, 0)] },
})

/**
 * Cuts a flat list into points: `pairs(0, 0, 0, 4)` gives `[[0, 0], [0, 4]]`. A last number
 * without a partner is dropped.
 */
function pairs(...numbers: number[]): number[][] {
  return Array.from({ length: numbers.length / 2 }, (_, i) => numbers.slice(2 * i, 2 * i + 2))
}

const SQUARE = pairs(0, 0, 0, 4, 4, 4, 4, 0, 0, 0)
/**
 * The centre is fixed at (2, 2), so a curve must start at the same distance from it as `end` lies.
 * An arc that ends where it starts is a full circle; from (3, 2) to (2, 3) clockwise it is the
 * long way round, three quarters.
 */
const arc = (end: number[], clockwise: 0 | 1) => ({ a: [end, [2, 2], 0, clockwise] })

/** Their object ids fall, as a server may send them. */
const named = (shapes: Record<string, object | null>): Feature[] =>
  Object.entries(shapes).map(([NAME, geometry], i) => ({ attributes: { OBJECTID: 99 - i, NAME }, geometry }))

const NAMED = { OBJECTID: 'OID', NAME: 'String' }

/**
 * The position in this list is the layer's id. The listing splits it after the third entry, so
 * tables have to stay behind the layers.
 */
const LAYERS: Layer[] = [
  {
    name: 'Parcels',
    geometryType: 'esriGeometryPolygon',
    fields: { ...NAMED, SEEN: 'Date', SOLD: 'Date' },
    features: Array.from({ length: 1300 }, (_, index) => parcel(index)),
  },
  {
    name: 'Ponds',
    geometryType: 'esriGeometryPolygon',
    wkid: 102003,
    fields: NAMED,
    features: named({
      'round hole': { curveRings: [SQUARE, [[3, 2], arc([3, 2], 0)]] },
      'hole of two arcs': { curveRings: [SQUARE, [[3, 2], { c: pairs(1, 2, 2, 3) }, { c: pairs(3, 2, 2, 1) }]] },
      disc: { curveRings: [[[3, 2], arc([3, 2], 1)]] },
      'three quarters': { curveRings: [[[2, 2], [3, 2], arc([2, 3], 1), [2, 2]]] },
      straight: { rings: [SQUARE, pairs(5, 0, 5, 1, 6, 1, 6, 0, 5, 0)] },
      nowhere: null,
    }),
  },
  {
    name: 'Roads',
    geometryType: 'esriGeometryPolyline',
    fields: NAMED,
    features: named({
      bend: { curvePaths: [[[4, 2], [3, 2], { c: pairs(1, 2, 2, 3) }, { b: pairs(0, 2, 1, 1, 0, 1) }]] },
      straight: { paths: [pairs(0, 0, 1, 1)] },
    }),
  },
  {
    name: 'Owners',
    fields: { ...NAMED, SHARE: 'Single', DEED: 'BigInteger' },
    features: [{ attributes: { OBJECTID: 1, NAME: 'Ann', SHARE: 0.5, DEED: 34_567_890_123 } }],
  },
]

/**
 * The 1,300 parcels therefore take three pages, of 500, 500 and 300 rows, and on the first of them
 * SOLD is null throughout.
 */
const MAX_RECORDS = 500

const refusal = (message: string) => ({ error: { code: 400, message } })

/** Whether the row meets a where clause of comparisons joined by AND; throws on any other. */
function meets(row: Feature['attributes'], where: string): boolean {
  // Needs its own case, since the pattern below wants spaces around the operator.
  if (where === '1=1') return true
  // Sticky, so each comparison must begin where the last one ended, and `OR`, `<=` or a bracket
  // stops the matching. A doubled quote counts as part of the literal.
  const condition = /(\w+) (=|<|>=|LIKE) (DATE )?(\d+|'(?:[^']|'')*')(?: AND |$)/gy
  if (where.replace(condition, '') !== '') throw new Error(`Invalid "where" parameter: ${where}`)
  return [...where.matchAll(condition)].every(([, field = '', op, isDate, literal = '']) => {
    // Undefined means that the row has no such field, which is an error; null is a known field
    // without a value.
    const value = row[field]
    if (value === undefined) throw new Error(`Invalid field: ${field}`)
    const text = literal.slice(1, -1).replaceAll("''", "'")
    // A date without a time is read as midnight UTC: `DATE '2020-01-02'` lies after the first
    // parcel's noon and before the second's.
    const wanted = isDate ? Date.parse(text) : literal.startsWith("'") ? text : Number(literal)
    if (op === 'LIKE') return String(value).includes(text.slice(1, -1))
    // Null meets no comparison, as in SQL; JavaScript alone would take it for 0 here. `>=` is the
    // negation of `<`: for 5 >= 5, `5 < 5` is false and so is `op === '<'`, which makes the row
    // match.
    return value !== null && (op === '=' ? value === wanted : value < wanted === (op === '<'))
  })
}

function describe({ geometryType, wkid = 4326, fields }: Layer) {
  return {
    ...(geometryType && { geometryType, spatialReference: { wkid } }),
    fields: Object.entries(fields).map(([name, type]) => ({ name, type: `esriFieldType${type}`, alias: name })),
  }
}

/**
 * The filter comes first and the cap last, so a count covers all matches: 1,300 parcels, not 500.
 * `outFields` matters for distinct values alone; pages carry whole rows.
 */
function answerQuery(layer: Layer, params: URLSearchParams): object {
  const found = layer.features.filter(({ attributes }) => meets(attributes, params.get('where') ?? ''))
  if (params.has('returnCountOnly')) return { count: found.length }
  if (params.has('returnDistinctValues')) {
    if (params.get('returnGeometry') !== 'false') return refusal('Geometry is not supported with DISTINCT.')
    const field = params.get('outFields') ?? ''
    const values = [...new Set(found.map(({ attributes }) => attributes[field]))].sort()
    return { features: values.map((value) => ({ attributes: { [field]: value } })) }
  }
  const start = Number(params.get('resultOffset'))
  // A page query has to name `resultRecordCount`: a missing one becomes 0 and gives an empty page.
  // A missing offset becomes 0 too, which is the first row.
  const end = start + Math.min(Number(params.get('resultRecordCount')), MAX_RECORDS)
  return { ...describe(layer), features: found.slice(start, end), exceededTransferLimit: end < found.length }
}

/** The service "City/Land use"; the layers' ids are 0 (Parcels), 1 (Ponds), 2 (Roads) and 3 (the table Owners). */
export async function serveArcgis() {
  // The switches are read anew at each query, so a test can change them between two requests.
  const server = {
    url: '',
    /** The parameters of every query so far. */
    queries: [] as URLSearchParams[],
    /** Says which queries to refuse. */
    refuses: (_params: URLSearchParams): boolean => false,
    /** As the servers from before paging do. */
    ignoresOffset: false,
  }
  const answer = ({ pathname, searchParams }: URL): object => {
    // Decoded before it is matched, because the service's name contains a space, which travels as
    // %20.
    const path = decodeURIComponent(pathname).replace('/rest/services', '')
    if (path === '') return { folders: ['Private', 'City'], services: [{ name: 'Find', type: 'GeocodeServer' }] }
    if (path === '/City') return { services: [{ name: 'City/Land use', type: 'FeatureServer' }] }
    const [service, id, query] = /^\/City\/Land use\/FeatureServer(?:\/(\d)(\/query)?)?$/.exec(path) ?? []
    if (!service) return refusal('Token Required')
    // Without an id this looks up `LAYERS[NaN]`, which is undefined, so the service's own address
    // falls through to the listing, as does an id beyond the last layer.
    const layer = LAYERS[Number(id)]
    const listed = LAYERS.map(({ name }, index) => ({ id: index, name }))
    if (!layer) return { layers: listed.slice(0, 3), tables: listed.slice(3) }
    if (!query) return { ...describe(layer), objectIdField: 'OBJECTID', maxRecordCount: MAX_RECORDS }
    server.queries.push(searchParams)
    // The recorded query is this same object, so the offset is gone from `queries` as well. Each
    // page then starts at the first row again.
    if (server.ignoresOffset) searchParams.delete('resultOffset')
    return server.refuses(searchParams) ? refusal('Error performing query operation') : answerQuery(layer, searchParams)
  }
  const origin = await serve((request, response) => {
    response.setHeader('Content-Type', 'text/plain')
    try {
      response.end(JSON.stringify(answer(new URL(request.url ?? '', origin))))
    } catch (error) {
      // What `meets` throws ends here and goes out like any other refusal, with the status
      // untouched.
      response.end(JSON.stringify(refusal(error instanceof Error ? error.message : '')))
    }
  })
  server.url = `${origin}/rest/services`
  return server
}

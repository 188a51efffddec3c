import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { numberAt } from '@/core/records'
import {
  type ApiProvider,
  IMPORT_PAGE_SIZE,
  type LevelSelection,
  type PreviewRow,
  type ProviderContext,
} from '../web/contract'
import { type ConnectorQuery, defaultOpsFor } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import { ask, askOnce, listServices } from './arcgis-api'
import type { Params } from './http'
import { probePageSize } from './page-probe'
import { importScript } from './r-lines'
import { columnValues, objectAt, objectsAt, textAt } from './replies'
import { ARCGIS, buildWhere } from './where'

const PROBE_FLOOR = 50
const ALL_ROWS = '1=1'

const layerUrl = ({ service, layer }: LevelSelection, { baseUrl }: ProviderContext) => `${baseUrl}/${service}/${layer}`
const queryUrl = (sel: LevelSelection, ctx: ProviderContext) => `${layerUrl(sel, ctx)}/query`

const buildEsriWhere = (query: ConnectorQuery) => buildWhere(query, ARCGIS) || ALL_ROWS

const capsOf = (layer: unknown) => ({
  maxRecordCount: numberAt(layer, 'maxRecordCount') || IMPORT_PAGE_SIZE,
  objectIdField: textAt(layer, 'objectIdField') || 'objectid',
})

async function countRows(url: string, where: string): Promise<number | undefined> {
  return numberAt(await ask(url, { where, returnCountOnly: 'true' }).catch(() => null), 'count')
}

/** The features' attributes, with dates as R will show them: the server sends milliseconds. */
async function attributes(url: string, params: Params): Promise<PreviewRow[]> {
  const page = await ask(url, params)
  const dates = objectsAt(page, 'fields').flatMap(({ name, type }) => (type === 'esriFieldTypeDate' ? [name] : []))
  const shown = (name: string, value: unknown) =>
    typeof value === 'number' && dates.includes(name) ? new Date(value).toJSON()?.slice(0, 19).replace('T', ' ') : value
  return objectsAt(page, 'features').map((feature) =>
    Object.fromEntries(
      Object.entries(objectAt(feature, 'attributes')).map(([name, value]) => [name, shown(name, value)]),
    ),
  )
}

export const esriProvider: ApiProvider = {
  id: 'esri',
  label: 'Esri ArcGIS REST',
  category: 'Geospatial',
  description:
    'ArcGIS REST Feature/Map services — vector layers import as sf via where-clause queries. Raster ImageServers live under Raster / Image Layers.',
  builtinServers: BUILTIN_SERVERS.esri,
  cascade: [
    { key: 'service', label: 'Service', placeholder: 'Select a service' },
    { key: 'layer', label: 'Layer', placeholder: 'Select a layer' },
  ],
  opsFor: defaultOpsFor,

  async listLevel(level, sel, { baseUrl }) {
    if (level === 'service') {
      const services = await listServices(baseUrl, ['FeatureServer', 'MapServer'])
      return services.map(({ name, type }) => ({ value: `${name}/${type}`, label: `${name} (${type})` }))
    }
    const service = await ask(`${baseUrl}/${sel.service}`)
    const layers = [...objectsAt(service, 'layers'), ...objectsAt(service, 'tables')]
    return layers.map((layer) => ({ value: textAt(layer, 'id'), label: textAt(layer, 'name') }))
  },

  async getMetadata(sel, ctx) {
    const layer = await ask(layerUrl(sel, ctx))
    const fields = objectsAt(layer, 'fields')
      .map((field) => ({
        id: textAt(field, 'name'),
        type: textAt(field, 'type'),
        label: textAt(field, 'alias') || undefined,
      }))
      .filter(({ type }) => type !== 'esriFieldTypeGeometry')
    const total = await countRows(queryUrl(sel, ctx), ALL_ROWS)
    return { fields, total, spatial: textAt(layer, 'geometryType') !== '', queryable: true, caps: capsOf(layer) }
  },

  async distinctValues(sel, field, ctx) {
    const distinct = { returnDistinctValues: 'true', returnGeometry: 'false', orderByFields: field }
    return columnValues(await attributes(queryUrl(sel, ctx), { where: ALL_ROWS, outFields: field, ...distinct }), field)
  },

  preview(sel, query, ctx) {
    return attributes(queryUrl(sel, ctx), {
      where: buildEsriWhere(query),
      outFields: '*',
      resultRecordCount: query.limit,
    })
  },

  // Some layers advertise a page size that they can't serve with detailed geometry.
  async probeCapacity(sel, query, ctx) {
    const { maxRecordCount, objectIdField } = capsOf(await ask(layerUrl(sel, ctx)))
    const url = queryUrl(sel, ctx)
    const where = buildEsriWhere(query)
    const page = { where, outFields: objectIdField, returnGeometry: 'true', returnTrueCurves: 'true' }
    const { reply: _, ...sizes } = await probePageSize(
      Math.min(IMPORT_PAGE_SIZE, maxRecordCount),
      PROBE_FLOOR,
      (size) => askOnce(url, { ...page, resultRecordCount: size, resultOffset: 0 }),
    )
    return { ...sizes, prompt: sizes.reduced, total: await countRows(url, where) }
  },

  buildCode(sel, query, varName, ctx, { pageSize = IMPORT_PAGE_SIZE } = {}) {
    const call = tallCall(
      'tervik_read_arcgis',
      `base_url    = ${rStr(queryUrl(sel, ctx))}`,
      `where       = ${rStr(buildEsriWhere(query))}`,
      'out_fields  = "*"',
      `max_records = ${query.limit}L`,
      `page_size   = ${Math.min(pageSize, query.limit)}L`,
    )
    return importScript({
      packages: ['sf'],
      comments: [`Esri ArcGIS Feature query — ${ctx.baseUrl}`],
      varName,
      value: call,
    })
  },
}

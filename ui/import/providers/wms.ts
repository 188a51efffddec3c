/*
 * Lists the named layers of an OGC WMS server and writes the R call that imports one as a picture.
 * fetchCaps reads the capabilities once into a map of layers and a picture format for the whole
 * server; the list shows the map's entries and getMetadata looks the chosen id up in it. Boxes are
 * inherited from outer layers, so extents are worked out while the XML tree is at hand. The map
 * images themselves are requested by the R code, not here.
 */
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { Bbox } from '@/core/r/protocol'
import type { ApiProvider, ImageExportInfo } from '../web/contract'
import { BUILTIN_SERVERS } from './addresses'
import { asBox, boxArgument, CHUNK_PX, exportMetadata, SIZE_REMARK, withoutQuery } from './exports'
import { fetchText, ogcAddress, remembered, withParams } from './http'
import { childElems, childText, elems, parseXml } from './xml'

/**
 * These names are those of ImageExportInfo, because getMetadata spreads a layer straight into the
 * export settings.
 */
type Layer = Pick<ImageExportInfo, 'name' | 'extent4326' | 'time'>

/**
 * The order is west, south, east, north, and the values are passed to asBox by position.
 */
const EDGES = ['westBoundLongitude', 'southBoundLatitude', 'eastBoundLongitude', 'northBoundLatitude']

/** A layer without a box of its own has that of the layer around it. */
function extentOf(layer: Element | null): Bbox | undefined {
  // The climb through the parents ends here, at the first element that is not a layer or at the
  // top of the tree.
  if (layer?.localName !== 'Layer') return undefined
  // Only the layer's own children are looked at, so that the box of a nested layer is not taken
  // for its own.
  const [box] = childElems(layer, 'EX_GeographicBoundingBox')
  return box ? asBox(...EDGES.map((edge) => Number(childText(box, edge)))) : extentOf(layer.parentElement)
}

/** From the first to the last of a list of times and of "start/end/step" intervals. */
function compactTimeExtent(text: string): string | undefined {
  // "2020-01-01/2020-12-31/P1D" splits into start, end and step, while a single time has a start
  // only. Blank entries, as after a trailing comma, are dropped.
  const intervals = text
    .split(',')
    .map((interval) => interval.trim().split('/'))
    .filter(([start]) => start)
  const first = intervals[0]?.[0]
  const [start, end] = intervals.at(-1) ?? []
  // The last entry gives its end, or its start if it is a single time: "2000/2010/P1Y,2015" gives
  // "2000 – 2015". A lone time is returned as it is, and empty text gives undefined.
  const last = end && end !== first ? end : start
  return first === last ? first : `${first} – ${last}`
}

function timeOf(layer: Element): Layer['time'] {
  // The name is compared in lower case, so "TIME" is found too.
  const time = childElems(layer, 'Dimension').find((axis) => axis.getAttribute('name')?.toLowerCase() === 'time')
  return time && { default: time.getAttribute('default') || undefined, extent: compactTimeExtent(time.textContent) }
}

function pickFormat(capabilities: Document): string {
  const [getMap] = elems(capabilities, 'GetMap')
  const formats = getMap ? elems(getMap, 'Format').map((format) => format.textContent.trim()) : []
  // Matching the beginning accepts a format with parameters after it, and the server's own
  // spelling is what gets returned.
  const listed = (type: string) => formats.find((format) => format.toLowerCase().startsWith(type))
  // GeoTIFF comes first because it carries its position in the file. PNG is the fallback even when
  // the server does not list it.
  return listed('image/geotiff') ?? listed('image/tiff') ?? 'image/png'
}

const fetchCaps = remembered(async (baseUrl) => {
  const url = withParams(ogcAddress(baseUrl), { service: 'WMS', request: 'GetCapabilities', version: '1.3.0' })
  const capabilities = parseXml(await fetchText(url, 'WMS server'), 'WMS GetCapabilities')
  const layers = new Map<string, Layer>()
  for (const layer of elems(capabilities, 'Layer')) {
    const id = childText(layer, 'Name')
    // A layer without a name only groups others and cannot be requested, though its box still
    // reaches them through extentOf. For a repeated name the first layer is kept.
    if (!id || layers.has(id)) continue
    layers.set(id, { name: childText(layer, 'Title') ?? id, extent4326: extentOf(layer), time: timeOf(layer) })
  }
  if (layers.size === 0) throw new Error('This WMS server offers no named layers (or is not a WMS endpoint).')
  return { layers, format: pickFormat(capabilities) }
})

export const wmsProvider: ApiProvider = {
  id: 'wms',
  label: 'OGC WMS',
  description:
    'OGC Web Map Service — rendered map imagery (satellite composites, hillshades, basemaps). Imports styled RGB pictures as a georeferenced SpatRaster.',
  builtinServers: BUILTIN_SERVERS.wms,
  cascade: [{ key: 'layer', label: 'Layer', placeholder: 'Select a layer' }],
  ...withoutQuery('WMS layers'),

  async listLevel(_level, _sel, { baseUrl }) {
    return [...(await fetchCaps(baseUrl)).layers].map(([id, { name }]) => ({ value: id, label: name }))
  },

  async getMetadata({ layer: id = '' }, { baseUrl }) {
    const { layers, format } = await fetchCaps(baseUrl)
    const layer = layers.get(id)
    // An empty selection fails here too, since the map holds no empty id.
    if (!layer) throw new Error(`Layer "${id}" not found in the server's capabilities.`)
    return exportMetadata({
      note: `WMS layer — imports *rendered* RGB imagery (a styled picture, not data values) as a georeferenced terra SpatRaster via tiled GetMap requests${layer.time ? '; time-enabled' : ''}.`,
      imageExport: { ...layer, serviceUrl: baseUrl, pixelType: 'U8', bandCount: 3, chunkPx: CHUNK_PX },
      comments: [
        `OGC WMS map export — ${id} (rendered imagery, not data values)`,
        'Tiles GetMap requests to a safe chunk size and mosaics them.',
      ],
      // The time and max_tiles lines are written only when a value was chosen. The format is the
      // one picked from the capabilities, so the script asks for what the server listed, or for
      // PNG.
      call: ({ bbox, size, maxTiles, time }) =>
        tallCall(
          'tervik_read_wms',
          `base_url  = ${rStr(ogcAddress(baseUrl))}`,
          `layer     = ${rStr(id)}`,
          boxArgument('bbox     ', bbox),
          `format    = ${rStr(format)}`,
          time && `time      = ${rStr(time)}`,
          maxTiles ? [`max_tiles = ${maxTiles}L`, 'this export spans many GetMap requests'] : undefined,
          [`size      = ${size}L`, SIZE_REMARK],
        ),
    })
  },
}

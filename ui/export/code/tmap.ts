import { rComment, rStr } from '@/core/r/code'
import type { Bbox } from '@/core/r/protocol'
import { basemapFetch, deviceFile, mapScript, saveArguments, saveMessage, trueScalebar } from './fragments'
import { freeName, isRaster, type ScriptLayer, scriptLayers } from './layers'
import { type MapCodeParams, type MapExportOptions, mapBox, onGlobe } from './params'
import { getProviderInfo } from './providers'
import {
  boxLiteral,
  call,
  chain,
  GAP,
  indent,
  type Link,
  libraries,
  named,
  type Omitted,
  spaced,
  written,
} from './r-text'
import { compass, graticules, layout, scalebar, text } from './tmap-annotations'
import { fixedLegends, layerComponents, shape } from './tmap-layers'

/** tmap stops at a shape without features. */
const emptyNote = ({ name }: ScriptLayer) => rComment(`${name} has no features to draw`)

function interactiveBasemap({ activeView, basemapId }: MapCodeParams) {
  const { leaflet } = getProviderInfo(basemapId)
  // NULL would take the map's projection away too, and with it the rasters and the scale bar.
  return activeView && `tm_basemap(${rStr(leaflet ?? '')})`
}

/** A web map refuses pictures beyond 4 MB. */
const MAX_WEB_CELLS = 1_000_000

function webView({ viewBbox }: MapCodeParams, layers: readonly ScriptLayer[]) {
  const isLarge = layers.some(
    (layer) => isRaster(layer) && layer.raster.meta.nrow * layer.raster.meta.ncol > MAX_WEB_CELLS,
  )
  const args = written([
    viewBbox && `bbox = ${boxLiteral(onGlobe(viewBbox))}`,
    isLarge && `raster.max_cells = ${MAX_WEB_CELLS}`,
  ])
  return args.length > 0 && call('tm_view', args)
}

/** In degrees. A wider view is torn apart by the projection of a county. */
const WIDEST_PROJECTED_VIEW = 90

/** The projection that the first layer's, which tmap draws all in, must give way to: the web map's own, or none. */
function projection({ activeView }: MapCodeParams, box: Bbox | null, layers: readonly ScriptLayer[]) {
  if (activeView) return layers.length > 1 && 'crs = 3857'
  return box && box[2] - box[0] > WIDEST_PROJECTED_VIEW && 'crs = 4326'
}

function mapChain(params: MapCodeParams, layers: readonly ScriptLayer[], tiles: string | undefined): string {
  const { activeView, annotations: a } = params
  const box = activeView ? null : mapBox(params)
  const drawn = layers.filter(({ isEmpty }) => !isEmpty)
  const bbox = box && `bbox = ${boxLiteral(box)}`
  const frame = [!tiles && projection(params, box, drawn), bbox]
  const layerLinks = layers.flatMap((layer, i): (Link | Omitted)[] => [
    ...(layer.isEmpty ? [emptyNote(layer)] : layerComponents(layer, layer === drawn[0] ? frame : [], a)),
    (i < layers.length - 1 || a.showCompassExport || a.showScalebar) && GAP,
  ])
  return chain([
    interactiveBasemap(params),
    tiles && `${shape(tiles, bbox)} + tm_rgb()`,
    ...spaced([graticules(a)]),
    ...layerLinks,
    ...spaced([...fixedLegends(drawn, a), compass(a), trueScalebar(params, scalebar(a))]),
    ...spaced([text(a, 'title'), text(a, 'subtitle'), text(a, 'caption')]),
    activeView ? webView(params, drawn) : layout(a),
  ])
}

function save(variable: string, options: MapExportOptions): string {
  const path = rStr(options.path)
  return [
    `tmap_save(${variable},`,
    indent(named({ filename: deviceFile(options.path), ...saveArguments(options) }).join(',\n')),
    ')',
    // tmap_save says nothing of a PNG that it couldn't write.
    `if (file.access(${path}, 2) != 0) stop("Could not write ", ${path})`,
    saveMessage(options.path),
  ].join('\n')
}

/** The map as a script for tmap 4. */
export function generateTmapCode(params: MapCodeParams): string {
  const layers = scriptLayers(params)
  const drawn = layers.filter(({ isEmpty }) => !isEmpty)
  const tiles = basemapFetch(params, drawn)
  const tm = freeName('tm', params)
  const nothing = ['# No visible layers', `${tm} <- ${interactiveBasemap(params) || 'tm_basemap(NULL)'}`]
  const steps = [
    libraries(['tmap', tiles && 'maptiles', layers.some(isRaster) && 'terra']),
    `tmap_mode(${params.activeView ? '"view"' : '"plot"'})`,
    tiles?.code,
    drawn.length > 0
      ? `${tm} <-\n${mapChain(params, layers, tiles?.variable)}`
      : [...layers.map(emptyNote), ...nothing].join('\n'),
  ]
  return mapScript(steps, tm, params.exportOpts && save(tm, params.exportOpts))
}

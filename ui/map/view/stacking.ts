/** What lies above what: the basemap, the layers in list order, then the overlays. */
import type { LayerSpecification, MapLibreMap, StyleSpecification } from 'maplibre-gl'
import { member } from '@/core/records'
import { labelSourceId } from './layer-style'

/** The elements of one layer, the lowest first. */
const SUFFIXES = [
  'raster',
  'fill',
  'halo-line',
  'border-line',
  'fill-line',
  'halo-circle',
  'circle',
  'symbol',
  'labels',
]

export const SELECTION_SOURCE = 'selection-highlight'
const OVERLAY_SOURCES = ['pending-edits-highlight', 'drawing-draft', SELECTION_SOURCE]

type Drawn = { id: string; source?: string; metadata?: unknown }

const isBasemapLayer = (layer: Drawn) => member(layer.metadata, 'tervik:basemap') === true

/** The ids of our own map layers in the order they belong in; an overlay keeps the order of its elements. */
export function stackingOrder(drawn: readonly Drawn[], layerIds: readonly string[]): string[] {
  const sources = [...layerIds.flatMap((id) => [id, labelSourceId(id)]), ...OVERLAY_SOURCES]
  const sourceRank = ({ source = '' }: Drawn) => (sources.includes(source) ? sources.indexOf(source) : sources.length)
  const elementRank = ({ id, source }: Drawn) => SUFFIXES.findIndex((suffix) => id === `${source}-${suffix}`)
  return drawn
    .filter((layer) => !isBasemapLayer(layer))
    .sort((a, b) => sourceRank(a) - sourceRank(b) || elementRank(a) - elementRank(b))
    .map(({ id }) => id)
}

/** The renderer puts whatever is new on top, so this follows every change of its style. */
export function restack(map: MapLibreMap, layerIds: readonly string[]): void {
  const current = map.getLayersOrder()
  const drawn = current.flatMap((id) => map.getLayer(id) ?? [])
  const wanted = stackingOrder(drawn, layerIds)
  const offset = current.length - wanted.length
  const firstMisplaced = wanted.findIndex((id, i) => id !== current[offset + i])
  if (firstMisplaced >= 0) for (const id of wanted.slice(firstMisplaced)) map.moveLayer(id)
}

/** The next basemap beneath all that we have drawn, which thus needn't be sent to the renderer again. */
export function underOwnLayers(
  previous: StyleSpecification | undefined,
  basemap: StyleSpecification,
): StyleSpecification {
  const own = previous?.layers.filter((layer) => !isBasemapLayer(layer)) ?? []
  const isOwnSource = (id: string) => own.some((layer) => 'source' in layer && layer.source === id)
  const ownSources = Object.entries(previous?.sources ?? {}).filter(([id]) => isOwnSource(id))
  const marked = basemap.layers.map((layer): LayerSpecification => ({ ...layer, metadata: { 'tervik:basemap': true } }))
  // Mapbox writes its projection in a form that the renderer refuses.
  const { projection: _projection, ...flat } = basemap
  return {
    ...flat,
    transition: { duration: 0 },
    sources: { ...basemap.sources, ...Object.fromEntries(ownSources) },
    layers: [...marked, ...own],
  }
}

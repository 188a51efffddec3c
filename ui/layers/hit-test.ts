import type { MapGeoJSONFeature, MapLibreMap } from 'maplibre-gl'
import { isVisibleVector } from './layers'
import type { PixelPoint, SpatialLayer } from './types'

export const HIT_TOLERANCE_PX = 5

/** The drawn elements that can be hit; halos, outlines and labels can't. */
export const HIT_SUFFIXES = ['fill', 'fill-line', 'circle', 'symbol'] as const

/** The features drawn within `tolerance` pixels of a point, topmost first. */
export function queryRendered(
  map: MapLibreMap,
  mapLayerIds: readonly string[],
  { x, y }: PixelPoint,
  tolerance = HIT_TOLERANCE_PX,
): MapGeoJSONFeature[] {
  // One missing layer would make the renderer answer with nothing at all.
  const layers = mapLayerIds.filter((id) => map.getLayer(id))
  if (layers.length === 0) return []
  return map.queryRenderedFeatures(
    [
      [x - tolerance, y - tolerance],
      [x + tolerance, y + tolerance],
    ],
    { layers },
  )
}

export type VectorHit = { layer: SpatialLayer; indices: number[] }

/** The ids of the features under a pixel, ascending, per layer in list order. */
export function collectVectorHits(
  map: MapLibreMap,
  layers: readonly SpatialLayer[],
  point: PixelPoint,
  tolerance = HIT_TOLERANCE_PX,
): VectorHit[] {
  return layers.filter(isVisibleVector).flatMap((layer) => {
    const mapLayerIds = HIT_SUFFIXES.map((suffix) => `${layer.id}-${suffix}`)
    const ids = queryRendered(map, mapLayerIds, point, tolerance).flatMap(({ id }) =>
      typeof id === 'number' ? [id] : [],
    )
    return ids.length > 0 ? [{ layer, indices: [...new Set(ids)].sort((a, b) => a - b) }] : []
  })
}

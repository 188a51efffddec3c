/** Small layers for tests: points on the equator, known by their longitudes. */
import type { GeoJsonProperties, Point } from 'geojson'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { LayerDraft, LayerFeatures, SpatialLayer } from '@/layers/types'

/**
 * The latitude is fixed at 0, so point(5) lies at [5, 0].
 */
export const point = (x: number): Point => ({ type: 'Point', coordinates: [x, 0] })

/**
 * The callback gets the row's index, not its longitude: [3, 7] with (row) => ({ n: row }) gives n
 * 0 at longitude 3 and n 1 at 7.
 */
export function pointFeatures(
  xs: number[],
  properties: (row: number) => GeoJsonProperties = () => ({}),
): LayerFeatures {
  return {
    type: 'FeatureCollection',
    features: xs.map((x, row) => ({ type: 'Feature', geometry: point(x), properties: properties(row) })),
  }
}

/**
 * Adds to the shared store and returns the new layer's id. The fields come last, so they override
 * any default, even the features made from xs.
 */
export function addPoints(xs: number[], fields: Partial<LayerDraft> = {}): string {
  const object = { name: 'pts', envName: '.GlobalEnv', colLib: 'sf', columnName: 'geometry' } as const
  return useSpatialStore
    .getState()
    .addLayer({ ...object, geometryType: 'POINT', geojson: pointFeatures(xs), ...fields })
}

/**
 * The layer stays in the store too. The fields are laid over the returned copy once more, so it
 * may differ from the stored one.
 */
export function pointLayer(xs: number[], fields: Partial<SpatialLayer> = {}): SpatialLayer {
  const layer = getLayer(addPoints(xs, fields))
  if (!layer) throw new Error('The layer was not added')
  return { ...layer, ...fields }
}

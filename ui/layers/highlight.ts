/*
 * Turns the state of identifying, picking, selecting and lassoing into one GeoJSON collection for
 * the map. Each source is reduced to feature indices per visible layer, the indices are looked up
 * in the layer, and every geometry found is tagged with a kind. The lasso's points have no layer
 * and become an outline directly.
 */
import type { Feature, FeatureCollection, Geometry } from 'geojson'
import { drawnShape } from './features'
import type { IdentifyState } from './identify-store'
import { featureFor } from './layers'
import { layerKey, type PendingPicks, type Selections } from './selection-store'
import type { LngLatPair, SpatialLayer } from './types'

export type HighlightKind = `${'identify' | 'pending' | 'sel'}-${'point' | 'shape'}` | 'lasso'

const marked = (geometry: Geometry, kind: HighlightKind): Feature => ({
  type: 'Feature',
  geometry,
  properties: { kind },
})

function highlights(role: 'identify' | 'pending' | 'sel', layer: SpatialLayer, indices: readonly number[]): Feature[] {
  const outlined = (geometry: Geometry | null | undefined): Feature[] => {
    // A collection is taken apart, because its members may need different kinds: points and shapes
    // are told apart one by one.
    if (geometry?.type === 'GeometryCollection') return geometry.geometries.flatMap(outlined)
    // "Point" at the end covers MultiPoint as well. The kind follows the geometry's own type, even
    // where another shape is drawn for it.
    return geometry
      ? [marked(drawnShape(geometry), `${role}-${geometry.type.endsWith('Point') ? 'point' : 'shape'}`)]
      : []
  }
  // An index without a feature, or a feature without a geometry, adds nothing.
  return indices.flatMap((index) => outlined(featureFor(layer, index)?.geometry))
}

function lassoOutline(points: readonly LngLatPair[]): Feature[] {
  if (points.length < 2) return []
  // Two points can't bound an area, so they make a line. From three on the first is repeated at
  // the end, as a GeoJSON ring must be closed: a, b, c becomes a, b, c, a.
  if (points.length === 2) return [marked({ type: 'LineString', coordinates: [...points] }, 'lasso')]
  return [marked({ type: 'Polygon', coordinates: [[...points, ...points.slice(0, 1)]] }, 'lasso')]
}

type Highlighted = {
  layers: readonly SpatialLayer[]
  selections: Selections
  pending: PendingPicks | null
  identify: IdentifyState | null
  lassoPoints: readonly LngLatPair[]
}

/** What is outlined above the visible layers; each feature's `kind` says why. */
export function highlightCollection({
  layers,
  selections,
  pending,
  identify,
  lassoPoints,
}: Highlighted): FeatureCollection {
  const visible = layers.filter((layer) => layer.visible)
  const target = identify?.targets[identify.index]
  // `checked` runs parallel to `candidates`, so both must keep the same order and length.
  const checked = pending?.candidates.filter((_, position) => pending.checked[position]) ?? []
  const identifiedIn = ({ id }: SpatialLayer) =>
    target?.kind === 'vector' && target.layerId === id ? [target.featureIndex] : []
  const checkedIn = ({ id }: SpatialLayer) => checked.filter((c) => c.layerId === id).map((c) => c.featureIndex)
  // Selections are looked up by layerKey, but identified and picked features by the layer's id. A
  // feature in several roles appears once for each.
  return {
    type: 'FeatureCollection',
    features: [
      ...visible.flatMap((layer) => highlights('identify', layer, identifiedIn(layer))),
      ...visible.flatMap((layer) => highlights('pending', layer, checkedIn(layer))),
      ...lassoOutline(lassoPoints),
      ...visible.flatMap((layer) => highlights('sel', layer, selections[layerKey(layer)] ?? [])),
    ],
  }
}

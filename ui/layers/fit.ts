import { featureFor } from './layers'
import { declaredBbox, shortestBbox, unionBbox } from './positions'
import { layerKey, type Selections } from './selection-store'
import type { Bbox, SpatialLayer } from './types'

/** The box around the visible layers; a layer with a selection counts with its selected features only. */
export function fitAllBbox(layers: readonly SpatialLayer[], selections: Selections): Bbox | null {
  const boxOf = (layer: SpatialLayer) => {
    const selected = selections[layerKey(layer)]?.map((index) => featureFor(layer, index)) ?? []
    return shortestBbox(selected) ?? unionBbox([declaredBbox(layer), shortestBbox(layer.geojson.features)])
  }
  return unionBbox(layers.filter((layer) => layer.visible).map(boxOf))
}

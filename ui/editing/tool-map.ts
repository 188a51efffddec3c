import type { MapLibreMap } from 'maplibre-gl'
import { HIT_SUFFIXES, queryRendered } from '@/layers/hit-test'
import { featureFor } from '@/layers/layers'
import { getLayer } from '@/layers/spatial-store'
import { replacedFeature, spatialStore } from './edited-layer'
import type { Pixel } from './geometry/plane'
import { activeSession } from './store'
import type { FeatureHit, ToolMap } from './tools/tool'

const HIT_PAD_PX = 6

/** The topmost feature within a few pixels. Only what the map shows can be hit, so in a session only its layers. */
function hitTestFeature(map: MapLibreMap, point: Pixel): FeatureHit | null {
  const mapLayerIds = spatialStore().layers.flatMap(({ id }) =>
    [...HIT_SUFFIXES, 'border-line'].map((suffix) => `${id}-${suffix}`),
  )
  const draft = replacedFeature(activeSession())
  for (const { source: layerId, id } of queryRendered(map, mapLayerIds, point, HIT_PAD_PX)) {
    const [layer, featureId] = [getLayer(layerId), Number(id)]
    const geometry = layer && featureFor(layer, featureId)?.geometry
    // What is being drawn must not hide the feature beneath it.
    const isDraft = layerId === draft?.layerId && featureId === draft.featureId
    if (geometry && !isDraft) return { layerId, featureId, geometry }
  }
  return null
}

/** The renderer's map as the tools see it: the copy of the world that lies `offset` degrees to the east. */
export function toolMap(map: MapLibreMap, offset: number): ToolMap {
  return {
    project: ([lng, lat]) => map.project([lng + offset, lat]),
    unproject({ x, y }) {
      const { lng, lat } = map.unproject([x, y])
      return [lng - offset, lat]
    },
    hitTestFeature: (point) => hitTestFeature(map, point),
  }
}

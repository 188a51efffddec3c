import { errorMessage } from '@/core/r/errors'
import type { SpatialObjectInfo } from '@/core/r/protocol'
import { beginTrust } from '@/editing/stale-layers'
import { useGeometryEditStore } from '@/editing/store'
import { layerGeometryType } from '@/layers/features'
import { fetchFeatures } from '@/layers/fetch-features'
import { shortestBbox, unionBbox } from '@/layers/positions'
import { useSpatialStore } from '@/layers/spatial-store'
import type { Bbox, LayerDraft } from '@/layers/types'
import { createRasterLayerInfo, rasterLayerDraft } from '@/styling/raster-layers'

const SF_CLASSES = ['sf', 'sfc', 'sfg']

const RASTER_CLASSES = ['SpatRaster', 'RasterLayer', 'RasterStack', 'RasterBrick']

export const isRasterObject = (object: Pick<SpatialObjectInfo, 'class'>) => RASTER_CLASSES.includes(object.class)

/** Adds a vector layer to the map and to the active editing session, which is made when there is none. */
export function addLayerToSession(draft: LayerDraft): string {
  const { activeSessionId, createNamedSession, addLayerToActiveSession } = useGeometryEditStore.getState()
  if (activeSessionId === null) createNamedSession('Default')
  const id = useSpatialStore.getState().addLayer(draft)
  addLayerToActiveSession(id)
  return id
}

/** Puts an object of the session on the map and gives its bounds. Fails with a message for the user. */
export async function addObjectLayer(
  object: Omit<SpatialObjectInfo, 'crs'>,
  noGeometry?: string,
): Promise<Bbox | null> {
  const { name, envName } = object
  if (isRasterObject(object)) {
    const raster = await createRasterLayerInfo(name, envName)
    useSpatialStore.getState().addLayer(rasterLayerDraft(name, envName, raster))
    return raster.bounds
  }
  const trust = beginTrust()
  const { geojson, stamp } = await fetchFeatures(name, envName, noGeometry)
  const id = addLayerToSession({
    name,
    envName,
    geojson,
    geometryType: layerGeometryType(object.geometryType, geojson.features),
    colLib: SF_CLASSES.includes(object.class) ? 'sf' : 'geos',
    columnName: object.sfColumn ?? 'geometry',
  })
  trust(id, stamp)
  return shortestBbox(geojson.features)
}

/** One after the other, so that layers take their places and colours in list order. A failure stops no other. */
export async function addObjectLayers(objects: readonly SpatialObjectInfo[]) {
  const boxes: (Bbox | null)[] = []
  const failures: string[] = []
  for (const object of objects) {
    try {
      boxes.push(await addObjectLayer(object))
    } catch (failure) {
      failures.push(`${object.name}: ${errorMessage(failure)}`)
    }
  }
  const failure = `Could not add ${failures.length === 1 ? 'layer' : 'layers'}: ${failures.join('; ')}`
  return { added: boxes.length, bounds: unionBbox(boxes), failure: failures.length > 0 ? failure : null }
}

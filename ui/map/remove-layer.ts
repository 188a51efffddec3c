import { useGeometryEditStore } from '@/editing/store'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import { unregisterRaster } from '@/styling/raster-layers'

/** Takes a layer without staged edits off the map. In edit mode another session may keep it. */
export function removeFromMap(layerId: string): void {
  const { removeLayer } = useSpatialStore.getState()
  const raster = getLayer(layerId)?.raster
  if (raster) unregisterRaster(raster)

  const { isEditMode, removeLayerFromActiveSession, clearCommitsForGroup } = useGeometryEditStore.getState()
  clearCommitsForGroup(layerId)
  removeLayerFromActiveSession(layerId)
  const isHeld = useGeometryEditStore.getState().namedSessions.some(({ layerIds }) => layerIds.includes(layerId))
  if (raster || !isEditMode || !isHeld) removeLayer(layerId)
}

import { rClient } from '@/core/r/client'
import { rName } from '@/core/r/code'
import { errorMessage } from '@/core/r/errors'
import type { DatabaseProxy, EnvironmentObject } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { useSpatialStore } from '@/layers/spatial-store'
import { EMPTY_FEATURE_COLLECTION } from '@/layers/types'
import { addLayerToSession, addObjectLayer, isRasterObject } from './add-layers'

type SentObject = Pick<EnvironmentObject, 'name' | 'class' | 'tvikProxy'>

async function handleSendSfToSpatial({ name, class: rClass }: SentObject, envName: string): Promise<void> {
  // Only the listing knows the geometry column's name and whether its type has curves.
  const listing = await rClient.listSpatialObjects()
  if (!listing.success) throw new Error(listing.error)
  const listed = listing.objects.find((object) => object.name === name && object.envName === envName)
  // The first class of a geometry column is "sfc_POINT" or the like, and that of one geometry its dimensions.
  const unlisted = {
    name,
    envName,
    class: rClass === 'geos_geometry' || isRasterObject({ class: rClass }) ? rClass : 'sf',
  }
  await addObjectLayer(listed ?? unlisted, `Failed to load GeoJSON for ${name}`)
  useSpatialStore.getState().ensureOpen()
}

async function handleSendToSpatial(name: string, proxy: DatabaseProxy): Promise<void> {
  const dataset = { handle: proxy.handle, name: proxy.name }
  const geometryColumn = proxy.geometryColumn ?? 'geometry'
  const id = addLayerToSession({
    name,
    envName: '',
    geometryType: proxy.geometryType ?? 'GEOMETRY',
    geojson: EMPTY_FEATURE_COLLECTION,
    colLib: 'sf',
    columnName: geometryColumn,
    tileSource: { ...dataset, geometryColumn, pkColumn: proxy.pkColumn ?? '_tvik_rowid', crs: proxy.crs },
  })
  const { ensureOpen, setLayerFullBbox } = useSpatialStore.getState()
  ensureOpen()
  const reply = await rClient.datasetBbox(dataset)
  if (reply.success && reply.bbox) setLayerFullBbox(id, reply.bbox)
}

/**
 * "Send to spatial editor": makes a spatial object, in memory or in a project database, a layer, opens the map and
 * fits it. Never fails; what goes wrong is told in the console.
 */
export async function sendToMap(object: SentObject, envName: string, accessPath = rName(object.name)): Promise<void> {
  // A layer finds its object by name; for an element of a list that would be a namesake.
  if (accessPath !== rName(object.name)) {
    consoleError(`${accessPath} is part of a list. Assign it to a variable of its own to put it on the map.`)
    return
  }
  try {
    const proxy = object.tvikProxy
    await (proxy && proxy.kind !== 'raster'
      ? handleSendToSpatial(object.name, proxy)
      : handleSendSfToSpatial(object, envName))
    useSpatialStore.getState().requestFitBounds()
  } catch (failure) {
    consoleError(errorMessage(failure))
  }
}

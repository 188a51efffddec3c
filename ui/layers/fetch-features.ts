import { rClient } from '@/core/r/client'
import { liesOnEarth } from './features'
import type { LayerFeatures } from './types'

const OFF_EARTH =
  'its coordinates are not longitudes and latitudes. Set its CRS first, for example with sf::st_set_crs().'

export type StampedFeatures = { geojson: LayerFeatures; stamp: string | null }

type Reply = Awaited<ReturnType<typeof rClient.getSpatialGeoJSON>>

function featuresIn(reply: Reply, name: string, noGeometry = 'no geometry returned'): StampedFeatures {
  if (!reply.success) throw new Error(reply.error || noGeometry)
  if (!reply.geojson) throw new Error(noGeometry)
  const geojson: LayerFeatures = typeof reply.geojson === 'string' ? JSON.parse(reply.geojson) : reply.geojson
  if (!liesOnEarth(geojson.features)) throw new Error(`${name} can't be placed on the map: ${OFF_EARTH}`)
  // Here nobody holds them yet; the store would have to copy each to number it.
  for (const [id, feature] of geojson.features.entries()) feature.id = id
  return { geojson, stamp: reply.stamp }
}

/** The rows of an object in memory as features in EPSG:4326. Fails with R's message, else with `noGeometry`. */
export async function fetchFeatures(name: string, envName: string, noGeometry?: string): Promise<StampedFeatures> {
  return featuresIn(await rClient.getSpatialGeoJSON(name, envName), name, noGeometry)
}

/** The same, unless the object is still the one that was sent with `stamp`. */
export async function fetchChangedFeatures(name: string, envName: string, stamp: string | null | undefined) {
  const reply = await rClient.checkSpatialGeoJSON(name, envName, stamp)
  return stamp && reply.success && reply.stamp === stamp ? 'unchanged' : featuresIn(reply, name)
}

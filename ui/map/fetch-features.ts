import { rClient } from '@/core/r/client'
import { liesOnEarth } from './model/features'
import type { LayerFeatures } from './model/types'

const OFF_EARTH =
  'its coordinates are not longitudes and latitudes. Set its CRS first, for example with sf::st_set_crs().'

/** The rows of an object in memory as features in EPSG:4326. Fails with R's message, else with `noGeometry`. */
export async function fetchFeatures(name: string, envName: string, noGeometry = 'no geometry returned') {
  const reply = await rClient.getSpatialGeoJSON(name, envName)
  if (!reply.success) throw new Error(reply.error || noGeometry)
  if (!reply.geojson) throw new Error(noGeometry)
  const geojson: LayerFeatures = typeof reply.geojson === 'string' ? JSON.parse(reply.geojson) : reply.geojson
  if (!liesOnEarth(geojson.features)) throw new Error(`${name} can't be placed on the map: ${OFF_EARTH}`)
  return geojson
}

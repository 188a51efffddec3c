/** The objects that a picker offers by name, and the way from such a name to its object. */
import { qualifiedPath, rName } from '../r/code'
import type { EnvironmentListing, EnvironmentObject } from '../r/protocol'
import { entryAddress, isServersObject, useEnvironmentStore } from '../stores/environment'

export type ObjectAddress = { accessPath: string; envName: string }
export type ListedObject = ObjectAddress & { object: EnvironmentObject }

const indexes = new WeakMap<EnvironmentListing, Map<string, ListedObject>>()

/** The user's top-level objects by name, in listing order. Of namesakes, the first counts. */
export function listedObjects(environments: EnvironmentListing): ReadonlyMap<string, ListedObject> {
  const known = indexes.get(environments)
  if (known) return known
  const systemNames = new Set(useEnvironmentStore.getState().systemNames)
  const index = new Map<string, ListedObject>()
  for (const entry of environments.filter(({ isSearchPath }) => !isSearchPath)) {
    for (const object of entry.objects) {
      if (index.has(object.name) || isServersObject(object, systemNames)) continue
      index.set(object.name, { object, accessPath: rName(object.name), envName: entryAddress(entry) })
    }
  }
  indexes.set(environments, index)
  return index
}

/** The listed object at an address; elements of lists and of inner environments are not listed. */
export function objectAt(environments: EnvironmentListing, { accessPath, envName }: ObjectAddress) {
  const entry = environments.find((candidate) => entryAddress(candidate) === envName)
  return entry?.objects.find(({ name }) => name === accessPath || rName(name) === accessPath)
}

/** A picker's text as R code. What names no object stays as typed. */
export function objectCode(environments: EnvironmentListing, name: string): string {
  const listed = listedObjects(environments).get(name)
  return listed ? qualifiedPath(listed.accessPath, listed.envName) : name
}

export const DATASET_FILTERS = {
  any: () => true,
  sf: (object) => object.class === 'sf',
  geos: (object) => object.class === 'geos_geometry',
  raster: (object) => object.class === 'SpatRaster' || object.tvikProxy?.kind === 'raster',
} satisfies Record<string, (object: EnvironmentObject) => boolean>

export type DatasetFilter = keyof typeof DATASET_FILTERS

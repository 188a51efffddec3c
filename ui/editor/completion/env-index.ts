/*
 * Turns a listing of R's environments into lookups by name: the data objects outside the search
 * path, and the functions of all environments. buildEnvIndex walks the listing in its given order,
 * and where a name occurs twice the earlier one wins. The last index stays at module level and is
 * handed out again while both inputs are the same references, so a listing must be replaced, not
 * changed in place.
 */
import { GLOBAL_ENV } from '@/core/r/code'
import { isDataFrame } from '@/core/r/data-frames'
import { isFunction } from '@/core/r/functions'
import type { ColumnInfo, EnvironmentListing, EnvironmentObject } from '@/core/r/protocol'
import { isServersObject } from '@/core/stores/environment'

export type IndexedObject = {
  name: string
  rClass: string
  envName: string
  columns: ColumnInfo[] | null
  isDataFrame: boolean
}

/** A function of the user's own has no package. */
export type IndexedFunction = { name: string; pkg?: string }

export type EnvIndex = {
  source: EnvironmentListing
  systemNames: readonly string[]
  objects: IndexedObject[]
  /** One per name: the first on the search path hides the others, as in R. */
  functions: IndexedFunction[]
  byName: Map<string, IndexedObject>
}

function indexUserObject(object: EnvironmentObject, envName: string): IndexedObject {
  const { name, class: rClass, columns = null } = object
  const isTable = columns !== null || isDataFrame(object) || rClass === 'sf' || rClass === 'tbl_dbi'
  return { name, rClass, envName, columns, isDataFrame: isTable }
}

let latest: EnvIndex | null = null

/** The names a listing offers, without the server's own functions. Built once per listing. */
export function buildEnvIndex(source: EnvironmentListing, systemNames: readonly string[]): EnvIndex {
  if (latest?.source === source && latest.systemNames === systemNames) return latest
  const serverNames = new Set(systemNames)
  const objects: IndexedObject[] = []
  const functions = new Map<string, IndexedFunction>()
  for (const environment of source) {
    // `package:stats` becomes `stats`; an entry of the search path without that prefix keeps its
    // whole name.
    const pkg = environment.isSearchPath ? environment.name.replace(/^package:/, '') : undefined
    for (const object of environment.objects) {
      const { name } = object
      if (environment.name === GLOBAL_ENV && isServersObject(object, serverNames)) continue
      if (isFunction(object)) {
        if (!functions.has(name)) functions.set(name, { name, pkg })
      } else if (!environment.isSearchPath) objects.push(indexUserObject(object, environment.name))
    }
  }
  // A Map keeps the last value set for a key, so the list is reversed to let the first object of a
  // name win.
  const byName = new Map(objects.toReversed().map((object) => [object.name, object]))
  latest = { source, systemNames, objects, functions: [...functions.values()], byName }
  return latest
}

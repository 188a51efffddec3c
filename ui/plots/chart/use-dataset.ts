import { useEffect } from 'react'
import { lookUpColumns } from '@/core/pickers/columns'
import { listedObjects, type ObjectAddress, objectCode } from '@/core/pickers/listed-objects'
import { useLookUp } from '@/core/pickers/look-up'
import { GLOBAL_ENV, isAccessPath, rName } from '@/core/r/code'
import { fetchEnvironments } from '@/core/r/environments'
import type { EnvironmentListing } from '@/core/r/protocol'
import { useEnvironmentStore } from '@/core/stores/environment'
import type { Columns } from './var-types'

function typedAddress(environments: EnvironmentListing, text: string): ObjectAddress {
  const inPackage = environments.find((entry) => entry.isSearchPath && entry.objects.some(({ name }) => name === text))
  return { accessPath: text, envName: inPackage?.name ?? GLOBAL_ENV }
}

/** ggplot2 would read a database table by itself, with its times in UTC and its durations as numbers. */
function collected(path: string, geometry?: string | null): string {
  // No chart shows them, and a layer's geometries may take many times as long to read as all the rest.
  return `tvik_collect(${geometry ? `dplyr::select(${path}, !${rName(geometry)})` : path})`
}

/** What the picker's text stands for, following the session: its R code, its columns, and whether it names an object. */
export function useDataset(text: string): { datasetCode: string; columns: Columns; isNamed: boolean } {
  const environments = useEnvironmentStore((state) => state.environments)
  useEffect(() => void fetchEnvironments({ inBackground: true }), [])

  const listed = listedObjects(environments).get(text)
  const address = listed ?? typedAddress(environments, text)
  const columnsOf = useLookUp(lookUpColumns, [address])
  const path = objectCode(environments, text)
  const object = listed?.object
  const datasetCode = object?.class === 'tbl_dbi' ? collected(path, object.tvikProxy?.geometryColumn) : path
  return { datasetCode, columns: columnsOf(address) ?? [], isNamed: isAccessPath(path) }
}

import { useEffect } from 'react'
import { lookUpColumns } from '@/core/pickers/columns'
import { listedObjects, type ObjectAddress, objectCode } from '@/core/pickers/listed-objects'
import { useLookUp } from '@/core/pickers/look-up'
import { GLOBAL_ENV } from '@/core/r/code'
import { fetchEnvironments } from '@/core/r/environments'
import type { EnvironmentListing } from '@/core/r/protocol'
import { useEnvironmentStore } from '@/core/stores/environment'
import type { Columns } from './var-types'

function typedAddress(environments: EnvironmentListing, text: string): ObjectAddress {
  const inPackage = environments.find((entry) => entry.isSearchPath && entry.objects.some(({ name }) => name === text))
  return { accessPath: text, envName: inPackage?.name ?? GLOBAL_ENV }
}

/** What the picker's text stands for: its R code and its columns, following the session. */
export function useDataset(text: string): { datasetCode: string; columns: Columns } {
  const environments = useEnvironmentStore((state) => state.environments)
  useEffect(() => void fetchEnvironments({ inBackground: true }), [])

  const address = listedObjects(environments).get(text) ?? typedAddress(environments, text)
  const columnsOf = useLookUp(lookUpColumns, [address])
  return { datasetCode: objectCode(environments, text), columns: columnsOf(address) ?? [] }
}

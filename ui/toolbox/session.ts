/** What the code of a tool depends on besides its form: the objects of the session and what R says about them. */
import { lookUpColumns } from '@/core/pickers/columns'
import { type ObjectAddress, objectAt } from '@/core/pickers/listed-objects'
import { remembered, useLookUp } from '@/core/pickers/look-up'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV } from '@/core/r/code'
import type { EnvironmentListing } from '@/core/r/protocol'
import { useEnvironmentStore } from '@/core/stores/environment'
import { type Selections, useSelectionStore } from '@/layers/selection-store'
import type { DatasetFacts } from './model'

export type Session = {
  environments: EnvironmentListing
  selections: Selections
  /** Nothing until R has answered. */
  factsOf(address: ObjectAddress): DatasetFacts | undefined
}

/** Tells which objects a form is about. */
export type Subjects = (environments: EnvironmentListing) => readonly ObjectAddress[]

const lookUpSpatialObjects = remembered(async () => {
  const reply = await rClient.listSpatialObjects()
  return reply.success ? reply.objects : []
}, [])

async function layerFacts(address: ObjectAddress): Promise<DatasetFacts> {
  const object = objectAt(useEnvironmentStore.getState().environments, address)
  if (object?.class !== 'sf' && object?.class !== 'SpatRaster') return { crs: object?.tvikProxy?.crs }
  const objects = await lookUpSpatialObjects({ accessPath: '', envName: GLOBAL_ENV })
  return objects.find(({ name, envName }) => name === object.name && envName === address.envName) ?? {}
}

async function lookUpFacts(address: ObjectAddress): Promise<DatasetFacts> {
  const [columns, facts] = await Promise.all([lookUpColumns(address), layerFacts(address)])
  return { ...facts, columns }
}

/** For the preview: follows the session. */
export function useSession(subjects: Subjects): Session {
  const environments = useEnvironmentStore((state) => state.environments)
  const selections = useSelectionStore((state) => state.selections)
  return { environments, selections, factsOf: useLookUp(lookUpFacts, subjects(environments)) }
}

/** For Run, which may be pressed before R has answered. */
export async function currentSession(subjects: Subjects): Promise<Session> {
  const { environments } = useEnvironmentStore.getState()
  const addresses = subjects(environments)
  const facts = await Promise.all(addresses.map(lookUpFacts))
  return {
    environments,
    selections: useSelectionStore.getState().selections,
    factsOf: (wanted) =>
      facts[addresses.findIndex((one) => one.accessPath === wanted.accessPath && one.envName === wanted.envName)],
  }
}

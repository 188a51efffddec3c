import { createQueue } from '@/core/queue'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, rComment } from '@/core/r/code'
import type { DatasetRef } from '@/core/r/protocol'
import { consoleError, settled } from '@/core/r/run'
import { useGeometryEditStore } from '@/editing/store'
import { layersOfDataset, useSpatialStore } from '@/layers/spatial-store'
import { runRouted } from '../routed'
import { ensureDatabaseOpen, refreshObjects } from './actions'
import { basenameTvik } from './files'

/** A save that waits because its name is taken. Nothing is stored unless `saveAs` is called. */
export type SaveConflict = {
  source: string
  objectName: string
  databaseName: string
  existingNames: readonly string[]
  saveAs(name: string): Promise<void>
}

export function suggestUniqueName(base: string, existing: readonly string[]): string {
  let number = 2
  while (existing.includes(`${base}_${number}`)) number++
  return `${base}_${number}`
}

type Save = { source: string; filePath: string; onConflict(conflict: SaveConflict): void }

/** Saves take turns: two that wait for a busy R would both find their name free, and one would replace the other. */
const enqueue = createQueue()

function saveInTurn(save: Save, name: string, mayReplace: boolean): Promise<void> {
  return enqueue(() => saveNow(save, name, mayReplace))
}

/**
 * Storing an object numbers its rows anew, by which the map's unsaved edits know theirs. True when one of them would
 * then change another shape.
 */
async function displacesEdits(dataset: DatasetRef, source: string): Promise<boolean> {
  const staged = useSpatialStore.getState().pendingGeometryEdits
  const open = useGeometryEditStore.getState().namedSessions.flatMap(({ session }) => session?.databaseRow ?? [])
  const keys = layersOfDataset(dataset).flatMap(({ id }) => [
    ...(staged[id] ?? []).map(({ rowId }) => rowId),
    ...open.filter(({ layerId }) => layerId === id).map(({ key }) => key),
  ])
  for (const key of keys) {
    const stored = await settled(rClient.datasetRowWkt(dataset, key))
    const next = await settled(rClient.spatialWkt(source, GLOBAL_ENV, key - 1))
    if (!stored.success || !next.success || stored.wkt !== next.wkt) return true
  }
  return false
}

async function saveNow(save: Save, name: string, mayReplace: boolean): Promise<void> {
  const opened = await ensureDatabaseOpen(save.filePath)
  if (!opened.success) return consoleError(opened.error)
  const { database } = opened
  const databaseName = `${basenameTvik(save.filePath)}.Tvik`

  // The catalogue in the store, and the one a question was asked with, may be older than the file.
  const listing = await refreshObjects(database)
  if (!listing.success) return consoleError(`Failed to save to database: ${listing.error}`)
  const existingNames = listing.objects.map((object) => object.name)
  if (existingNames.includes(name) && !mayReplace) {
    const saveAs = (chosen: string) => saveInTurn(save, chosen, chosen === name)
    return save.onConflict({ source: save.source, objectName: name, databaseName, existingNames, saveAs })
  }

  const dataset = { handle: database.handle, name }
  if (await displacesEdits(dataset, save.source)) {
    return consoleError(`Cannot replace '${name}': the map has unsaved edits of its rows. Save or discard them first.`)
  }
  const line = rComment(`Save '${save.source}' to ${databaseName} as '${name}'`)
  const reply = await runRouted(line, () => rClient.dbImportObject(database.handle, save.source, name))
  if (!reply.success) return
  for (const { id } of layersOfDataset(dataset)) useSpatialStore.getState().bumpTileCacheVersion(id)
  await refreshObjects(database)
}

/** Stores what the R expression `source` gives. Never fails: a failure is told in the console. */
export const handleSaveToDb = (save: Save, objectName: string) => saveInTurn(save, objectName, false)

import { createQueue } from '@/core/queue'
import { rClient } from '@/core/r/client'
import { rComment } from '@/core/r/code'
import { consoleError } from '@/core/r/run'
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

  const line = rComment(`Save '${save.source}' to ${databaseName} as '${name}'`)
  const reply = await runRouted(line, () => rClient.dbImportObject(database.handle, save.source, name))
  if (reply.success) await refreshObjects(database)
}

/** Stores what the R expression `source` gives. Never fails: a failure is told in the console. */
export const handleSaveToDb = (save: Save, objectName: string) => saveInTurn(save, objectName, false)

import { selKey } from './object-key'
import { GLOBAL_ENV } from './r/code'

/** One cell change pushed into an open grid; `value` is the text to show. */
export type CellUpdate = { rowIdx: number; columnName: string; value: string }

const callbacks = new Map<string, () => void>()
const cellUpdaters = new Map<string, (updates: readonly CellUpdate[]) => void>()

// Layers of database objects have no environment name; their variable is a global one.
const key = (accessPath: string, envName: string) => selKey(accessPath, envName || GLOBAL_ENV)

export function registerDataViewerRefresh(accessPath: string, envName: string, reload: () => void) {
  callbacks.set(key(accessPath, envName), reload)
}

export function unregisterDataViewerRefresh(accessPath: string, envName: string) {
  callbacks.delete(key(accessPath, envName))
}

/** Reloads the object's grid, if one is open. */
export function triggerDataViewerRefresh(accessPath: string, envName: string) {
  callbacks.get(key(accessPath, envName))?.()
}

export function registerDataViewerCellUpdate(
  accessPath: string,
  envName: string,
  patch: (updates: readonly CellUpdate[]) => void,
) {
  cellUpdaters.set(key(accessPath, envName), patch)
}

export function unregisterDataViewerCellUpdate(accessPath: string, envName: string) {
  cellUpdaters.delete(key(accessPath, envName))
}

/** Shows new texts in the object's grid, if one is open, without asking R. */
export function triggerDataViewerCellUpdate(accessPath: string, envName: string, updates: readonly CellUpdate[]) {
  if (updates.length > 0) cellUpdaters.get(key(accessPath, envName))?.(updates)
}

/** Whether these rows of an object are in R what its grid showed. */
export type RowCheck = (rows: readonly number[]) => Promise<boolean>

const rowChecks = new Map<string, RowCheck>()

/** Null takes the check back. */
export function registerDataViewerRowCheck(accessPath: string, envName: string, check: RowCheck | null) {
  if (check) rowChecks.set(key(accessPath, envName), check)
  else rowChecks.delete(key(accessPath, envName))
}

/** True also where no grid has shown the object. */
export async function dataViewerHoldsRows(accessPath: string, envName: string, rows: readonly number[]) {
  return (await rowChecks.get(key(accessPath, envName))?.(rows)) ?? true
}

/** What the panel does with project databases. None of it fails: a failure goes to the error bar, or to the caller. */

import { basename } from '@/core/paths'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, rComment } from '@/core/r/code'
import { fetchEnvironments } from '@/core/r/environments'
import type { EnvironmentListing, ServerResponse } from '@/core/r/protocol'
import { entriesOfFile, type OpenDatabase, useDatabaseStore } from '@/core/stores/databases'
import { logToConsole } from '../routed'
import { refreshWorkspace } from './workspace'

/** One object of an open file. */
export type StoredObject = { filePath: string; name: string }
export type ConnectMode = 'connect' | 'load'

const PREVIEW_ROWS = 50
const VARIABLE_NAME = /^[A-Za-z._][A-Za-z0-9._]*$/

const store = () => useDatabaseStore.getState()
const handleOf = (filePath: string) => store().openDbs[filePath]?.handle

export async function refreshRecents(): Promise<void> {
  const reply = await rClient.dbRecents()
  if (reply.success) store().setRecents(reply.files)
}

/** Per handle, the catalogue that was asked for last. An earlier one may arrive after it and lack what was saved. */
const newestListing = new Map<string, unknown>()

export async function refreshObjects({ filePath, handle }: Pick<OpenDatabase, 'filePath' | 'handle'>) {
  const request = rClient.dbListObjects(handle)
  newestListing.set(handle, request)
  const reply = await request
  if (reply.success && newestListing.get(handle) === request) store().setObjects(filePath, reply.objects)
  return reply
}

export async function handleRefresh(): Promise<void> {
  store().setLoading(true)
  await refreshRecents()
  await refreshWorkspace()
  for (const database of Object.values(store().openDbs)) await refreshObjects(database)
  store().setLoading(false)
}

type Opened = ServerResponse<{ database: OpenDatabase }>

/** The files whose opening still waits for R: a second wish for one of them joins the first. */
const opening = new Map<string, Promise<Opened>>()

async function open(filePath: string): Promise<Opened> {
  const reply = await rClient.dbOpen(filePath)
  if (!reply.success) return { success: false, error: reply.error || 'Failed to open database' }
  logToConsole(rComment(`Opened .Tvik: ${filePath}`))
  const database = { filePath, handle: reply.handle, objects: reply.objects, expanded: true }
  store().setOpenDb(database)
  await rClient.dbRecentsAdd(filePath)
  await refreshRecents()
  return { success: true, database }
}

/** Opens the file unless it is open, and leaves it to the caller to tell of a failure. */
export async function ensureDatabaseOpen(filePath: string): Promise<Opened> {
  const database = store().openDbs[filePath]
  if (database) return { success: true, database }
  const result = opening.get(filePath) ?? open(filePath).finally(() => opening.delete(filePath))
  opening.set(filePath, result)
  return result
}

export async function openDatabase(filePath: string): Promise<void> {
  if (handleOf(filePath)) return
  useDatabaseStore.setState({ isLoading: true, error: null })
  const result = await ensureDatabaseOpen(filePath)
  if (!result.success) store().setError(result.error)
  store().setLoading(false)
}

export async function closeDatabase(filePath: string): Promise<void> {
  const handle = handleOf(filePath)
  if (!handle) return
  await rClient.dbClose(handle)
  for (const entry of entriesOfFile(filePath)) store().removeOpenDb(entry.filePath)
}

export async function handleOpenFromDialog(): Promise<void> {
  const filePath = await desktopBridge.dialog.openTvik()
  if (filePath) await openDatabase(filePath)
}

export async function handleCreated(filePath: string): Promise<void> {
  await refreshRecents()
  await refreshWorkspace()
  await openDatabase(filePath)
}

/** Whether binding the variable would lose something: anything but a connection to this very object. */
export function wouldReplace(listing: EnvironmentListing, { filePath, name }: StoredObject, varName: string): boolean {
  const taken = listing.find((entry) => entry.name === GLOBAL_ENV)?.objects.find((object) => object.name === varName)
  return taken !== undefined && !(taken.tvikProxy?.name === name && taken.tvikProxy.handle === handleOf(filePath))
}

/** Gives what went wrong, or null. */
export async function handleConnectObject({ filePath, name }: StoredObject, varName: string, mode: ConnectMode) {
  if (!VARIABLE_NAME.test(varName)) return 'Invalid R variable name'
  const handle = handleOf(filePath)
  if (!handle) return `${basename(filePath)} is no longer open`
  const reply = await rClient.dbConnectObject(handle, name, varName, mode)
  if (!reply.success) return reply.error || 'Connect failed'
  logToConsole(rComment(`From ${basename(filePath)}`))
  if (reply.code) logToConsole(reply.code)
  void fetchEnvironments()
  return null
}

export async function previewObject({ filePath, name }: StoredObject): Promise<void> {
  const handle = handleOf(filePath)
  if (!handle) return
  const reply = await rClient.dbPreviewObject(handle, name, PREVIEW_ROWS)
  if (!reply.success) logToConsole(rComment(`Preview failed: ${reply.error}`))
  else if ('message' in reply) logToConsole(rComment(reply.message))
  else logToConsole(rComment(`Preview of ${name}: ${reply.rows.length} rows × ${reply.columns.length} cols`))
}

export async function handleDeleteObject({ filePath, name }: StoredObject): Promise<void> {
  const handle = handleOf(filePath)
  if (!handle) return
  const reply = await rClient.dbDeleteObject(handle, name)
  if (!reply.success) return store().setError(reply.error || 'Delete failed')
  logToConsole(rComment(`Deleted "${name}" from ${basename(filePath)}`))
  await refreshObjects({ filePath, handle })
}

/** What the environment panel does to the session. None of it fails: a failure is told in the console. */

import { rClient } from '@/core/r/client'
import { rComment, rEnvironment, rName, rStr } from '@/core/r/code'
import { fetchEnvironments } from '@/core/r/environments'
import { errorMessage } from '@/core/r/errors'
import type { EnvironmentEntry, FunctionSource, ServerResponse } from '@/core/r/protocol'
import { consoleError, runCode, settled } from '@/core/r/run'
import { findTab, openDataViewer, useEditorStore } from '@/core/stores/editor'
import { entryAddress, useEnvironmentStore } from '@/core/stores/environment'
import { runRouted } from '../routed'
import { buildExportCode, changesInExcel, type ExportFormat, type ExportNeeds, holdsGeometries } from './export-code'
import { fullPath, type PlacedObject } from './model'

/** The server tells nobody of what these routes change, so the listing is asked for again. */
async function change(line: string, request: () => Promise<ServerResponse>): Promise<boolean> {
  const { success } = await runRouted(line, request)
  // Not awaited, so the caller gets its answer before the new listing is in. A request that failed
  // changed nothing to list.
  if (success) void fetchEnvironments()
  return success
}

/**
 * These helpers build the R text of an operation, while the `rClient` request beside it does the
 * work. The two describe the same change, so they have to be edited together.
 */
const getCode = (name: string, envName: string) => `get(${rStr(name)}, envir = ${rEnvironment(envName)})`
const rmCode = (name: string, envName: string) => `rm(${rStr(name)}, envir = ${rEnvironment(envName)})`
/**
 * `name` is quoted here, but `value` goes in as R code, so it must already be an expression such
 * as the result of `getCode`.
 */
const assignCode = (name: string, value: string, envName: string) =>
  `assign(${rStr(name)}, ${value}, envir = ${rEnvironment(envName)})`

export function handleCreateEnv(name: string): Promise<boolean> {
  return change(`${rName(name)} <- new.env(parent = .GlobalEnv)`, () => rClient.envCreate(name))
}

export function handleRemove({ object: { name }, envName }: PlacedObject): Promise<boolean> {
  return change(rmCode(name, envName), () => rClient.envRemove(name, envName))
}

/**
 * An empty or unchanged name counts as done: the answer is true, with no request and no line in
 * the console.
 */
export async function handleRename({ object: { name }, envName }: PlacedObject, newName: string): Promise<boolean> {
  if (newName === '' || newName === name) return true
  // The new binding comes before the removal; the other way round, `get` would find nothing left
  // to assign.
  const line = `${assignCode(newName, getCode(name, envName), envName)}; ${rmCode(name, envName)}`
  return change(line, () => rClient.envRename(name, newName, envName))
}

/**
 * With no name typed, `x` is copied to `x_copy`. `envCopy` gets the same environment as source and
 * target, so a copy stays beside its original.
 */
export function handleCopy({ object, envName }: PlacedObject, typedName: string): Promise<boolean> {
  const newName = typedName || `${object.name}_copy`
  const original = getCode(object.name, envName)
  // data.table changes tables by reference. After a plain assignment both names would hold one
  // table, and `:=` on the copy would change the original too.
  const value = object.class === 'data.table' ? `data.table::copy(${original})` : original
  return change(assignCode(newName, value, envName), () => rClient.envCopy(object.name, envName, envName, newName))
}

/**
 * `target` must differ from `envName`: within one environment, the `rm` would delete what the
 * `assign` had just bound. `collectAllEnvNames` leaves the present environment out of its targets.
 */
export function handleMove({ object: { name }, envName }: PlacedObject, target: string): Promise<boolean> {
  const line = `${assignCode(name, getCode(name, envName), target)}; ${rmCode(name, envName)}`
  return change(line, () => rClient.envMove(name, envName, target))
}

async function exportNeeds(placed: PlacedObject, format: ExportFormat): Promise<ExportNeeds> {
  const { object, envName, accessPath } = placed
  if (format === 'r') {
    const reply = await settled(rClient.getObjectFunction(object.name, envName, accessPath))
    // A successful reply serves as the needs itself, for its `control`. After a failure the export
    // still goes on, with `deparse` at its defaults.
    return reply.success ? reply : {}
  }
  if (format !== 'xlsx') {
    const reply = await settled(rClient.judge(holdsGeometries(fullPath(placed), object)))
    return { holdsGeometries: reply.success && reply.holds }
  }
  const reply = await settled(rClient.judge(changesInExcel(fullPath(placed), object)))
  // A table that can't be made ready is left to our function, which says why.
  return { changesInExcel: !reply.success || reply.holds }
}

export async function handleExport(placed: PlacedObject, format: ExportFormat): Promise<void> {
  const file = await desktopBridge.dialog.saveExportFile(format)
  if (!file) return
  // Taken before R is asked anything, so that an interrupt during the questions is still seen in
  // this signal afterwards.
  const { interrupted } = rClient
  const needs = await exportNeeds(placed, format)
  // `exportNeeds` turns failed replies into defaults, so without this check an interrupted export
  // could go on to write the file.
  if (interrupted.aborted) return consoleError(errorMessage(interrupted.reason))
  const { shown, run } = buildExportCode(fullPath(placed), placed.object, format, file, needs)
  await runCode(run, { echo: shown, namesCall: false })
}

/** The code that puts the function where it lives. */
function functionText(placed: PlacedObject, { source, hasOwnScope }: FunctionSource): string {
  const { object, envName, accessPath, isElement } = placed
  // A package is locked: the changed function becomes a global one that masks it.
  const path = envName.startsWith('package:') ? accessPath : fullPath(placed)
  // Made anew from its source alone, it would lose the values that it was made with.
  const value = hasOwnScope ? `with(environment(${path}), ${source})` : source
  // R can't assign to a path that begins with a call.
  const needsAssign = envName.startsWith('as.environment(') && !isElement
  // A function `f` of the global environment gives `f <- …`, and one inside `e` gives `e$f <- …`.
  return needsAssign ? assignCode(object.name, value, envName) : `${path} <- ${value}`
}

async function openFunction(placed: PlacedObject): Promise<void> {
  const { object, envName, accessPath } = placed
  // The source is fetched before a tab is added, so a failure leaves no empty tab behind.
  const reply = await settled(rClient.getObjectFunction(object.name, envName, accessPath))
  if (!reply.success) return consoleError(`Failed to fetch function: ${reply.error}`)
  const { addObjectTab, resetTabContent } = useEditorStore.getState()
  const id = addObjectTab(object.name, envName, object.class, accessPath, 'function-editor')
  // A tab with unsaved edits keeps its text; any other is filled with the function as R has it
  // now.
  if (!findTab(id)?.isDirty) resetTabContent(id, functionText(placed, reply))
}

export async function handleViewEdit(placed: PlacedObject): Promise<void> {
  const { object, envName, accessPath } = placed
  if (object.class === 'function') return openFunction(placed)
  openDataViewer(object.name, envName, object.class, accessPath)
}

export async function handleSave(entries: readonly EnvironmentEntry[]): Promise<void> {
  const path = await desktopBridge.dialog.saveRData()
  if (!path) return
  const { rdataLoadedNames } = useEnvironmentStore.getState()
  const names = entries.map(({ name }) => name)
  // One flat list for all entries: `x, y` from one environment and `y` from another give `x, y`.
  // An entry without loaded names adds nothing.
  const marked = [...new Set(names.flatMap((name) => rdataLoadedNames[name] ?? []))]
  const line = rComment(`Save environments: ${names.join(', ')} → "${path}"`)
  await runRouted(line, () => rClient.envSave(entries.map(entryAddress), path, marked))
}

export async function handleLoad(entry: EnvironmentEntry): Promise<void> {
  const path = await desktopBridge.dialog.openRData()
  if (!path) return
  const envName = entryAddress(entry)
  const line = `load(${rStr(path)}, envir = ${rEnvironment(envName)})`
  const reply = await runRouted(line, () => rClient.envLoad(path, envName))
  if (!reply.success) return
  // Recorded before the listing is fetched, because `environmentRows` hides loaded objects by this
  // record. In the other order they could show for a moment as the user's own.
  useEnvironmentStore.getState().addRdataLoadedNames(entry.name, reply.rdataLoadedNames)
  await fetchEnvironments()
}

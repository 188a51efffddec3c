/** Changing the project. The code tabs change first: R may keep us waiting, and the user may type meanwhile. */

import { stopSend } from '@/ai/send'
import { withDirtySuppressed } from '@/core/dirty-suppression'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV } from '@/core/r/code'
import { retryOnNetworkError } from '@/core/r/environments'
import { errorText } from '@/core/r/errors'
import { consoleError, settled } from '@/core/r/run'
import { member } from '@/core/records'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { useSessionStore } from '@/core/stores/session'
import { resetEditing } from '@/editing/leave-guard'
import { useIdentifyStore } from '@/layers/identify-store'
import { useSelectionStore } from '@/layers/selection-store'
import { useSpatialStore } from '@/layers/spatial-store'
import { applyPlotHistory } from '@/plots/history'
import { usePlottingStore } from '@/plots/store'
import { rehydrateRasterLayers } from '@/styling/raster-layers'
import { pruneStaleObjectTabs, refreshRPanels } from '../lifecycle/r-panels'
import { loadSession, saveSessionImmediate } from '../persistence/session-file'
import { applySessionData, buildSessionData, resetToBlankScratch, storedTabs } from '../persistence/stored-tabs'
import { applyWorkspaceData } from '../persistence/workspace'
import { type Bundle, databasesOf, readBundle } from './bundle'
import { keepCodeTabs, noteStoredTabs } from './code-tabs'
import { locateDatabases, reconnectDatabases } from './databases'
import { rememberProject } from './recents'
import { saveOpenProject } from './resume'
import { protectBundle } from './save'
import { baseName, SCRATCH_PROJECT_NAME, useProjectStore } from './store'
import { inProjectTurn } from './turns'

export async function loadProject(): Promise<boolean> {
  const path = await desktopBridge.dialog.openProject()
  return path !== null && loadProjectFromPath(path)
}

export function loadProjectFromPath(path: string): Promise<boolean> {
  return inProjectTurn(async () => {
    const bundle = await readBundle(path).catch((failure) =>
      consoleError(`Failed to open project: ${errorText(failure)}`),
    )
    if (!bundle || !(await keepCodeTabs())) return false
    // Autopilot would go on with the next project's objects of the same names.
    stopSend()

    // Opened again, a bundle has just been given the open tabs, after it was read.
    const isReopened = path === useProjectStore.getState().path
    const session = isReopened ? buildSessionData() : member(bundle.manifest, 'ui', 'session')
    // Incomplete until the end, in case the page doesn't live to see it.
    useProjectStore.setState({ name: baseName(path), path, isIncomplete: true })
    const { sessionToken } = rClient
    const isComplete = await withDirtySuppressed(async () => {
      if (!(await applySessionData(session))) resetToBlankScratch()
      const objectTabs = storedTabs(member(bundle.manifest, 'ui', 'workspace', 'objectTabs'))
      noteStoredTabs([...buildSessionData().tabs, ...objectTabs])
      await saveOpenProject()
      return restoreWork(bundle, path)
    })

    useProjectStore.setState({ isDirty: false, isIncomplete: false })
    rememberProject(path)
    if (!isComplete || rClient.sessionToken !== sessionToken) protectBundle()
    useSessionStore.getState().addConsoleEntry('info', `Project loaded: ${baseName(path)}`)
    return true
  })
}

/** Goes on after any failure, and tells whether R now holds what the bundle holds. */
async function restoreWork({ manifest, environmentFile }: Bundle, path: string): Promise<boolean> {
  const reset = await settled(retryOnNetworkError(() => rClient.sessionReset()))
  clearWorkspaceStores()
  const loaded = environmentFile === null || (await loadEnvironment(environmentFile, path))
  const reconnected = await reconnectDatabases(await locateDatabases(databasesOf(manifest), path))

  applyWorkspaceData(member(manifest, 'ui', 'workspace'))
  const plots = member(manifest, 'ui', 'plots')
  if (plots) applyPlotHistory(plots)

  await pruneStaleObjectTabs()
  await usePackagesStore.getState().refreshPackages()
  await rehydrateRasterLayers()
  return reset.success && loaded && reconnected
}

async function loadEnvironment(file: string, path: string): Promise<boolean> {
  let unpacked: string | null = file
  const load = async () => {
    // R deletes the file with the first try, also when its answer is lost.
    const current = unpacked ?? (await readBundle(path)).environmentFile ?? ''
    unpacked = null
    return rClient.envLoad(current, GLOBAL_ENV, true)
  }
  const reply = await settled(retryOnNetworkError(load))
  if (!reply.success) consoleError(`Failed to load environment: ${reply.error}`)
  return reply.success
}

export function newProject(): Promise<boolean> {
  return inProjectTurn(async () => {
    if (!(await keepCodeTabs())) return false
    stopSend()
    useProjectStore.getState().setCurrent(SCRATCH_PROJECT_NAME, null)
    await withDirtySuppressed(async () => {
      if (!(await loadSession())) resetToBlankScratch()
      noteStoredTabs([])
      await saveOpenProject()
      await settled(rClient.sessionReset())
      clearWorkspaceStores()
      await refreshRPanels()
    })
    useProjectStore.getState().clearDirty()
    await saveSessionImmediate()
    return true
  })
}

function clearWorkspaceStores(): void {
  resetEditing()
  // Both name rows, which would pass for those of the next project's objects of the same names.
  useSelectionStore.setState({ selections: {}, pending: null })
  useIdentifyStore.getState().closeIdentify()
  useSpatialStore.setState({ layers: [], selectedLayerId: null, viewBbox: null })
  usePlottingStore.setState({ plots: [], currentIndex: -1 })
  useSessionStore.getState().clearConsole()
  useSessionStore.setState({ consoleInputHistory: [] })
  // The panel's filter hides what a data file brought, and would hide the project's objects of the same names.
  useEnvironmentStore.setState(({ systemNames }) => ({
    environments: [],
    rdataLoadedNames: { [GLOBAL_ENV]: systemNames },
  }))
  useDatabaseStore.setState({ openDbs: {} })
}

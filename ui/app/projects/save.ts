import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, rStr } from '@/core/r/code'
import { errorMessage } from '@/core/r/errors'
import { consoleError, settled } from '@/core/r/run'
import { useSessionStore } from '@/core/stores/session'
import { confirmStagedEdits, hasStagedEdits } from '@/editing/leave-guard'
import { saveSessionImmediate } from '../persistence/session-file'
import { buildManifest, writeBundle } from './bundle'
import { noteStoredTabs } from './code-tabs'
import { collectDatabases } from './databases'
import { rememberProject } from './recents'
import { baseName, useProjectStore } from './store'
import { inProjectTurn } from './turns'

/** R no longer holds all that the open project's bundle holds, so no plain Save may replace it. */
export function protectBundle(): void {
  const { name, path, isIncomplete } = useProjectStore.getState()
  const hasEdits = hasStagedEdits()
  if (path === null || (isIncomplete && !hasEdits)) return
  useProjectStore.setState({ isIncomplete: true })
  const advice = 'Until it is loaded again, Save asks for a file instead of replacing it.'
  // Loading the project would discard the edits.
  const objectsOnly = `load(unzip(${rStr(path)}, "environment.RData", exdir = tempdir()))`
  const forEdits = hasEdits ? ` To save your edits on the map first, bring only the objects back:\n${objectsOnly}` : ''
  useSessionStore
    .getState()
    .addConsoleEntry('info', `R does not hold the saved state of the project ${name}. ${advice}${forEdits}`)
}

// These three never fail. They give true only when all was saved that a project can hold, and say in the console what
// was not.

export async function saveCurrentProject(): Promise<boolean> {
  // Asked first: R may crash while the question is open.
  if (!(await confirmStagedEdits())) return false
  const { path, isIncomplete } = useProjectStore.getState()
  return path === null || isIncomplete ? saveProjectAs() : saveProjectToPath(path)
}

export async function saveProjectAs(): Promise<boolean> {
  if (!(await confirmStagedEdits())) return false
  const { name, path } = useProjectStore.getState()
  const chosen = await desktopBridge.dialog.saveProject(path === null ? undefined : name)
  return chosen !== null && saveProjectToPath(chosen)
}

function saveProjectToPath(path: string): Promise<boolean> {
  return inProjectTurn(() =>
    save(path).catch((failure) => {
      consoleError(`Failed to save project: ${errorMessage(failure)}`)
      return false
    }),
  )
}

async function save(path: string): Promise<boolean> {
  const environmentFile = await desktopBridge.project.tempEnvPath()
  const environment = await settled(rClient.envSave([GLOBAL_ENV], environmentFile, [], true))
  if (environment.success) {
    await pack(path, environmentFile)
    useSessionStore.getState().addConsoleEntry('info', `Project saved: ${path}`)
    return true
  }
  if (await holdsEnvironment(path)) {
    consoleError(
      `The project was not saved, because its R objects could not be written: ${environment.error}\n${path} is unchanged.`,
    )
    return false
  }
  await pack(path, null)
  useProjectStore.getState().markDirty()
  consoleError(`The R objects were not saved: ${environment.error}\n${path} holds only the scripts and the workspace.`)
  return false
}

async function holdsEnvironment(path: string): Promise<boolean> {
  if (!(await desktopBridge.fs.fileStat(path)).exists) return false
  // What can't be looked into may hold one.
  return desktopBridge.project.unpack(path).then(
    ({ envRDataPath }) => envRDataPath !== null,
    () => true,
  )
}

/** Writes the bundle and makes it the current project. */
async function pack(path: string, environmentFile: string | null): Promise<void> {
  const { isDirty, markDirty, clearDirty, setCurrent } = useProjectStore.getState()
  const { sessionToken } = rClient
  // Cleared first, so that what happens while the bundle is being written sets it again.
  clearDirty()
  const manifest = buildManifest(baseName(path), await collectDatabases(path))
  try {
    await writeBundle(path, { manifest, environmentFile })
  } catch (failure) {
    if (isDirty) markDirty()
    throw failure
  }
  // The last moment at which the scratch project's file can still be written.
  await saveSessionImmediate()
  noteStoredTabs([...manifest.ui.session.tabs, ...manifest.ui.workspace.objectTabs])
  setCurrent(manifest.name, path)
  rememberProject(path)
  if (rClient.sessionToken !== sessionToken) protectBundle()
}

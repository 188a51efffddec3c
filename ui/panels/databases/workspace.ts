/** The workspace folder: its setting, and the listings of its tree. */
import { createJsonFileStore } from '@/core/json-file'
import { errorMessage } from '@/core/r/errors'
import { isText } from '@/core/records'
import { useDatabaseStore } from '@/core/stores/databases'

const store = () => useDatabaseStore.getState()
const prefs = createJsonFileStore('database-prefs.json', 'DatabasePrefs')

/**
 * Reads the folder from the store at the time of the call, so the setter has to run first.
 */
const saveDatabasePrefs = () => prefs.write({ workspaceFolder: store().workspaceFolder })

export async function loadDatabasePrefs(): Promise<void> {
  const { workspaceFolder } = await prefs.read()
  if (isText(workspaceFolder) && workspaceFolder !== '') store().setWorkspaceFolder(workspaceFolder)
}

/**
 * isWanted is asked only once the listing has arrived, so a result that has lost its use by then
 * is dropped. A failure goes to the store's error instead of rejecting, and callers need no catch.
 */
async function listFolder(folder: string, isWanted = () => true): Promise<void> {
  try {
    const entries = await desktopBridge.fs.listDirectory(folder)
    if (isWanted()) store().setFolderEntries(folder, entries)
  } catch (failure) {
    store().setError(errorMessage(failure) || 'Failed to scan workspace')
  }
}

/** Lists the workspace folder itself; its subfolders keep their listings. */
export async function refreshWorkspace(): Promise<void> {
  const { workspaceFolder } = store()
  if (workspaceFolder) await listFolder(workspaceFolder)
}

/**
 * A cancelled dialog leaves everything as it was. Otherwise the old tree is cleared before the new
 * folder is set, and the preferences are written after that because they are taken from the store.
 * The listing does not wait for that write.
 */
export async function handlePickWorkspace(): Promise<void> {
  const folder = await desktopBridge.dialog.openWorkspaceFolder()
  if (!folder) return
  store().clearFolderTree()
  store().setWorkspaceFolder(folder)
  void saveDatabasePrefs()
  await refreshWorkspace()
}

/** A folder is listed when it is first unfolded. */
export async function toggleFolder(folder: string): Promise<void> {
  store().toggleFolderExpanded(folder)
  // Evaluated anew at each call: first right after the toggle, then when the listing arrives. A
  // folder closed in the meantime stores nothing, so its next unfolding lists it again.
  const isUnfolded = () => store().expandedFolders[folder] === true
  if (isUnfolded() && !store().folderEntries[folder]) await listFolder(folder, isUnfolded)
}

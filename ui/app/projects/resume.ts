/**
 * "open-project.json": which bundle is open and what was typed in it, for a page that ends without leaving it.
 * After a reload the project goes on. After a killed application its unsaved texts come back as scratch tabs.
 */

import { debouncer } from '@/core/debouncer'
import { endAll } from '@/core/end-all'
import { createJsonFileStore } from '@/core/json-file'
import { processOf } from '@/core/r/transport'
import { elements, isText, member } from '@/core/records'
import { type OpenDatabase, useDatabaseStore } from '@/core/stores/databases'
import { useEditorStore } from '@/core/stores/editor'
import { useSessionStore } from '@/core/stores/session'
import { applySessionData, buildSessionData, LONGEST_UNSAVED_MS, storedTabs } from '../persistence/stored-tabs'
import { unkeptTabs } from './code-tabs'
import { baseName, useProjectStore } from './store'

const file = createJsonFileStore('open-project.json', 'Project')

/** Until the file was read, it is the only copy of what it holds. */
let wasRead = false

/** Of the R that holds the project's objects. Known in advance: a page that unloads gets no more answers. */
let identity: string | null = null

export async function noteRProcess(): Promise<void> {
  identity = await processOf(await desktopBridge.r.getToken())
  pendingSave.trigger()
}

export async function saveOpenProject(): Promise<void> {
  pendingSave.cancel()
  if (!wasRead) return
  const { path, isIncomplete } = useProjectStore.getState()
  if (path === null) return file.write({})
  const databases = Object.values(useDatabaseStore.getState().openDbs)
  await file.write({ path, identity, isIncomplete, databases, session: buildSessionData(), unkept: unkeptTabs() })
}

const pendingSave = debouncer(saveOpenProject, 500, LONGEST_UNSAVED_MS)

const isOpenDatabase = (value: unknown): value is OpenDatabase => isText(member(value, 'handle'))

function recoverTexts(path: string, unkept: unknown): void {
  const tabs = storedTabs(unkept)
  if (tabs.length === 0) return
  for (const { content } of tabs) useEditorStore.getState().addTab(null, content)
  const names = tabs.map(({ fileName }) => fileName).join(', ')
  const notice = `The project ${baseName(path)} was not closed. Its unsaved text (${names}) is back in new tabs.`
  useSessionStore.getState().addConsoleEntry('info', notice)
}

/** At start-up, once the scratch tabs are in the editor. No bundle is opened: R has the objects still, or not at all. */
export async function resumeProject(): Promise<void> {
  const [{ path, ...stored }] = await Promise.all([file.read(), noteRProcess()])
  if (isText(path) && identity !== null && stored.identity === identity) {
    await applySessionData(stored.session)
    for (const database of elements(stored.databases).filter(isOpenDatabase))
      useDatabaseStore.getState().setOpenDb(database)
    // What R did while there was no page is unknown, so there is something to save.
    useProjectStore.setState({ name: baseName(path), path, isDirty: true, isIncomplete: stored.isIncomplete === true })
  } else if (isText(path)) {
    recoverTexts(path, stored.unkept)
  }
  wasRead = true
  pendingSave.trigger()
}

export function setupOpenProjectAutosave(): () => void {
  const saveIfInProject = () => useProjectStore.getState().path !== null && pendingSave.trigger()
  window.addEventListener('beforeunload', saveOpenProject)
  return endAll(
    useProjectStore.subscribe(pendingSave.trigger),
    useEditorStore.subscribe(saveIfInProject),
    useDatabaseStore.subscribe(saveIfInProject),
    () => window.removeEventListener('beforeunload', saveOpenProject),
    pendingSave.cancel,
  )
}

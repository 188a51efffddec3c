/** "session.json": the code tabs of the scratch project. Those of any other project travel in its bundle. */

import { debouncer } from '@/core/debouncer'
import { endAll } from '@/core/end-all'
import { createJsonFileStore } from '@/core/json-file'
import { useEditorStore } from '@/core/stores/editor'
import { useProjectStore } from '../projects/store'
import { applySessionData, buildSessionData, LONGEST_UNSAVED_MS } from './stored-tabs'

const file = createJsonFileStore('session.json', 'Session')

/** Until the file's tabs are in the editor, the editor holds others, which must not replace them. */
let isLoaded = false

async function saveSession(write = file.write): Promise<void> {
  if (isLoaded && useProjectStore.getState().path === null) await write(buildSessionData())
}

const pendingSave = debouncer(saveSession, 2000, LONGEST_UNSAVED_MS)
// A moment later: showing a long script and writing it out would add up to one long stall.
const promptSave = debouncer(saveSessionImmediate, 200)

const saveSessionDebounced = pendingSave.trigger

function saveNow(write: typeof file.write): Promise<void> {
  pendingSave.cancel()
  promptSave.cancel()
  return saveSession(write)
}

export function saveSessionImmediate(): Promise<void> {
  return saveNow(file.write)
}

/** The last write before the tabs leave the editor: its failure is the caller's to tell. */
export const saveSessionOrThrow = () => saveNow(file.writeOrThrow)

/** Tells whether any tab was restored. Never fails. */
export async function loadSession(): Promise<boolean> {
  isLoaded = false
  const restored = await applySessionData(await file.read())
  isLoaded = true
  return restored
}

export function setupSessionAutosave(): () => void {
  window.addEventListener('beforeunload', saveSessionImmediate)
  return endAll(
    useEditorStore.subscribe((now, before) => {
      if (now.tabs.length !== before.tabs.length || now.activeTabId !== before.activeTabId) promptSave.trigger()
      else if (now.tabs !== before.tabs) saveSessionDebounced()
    }),
    () => window.removeEventListener('beforeunload', saveSessionImmediate),
    pendingSave.cancel,
    promptSave.cancel,
  )
}

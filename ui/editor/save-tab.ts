import { errorMessage } from '@/core/r/errors'
import { consoleError, runCode } from '@/core/r/run'
import { findTab, useEditorStore } from '@/core/stores/editor'
import { isConfirmed } from '@/core/stores/question'
import { askAboutUnsaved } from '@/core/stores/unsaved-dialog'

/** Asks for a script file and opens it. Gives its tab's id, or null when the user cancels or the file can't be read. */
export async function openScriptFile(): Promise<string | null> {
  try {
    const path = await desktopBridge.dialog.openFile()
    if (!path) return null
    const content = await desktopBridge.file.read(path)
    // Receiving a long script and showing it would add up to one long stall.
    await new Promise((resolve) => setTimeout(resolve))
    const { addTab, resetTabContent } = useEditorStore.getState()
    const id = addTab(path, content)
    // A tab that was open already may hold an older text.
    if (!findTab(id)?.isDirty) resetTabContent(id, content)
    return id
  } catch (error) {
    consoleError(`Could not open the file: ${errorMessage(error)}`)
    return null
  }
}

/** Writes a tab (by default the active one) to its file, asking for one if it has none. Failures go to the console. */
export async function saveTab(id = useEditorStore.getState().activeTabId): Promise<void> {
  await save(id, findTab(id)?.filePath ?? null)
}

/** Asks for a file and writes a tab (by default the active one) to it. Failures go to the console. */
export async function saveTabAs(id = useEditorStore.getState().activeTabId): Promise<void> {
  await save(id, null)
}

/** A script is saved to its file, a function to the R session. */
export async function handleSave(id = useEditorStore.getState().activeTabId): Promise<void> {
  const tab = findTab(id)
  if (tab?.type !== 'function-editor') return saveTab(id)
  const { success } = await runCode(tab.content.replaceAll('\r\n', '\n'))
  if (success) useEditorStore.getState().markTabRun(id, tab.content)
}

/** Closes a tab (by default the active one), asking first about unsaved text. A cancelled or failed save keeps it. */
export async function requestCloseTab(id = useEditorStore.getState().activeTabId): Promise<void> {
  const tab = findTab(id)
  const choice = tab?.isDirty ? await askAboutUnsaved('tab', tab.fileName) : 'discard'
  if (choice === 'cancel') return
  if (choice === 'save') await handleSave(id)
  if (choice === 'discard' || !findTab(id)?.isDirty) useEditorStore.getState().closeTab(id)
}

/** Whether the file holds text that the tab has never seen. One that is gone or unreadable has none to lose. */
async function wasChangedElsewhere(id: string, path: string): Promise<boolean> {
  const onDisk = await desktopBridge.file.read(path).catch(() => null)
  const tab = findTab(id)
  return onDisk !== null && onDisk !== tab?.savedContent && onDisk !== tab?.content
}

const confirmOverwrite = (path: string) =>
  isConfirmed({
    title: 'File changed on disk',
    text: `${path} was changed outside this tab. Overwrite those changes with the tab's text?`,
    confirmLabel: 'Overwrite',
  })

async function save(id: string, knownPath: string | null) {
  const asked = findTab(id)
  if (!asked || asked.type === 'data-viewer') return
  try {
    const path = knownPath ?? (await desktopBridge.dialog.saveFile())
    if (!path) return
    // The file dialog asks by itself.
    if (knownPath && (await wasChangedElsewhere(id, path)) && !(await confirmOverwrite(path))) return
    // Read only now: the user may have typed on while the dialog was open.
    const { content } = findTab(id) ?? asked
    await desktopBridge.file.write(path, content)
    useEditorStore.getState().markTabSaved(id, path, content)
  } catch (error) {
    consoleError(`Could not save ${asked.fileName}: ${errorMessage(error)}`)
  }
}

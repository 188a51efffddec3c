import { isJsonObject } from '@/core/json-file'
import { elements, isText, member } from '@/core/records'
import { type EditorTab, fileTitle, isCodeTab, makeUntitledTab, useEditorStore } from '@/core/stores/editor'

/** Whoever types without a pause loses no more than this to a power cut. */
export const LONGEST_UNSAVED_MS = 5000

/** The code tabs as "session.json" and a project's manifest hold them. */
export type SessionData = { tabs: EditorTab[]; activeTabId: string | null; untitledCounter: number }

const isTab = (value: unknown): value is EditorTab =>
  isJsonObject(value) && [value.id, value.fileName, value.content].every(isText)

export const storedTabs = (list: unknown) => elements(list).filter(isTab)

export function buildSessionData(): SessionData {
  const { tabs: all, activeTabId, untitledCounter } = useEditorStore.getState()
  const tabs = all.filter(isCodeTab)
  const active = tabs.find((tab) => tab.id === activeTabId) ?? tabs[0]
  return { tabs, activeTabId: active?.id ?? null, untitledCounter }
}

/** A stored tab brought up to date with its file. Unsaved text always outlives what the file says. */
async function withFileText(tab: EditorTab): Promise<EditorTab> {
  if (!tab.filePath) return tab
  try {
    const onDisk = await desktopBridge.file.read(tab.filePath)
    // A stored title could pass one file off as another.
    const titled = { ...tab, fileName: fileTitle(tab.filePath) }
    // The stored `savedContent` stays, so that a save notices a file that has changed since.
    if (tab.isDirty && tab.content !== onDisk) return titled
    return { ...titled, content: onDisk, savedContent: onDisk, isDirty: false }
  } catch {
    return { ...tab, filePath: null, savedContent: '', isDirty: true }
  }
}

/** Replaces every open tab by the code tabs of a stored `SessionData`. False, and no change, when it has none. */
export async function applySessionData(stored: unknown): Promise<boolean> {
  const tabs = await Promise.all(storedTabs(member(stored, 'tabs')).filter(isCodeTab).map(withFileText))
  const active = tabs.find((tab) => tab.id === member(stored, 'activeTabId')) ?? tabs[0]
  if (!active) return false
  const untitledCounter = Number(member(stored, 'untitledCounter')) || 1
  useEditorStore.getState().loadFromSession({ tabs, activeTabId: active.id, untitledCounter })
  return true
}

export function resetToBlankScratch(): void {
  const tab = makeUntitledTab(1)
  useEditorStore.getState().loadFromSession({ tabs: [tab], activeTabId: tab.id, untitledCounter: 1 })
}

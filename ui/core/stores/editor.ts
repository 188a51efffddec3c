import { create } from 'zustand'
import { basename } from '../paths'

export type ObjectTabType = 'data-viewer' | 'function-editor'

export type EditorTab = {
  id: string
  /** Absent in old stored files, where it means "code". */
  type?: 'code' | ObjectTabType
  /** The title shown on the tab. */
  fileName: string
  filePath: string | null
  content: string
  savedContent: string
  isDirty: boolean
  objectName?: string
  envName?: string
  objectClass?: string
  /** The R expression that reaches the object inside its environment. */
  accessPath?: string
}

export type TabSet = { tabs: EditorTab[]; activeTabId: string; untitledCounter: number }

type EditorStore = TabSet & {
  /** The last text written into a tab from outside the editor, until the editor has taken it over. */
  externalContentUpdate: { tabId: string; content: string; version: number } | null
  addTab(filePath?: string | null, content?: string, fileName?: string): string
  addObjectTab(
    objectName: string,
    envName: string,
    objectClass: string,
    accessPath: string,
    type: ObjectTabType,
  ): string
  closeTab(id: string): void
  setActiveTab(id: string): void
  updateTabContent(id: string, content: string): void
  /** Binds the tab to the file that now holds `written`. A tab that was edited meanwhile keeps its text and stays dirty. */
  markTabSaved(id: string, filePath: string, written: string): void
  /** Like `markTabSaved`, for a function tab whose text was run instead of written. */
  markTabRun(id: string, ran: string): void
  /** Replaces the tab's text and leaves it clean, as when a function's source is loaded into it. */
  resetTabContent(id: string, content: string): void
  updateTabObjectClass(id: string, objectClass: string): void
  applyExternalContent(tabId: string, content: string): void
  getActiveTab(): EditorTab | undefined
  loadFromSession(session: TabSet): void
  pruneObjectTabs(existing: ReadonlySet<string>): void
  appendRestoredObjectTabs(tabs: readonly EditorTab[]): void
}

export const isCodeTab = (tab: EditorTab) => (tab.type ?? 'code') === 'code'

export function makeUntitledTab(counter: number, content = ''): EditorTab {
  return {
    id: crypto.randomUUID(),
    type: 'code',
    fileName: `Untitled-${counter}`,
    filePath: null,
    content,
    savedContent: '',
    isDirty: content !== '',
  }
}

export const fileTitle = (path: string) => basename(path) || 'Unknown'
const viewerTitle = (objectName: string, objectClass: string) => `${objectName} [${objectClass}]`

function onlyUntitledTab(untitledCounter: number): TabSet {
  const tab = makeUntitledTab(untitledCounter)
  return { tabs: [tab], activeTabId: tab.id, untitledCounter }
}

/** Gives the very same list when nothing changes: the autosaves compare it by identity. */
function patchTab(tabs: EditorTab[], id: string, patch: (tab: EditorTab) => Partial<EditorTab>): EditorTab[] {
  const index = tabs.findIndex((tab) => tab.id === id)
  const tab = tabs[index]
  if (!tab) return tabs
  const next = { ...tab, ...patch(tab) }
  next.isDirty = next.content !== next.savedContent
  const before = new Map(Object.entries(tab))
  return Object.entries(next).every(([field, value]) => before.get(field) === value) ? tabs : tabs.with(index, next)
}

// Unsaved edits of a function exist nowhere else, so its tab outlives the function.
const survives = (tab: EditorTab, existing: ReadonlySet<string>) =>
  isCodeTab(tab) || (tab.type === 'function-editor' && tab.isDirty) || existing.has(tab.objectName ?? '')

let externalUpdateVersion = 0

export const useEditorStore = create<EditorStore>((set, get) => {
  function changeTab(id: string, patch: (tab: EditorTab) => Partial<EditorTab>) {
    const tabs = patchTab(get().tabs, id, patch)
    if (tabs !== get().tabs) set({ tabs })
  }

  function append(tab: EditorTab, untitledCounter = get().untitledCounter) {
    set({ tabs: [...get().tabs, tab], activeTabId: tab.id, untitledCounter })
    return tab.id
  }

  function activate(id: string) {
    if (id !== get().activeTabId) set({ activeTabId: id })
    return id
  }

  return {
    ...onlyUntitledTab(1),
    externalContentUpdate: null,

    addTab(filePath = null, content = '', fileName) {
      if (filePath === null) {
        const counter = get().untitledCounter + 1
        return append(makeUntitledTab(counter, content), counter)
      }
      const open = get().tabs.find((tab) => tab.filePath === filePath)
      if (open) return activate(open.id)
      return append({
        id: crypto.randomUUID(),
        type: 'code',
        fileName: fileName ?? fileTitle(filePath),
        filePath,
        content,
        savedContent: content,
        isDirty: false,
      })
    },

    addObjectTab(objectName, envName, objectClass, accessPath, type) {
      const open = get().tabs.find(
        (tab) => tab.accessPath === accessPath && tab.envName === envName && tab.type === type,
      )
      if (open) return activate(open.id)
      return append({
        id: crypto.randomUUID(),
        type,
        fileName: type === 'function-editor' ? `${objectName}()` : viewerTitle(objectName, objectClass),
        filePath: null,
        content: '',
        savedContent: '',
        isDirty: false,
        objectName,
        envName,
        objectClass,
        accessPath,
      })
    },

    closeTab(id) {
      const { tabs, activeTabId, untitledCounter } = get()
      const index = tabs.findIndex((tab) => tab.id === id)
      if (index < 0) return
      const rest = tabs.toSpliced(index, 1)
      const neighbour = rest[index] ?? rest.at(-1)
      if (neighbour) set({ tabs: rest, activeTabId: id === activeTabId ? neighbour.id : activeTabId })
      else set(onlyUntitledTab(untitledCounter + 1))
    },

    setActiveTab: activate,

    updateTabContent: (id, content) => changeTab(id, () => ({ content })),

    markTabSaved: (id, filePath, written) =>
      changeTab(id, () => ({ filePath, fileName: fileTitle(filePath), savedContent: written })),

    markTabRun: (id, ran) => changeTab(id, () => ({ savedContent: ran })),

    resetTabContent: (id, content) => changeTab(id, () => ({ content, savedContent: content })),

    updateTabObjectClass: (id, objectClass) =>
      changeTab(id, (tab) => ({ objectClass, fileName: viewerTitle(tab.objectName ?? '', objectClass) })),

    applyExternalContent(tabId, content) {
      externalUpdateVersion += 1
      set({
        tabs: patchTab(get().tabs, tabId, () => ({ content })),
        externalContentUpdate: { tabId, content, version: externalUpdateVersion },
      })
    },

    getActiveTab: () => get().tabs.find((tab) => tab.id === get().activeTabId),

    loadFromSession: ({ tabs, activeTabId, untitledCounter }) => set({ tabs, activeTabId, untitledCounter }),

    pruneObjectTabs(existing) {
      const { tabs, activeTabId, untitledCounter } = get()
      const survivors = tabs.filter((tab) => survives(tab, existing))
      if (survivors.length === tabs.length) return
      const active = survivors.find((tab) => tab.id === activeTabId) ?? survivors[0]
      set(active ? { tabs: survivors, activeTabId: active.id } : onlyUntitledTab(untitledCounter + 1))
    },

    appendRestoredObjectTabs(restored) {
      const { tabs } = get()
      const fresh = restored.filter((tab) => !isCodeTab(tab) && !tabs.some((open) => open.id === tab.id))
      if (fresh.length > 0) set({ tabs: [...tabs, ...fresh] })
    },
  }
})

export const findTab = (id: string) => useEditorStore.getState().tabs.find((tab) => tab.id === id)

/** Shows an object in its data viewer. A tab that was open already may stem from a time when it had another class. */
export function openDataViewer(objectName: string, envName: string, objectClass: string, accessPath: string): void {
  const { addObjectTab, updateTabObjectClass } = useEditorStore.getState()
  updateTabObjectClass(addObjectTab(objectName, envName, objectClass, accessPath, 'data-viewer'), objectClass)
}

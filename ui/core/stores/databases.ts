/*
 * Holds what a panel of folders, recent files and open databases shows. The store does no reading
 * itself: callers bring in listings, objects and errors through the setters. Records are replaced
 * by changed copies, never altered in place, so subscribers can compare them by identity. Open
 * databases are kept by path, and the handle ties together the entries that stand for one file,
 * which is how new objects reach all of them.
 */
import type { DirectoryEntry } from '@shell/bridge/contract'
import { create } from 'zustand'
import type { DatabaseObject } from '../r/protocol'

/**
 * The objects belong to the file and are updated in every entry with the same handle, while
 * expanded is toggled for one path alone.
 */
export type OpenDatabase = { filePath: string; handle: string; objects: DatabaseObject[]; expanded: boolean }

export type DatabaseState = {
  isOpen: boolean
  searchQuery: string
  isLoading: boolean
  error: string | null
  /** Null until the panel has been shown and has read its settings. */
  workspaceFolder: string | null
  workspaceExpanded: boolean
  recents: string[]
  recentsExpanded: boolean
  /** The listing of every folder listed so far. */
  folderEntries: Record<string, DirectoryEntry[]>
  /**
   * A folder without an entry counts as collapsed.
   */
  expandedFolders: Record<string, boolean>
  /** A data file that the load-data dialog is asked to open. */
  requestedLoadFile: string | null
  /** By file path. Entries with the same handle are one file under several paths. */
  openDbs: Record<string, OpenDatabase>
}

type DatabaseActions = {
  toggleOpen(): void
  setSearchQuery(text: string): void
  setLoading(on: boolean): void
  setError(error: string | null): void
  setWorkspaceFolder(path: string | null): void
  toggleWorkspaceExpanded(): void
  setRecents(paths: string[]): void
  toggleRecentsExpanded(): void
  setFolderEntries(path: string, entries: DirectoryEntry[]): void
  toggleFolderExpanded(path: string): void
  clearFolderTree(): void
  setRequestedLoadFile(path: string | null): void
  setOpenDb(database: OpenDatabase): void
  removeOpenDb(filePath: string): void
  setObjects(filePath: string, objects: DatabaseObject[]): void
  toggleDbExpanded(filePath: string): void
}

export const useDatabaseStore = create<DatabaseState & DatabaseActions>((set, get) => ({
  isOpen: false,
  searchQuery: '',
  isLoading: false,
  error: null,
  workspaceFolder: null,
  workspaceExpanded: true,
  recents: [],
  recentsExpanded: true,
  folderEntries: {},
  expandedFolders: {},
  requestedLoadFile: null,
  openDbs: {},

  toggleOpen: () => set({ isOpen: !get().isOpen }),
  setSearchQuery: (searchQuery) => set({ searchQuery }),
  setLoading: (isLoading) => set({ isLoading }),
  setError: (error) => set({ error }),
  setWorkspaceFolder: (workspaceFolder) => set({ workspaceFolder }),
  toggleWorkspaceExpanded: () => set({ workspaceExpanded: !get().workspaceExpanded }),
  setRecents: (recents) => set({ recents }),
  toggleRecentsExpanded: () => set({ recentsExpanded: !get().recentsExpanded }),
  setFolderEntries: (path, entries) => set({ folderEntries: { ...get().folderEntries, [path]: entries } }),
  // The first toggle of a folder finds undefined and therefore stores true.
  toggleFolderExpanded: (path) =>
    set(({ expandedFolders }) => ({ expandedFolders: { ...expandedFolders, [path]: !expandedFolders[path] } })),
  // Both records go in one update, so no subscriber sees old folders expanded after their listings
  // are gone.
  clearFolderTree: () => set({ folderEntries: {}, expandedFolders: {} }),
  setRequestedLoadFile: (requestedLoadFile) => set({ requestedLoadFile }),
  // Replaces the whole entry under its own path, expanded included, so a caller that changes one
  // field has to spread the old entry first.
  setOpenDb: (database) => set({ openDbs: { ...get().openDbs, [database.filePath]: database } }),
  // Takes the one path out by destructuring and keeps the rest. Other paths to the same file stay
  // open.
  removeOpenDb: (filePath) => set(({ openDbs: { [filePath]: _closed, ...openDbs } }) => ({ openDbs })),
  setObjects(filePath, objects) {
    // The list is fixed before the loop, but setOpenDb reads openDbs afresh on each pass, so
    // earlier passes aren't lost. A file open under two paths causes two updates, and an unknown
    // path none.
    for (const database of entriesOfFile(filePath)) get().setOpenDb({ ...database, objects })
  },
  toggleDbExpanded(filePath) {
    const database = get().openDbs[filePath]
    if (database) get().setOpenDb({ ...database, expanded: !database.expanded })
  },
}))

/** The entries of the file that is open under this path, whatever path each was opened by. */
export function entriesOfFile(filePath: string): OpenDatabase[] {
  const { openDbs } = useDatabaseStore.getState()
  // For a path that isn't open the right side is undefined, which equals no handle, so the result
  // is empty.
  return Object.values(openDbs).filter(({ handle }) => handle === openDbs[filePath]?.handle)
}

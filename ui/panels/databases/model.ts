/** From the store to the rows of the database panel: the recent files, then the workspace folder's tree. */
import type { DirectoryEntry } from '@shell/bridge/contract'
import { basename } from '@/core/paths'
import type { DatabaseObject } from '@/core/r/protocol'
import type { DatabaseState } from '@/core/stores/databases'
import type { TreeRow } from '../tree-keys'
import { isTvikFile } from './files'

/**
 * Discriminated by kind, which narrows a row to the fields that kind carries. A path goes only
 * with databases, objects, folders and files; the section headers carry a count, and notes and the
 * folder prompt carry just what TreeRow gives them.
 */
export type DatabaseRow = TreeRow &
  (
    | { kind: 'recents' | 'workspace'; count: number; detail?: string }
    | { kind: 'database'; path: string; isOpen: boolean; isRecent: boolean }
    | { kind: 'object'; path: string; object: DatabaseObject }
    | { kind: 'folder' | 'file'; path: string }
    | { kind: 'note' | 'choose-workspace' }
  )

/**
 * A blank query matches every name, because each string includes the empty one. With the query '
 * Well ' the name 'wells.Tvik' matches, since both sides are compared in lower case and the query
 * is trimmed.
 */
const searchMatch = ({ searchQuery }: DatabaseState, name: string) =>
  name.toLowerCase().includes(searchQuery.trim().toLowerCase())

/**
 * A path that is not open has no catalogue to search and gives an empty list, so callers need no
 * check of their own.
 */
const filteredObjects = (state: DatabaseState, path: string) =>
  state.openDbs[path]?.objects.filter(({ name }) => searchMatch(state, name)) ?? []

function noteUnder({ key, level }: TreeRow, label: string): DatabaseRow {
  return { kind: 'note', key: `${key}\n`, level: level + 1, label }
}

/**
 * The same file can stand in both sections, and the prefix keeps the two keys apart: '/d/a.Tvik'
 * becomes 'recent\n/d/a.Tvik' and 'workspace\n/d/a.Tvik'. The folding is read from openDbs by
 * path, so both rows unfold together, and a file that is not open is always folded.
 */
function fileRows(state: DatabaseState, path: string, level: number, isRecent: boolean): DatabaseRow[] {
  const database = state.openDbs[path]
  const key = `${isRecent ? 'recent' : 'workspace'}\n${path}`
  const expanded = database?.expanded ?? false
  const label = basename(path)
  const row: DatabaseRow = { kind: 'database', key, level, label, expanded, path, isOpen: Boolean(database), isRecent }
  if (!expanded) return [row]
  const objects = filteredObjects(state, path).map((object): DatabaseRow => {
    return { kind: 'object', key: `${key}\n${object.name}`, level: level + 1, label: object.name, path, object }
  })
  // The note also stands in when the database has objects but the search hides them all.
  return objects.length > 0 ? [row, ...objects] : [row, noteUnder(row, '(empty)')]
}

function entryRows(state: DatabaseState, { name, path, isDirectory }: DirectoryEntry, level: number): DatabaseRow[] {
  const line = { key: `workspace\n${path}`, level, label: name, path }
  if (isDirectory) {
    const row: DatabaseRow = { ...line, kind: 'folder', expanded: state.expandedFolders[path] ?? false }
    if (!row.expanded) return [row]
    // A listing that has not arrived is undefined and gives the loading note, while an empty
    // folder has the listing [] and gives no rows below it.
    const inside = state.folderEntries[path]?.flatMap((entry) => entryRows(state, entry, level + 1))
    return [row, ...(inside ?? [noteUnder(row, 'loading…')])]
  }
  // Folders have returned above, so the search never hides them. A file stays when its own name
  // matches or when it is open and one of its objects does.
  if (!searchMatch(state, name) && filteredObjects(state, path).length === 0) return []
  return isTvikFile(name) ? fileRows(state, path, level, false) : [{ ...line, kind: 'file' }]
}

function recentRows(state: DatabaseState): DatabaseRow[] {
  const { recents, recentsExpanded: expanded } = state
  // The filter applies to the rows alone; the header still counts all recents, whether folded or
  // searched.
  const shown = expanded ? recents.filter((path) => searchMatch(state, basename(path))) : []
  return [
    { kind: 'recents', key: 'recent', level: 1, label: 'Recent', expanded, count: recents.length },
    ...shown.flatMap((path) => fileRows(state, path, 2, true)),
  ]
}

function workspaceRows(state: DatabaseState): DatabaseRow[] {
  const { workspaceFolder: folder, workspaceExpanded: expanded } = state
  const entries = state.folderEntries[folder ?? ''] ?? []
  const line = { key: 'workspace', level: 1, label: 'Workspace', expanded }
  const header: DatabaseRow = { ...line, kind: 'workspace', count: entries.length, detail: basename(folder ?? '') }
  if (!expanded) return [header]
  if (folder) return [header, ...entries.flatMap((entry) => entryRows(state, entry, 2))]
  const label = 'Pick a workspace folder to browse its files.'
  return [header, { kind: 'choose-workspace', key: 'choose', level: 2, label }]
}

export const databaseRows = (state: DatabaseState) => [...recentRows(state), ...workspaceRows(state)]

export function describeObject({ kind, geometry_type, crs, n_rows }: DatabaseObject): string {
  // Falsy parts drop out together with their separator: kind 'sf', type 'POINT', no crs and 2 rows
  // give 'sf · POINT · 2 rows'.
  return [kind, geometry_type, crs, n_rows && `${n_rows} rows`].filter(Boolean).join(' · ')
}

/** A file that is open under two paths counts once. */
export function openSummary(openDbs: DatabaseState['openDbs']): string {
  // Keyed by handle, so entries that share one collapse. Two paths on handle h1 with 3 objects and
  // one path on h2 with 2 objects give '2 open · 5 objects'.
  const files = new Map(Object.values(openDbs).map(({ handle, objects }) => [handle, objects.length]))
  return `${files.size} open · ${[...files.values()].reduce((sum, count) => sum + count, 0)} objects`
}

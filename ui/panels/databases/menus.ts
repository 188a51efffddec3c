/*
 * Builds the context menu for a row of the database tree. What can be done at once calls an action
 * or the store directly. Connecting, loading and deleting need an answer first, so they pass a
 * question to the callback, and the tree shows the matching dialog.
 */
import type { ContextMenuItem } from '@/core/components/ContextMenu'
import { getExt } from '@/core/paths'
import { useDatabaseStore } from '@/core/stores/databases'
import { LOAD_DATA_EXTS } from '@/import/load/formats'
import { type ConnectMode, closeDatabase, openDatabase, previewObject, type StoredObject } from './actions'
import type { DatabaseRow } from './model'

/** What the panel has to ask before it acts on an object. */
export type Question = { about: ConnectMode | 'delete'; object: StoredObject }

/**
 * For other kinds the connect entry is disabled, while loading a copy stays available.
 */
const CONNECTABLE_KINDS = ['data.frame', 'tibble', 'data.table', 'sf', 'geos', 'raster']

const store = () => useDatabaseStore.getState()
const reveal = (path: string) => ({
  label: 'Reveal in Files',
  onClick: () => desktopBridge.shell.showItemInFolder(path),
})

function fileContextItems(path: string, isOpen: boolean, isRecent: boolean): ContextMenuItem[] {
  const items = [
    isOpen
      ? { label: 'Close', onClick: () => closeDatabase(path) }
      : { label: 'Open', onClick: () => openDatabase(path) },
    reveal(path),
  ]
  // The recents are read when the entry is clicked, not when the menu is built, so a list
  // refreshed in between is not overwritten with an old one.
  const forget = () => store().setRecents(store().recents.filter((recent) => recent !== path))
  return isRecent ? [...items, { separator: true }, { label: 'Remove from recents', onClick: forget }] : items
}

function objectContextItems(object: StoredObject, kind: string, ask: (question: Question) => void): ContextMenuItem[] {
  // Returns a click handler and asks nothing yet. The question carries the object along, so the
  // dialog needs no reference to the row.
  const asking = (about: Question['about']) => () => ask({ about, object })
  return [
    { label: 'Connect to dataset…', disabled: !CONNECTABLE_KINDS.includes(kind), onClick: asking('connect') },
    { label: 'Load to environment…', onClick: asking('load') },
    { label: 'Preview…', onClick: () => previewObject(object) },
    { separator: true },
    { label: 'Delete object', destructive: true, onClick: asking('delete') },
  ]
}

function dataFileContextItems(path: string): ContextMenuItem[] {
  // A file the importer does not list can only be revealed.
  if (!LOAD_DATA_EXTS.has(getExt(path))) return [reveal(path)]
  return [{ label: 'Load file…', onClick: () => store().setRequestedLoadFile(path) }, { separator: true }, reveal(path)]
}

/**
 * The label of an object row is used as the object's name in requests to R, so it has to stay the
 * plain name without decoration. Null stands for a row without a menu, such as a folder or a
 * section heading.
 */
export function menuItems(row: DatabaseRow, ask: (question: Question) => void): ContextMenuItem[] | null {
  if (row.kind === 'database') return fileContextItems(row.path, row.isOpen, row.isRecent)
  if (row.kind === 'object') return objectContextItems({ filePath: row.path, name: row.label }, row.object.kind, ask)
  return row.kind === 'file' ? dataFileContextItems(row.path) : null
}

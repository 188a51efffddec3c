/*
 * Builds the context menu of one object in the environment tree. Its entries depend on the
 * object's class, on whether it is an element, and on the environments and databases in the
 * stores. Viewing, moving, removing, exporting and sending to the map call their actions directly.
 * Renaming, copying and saving to a database go back to the parent through callbacks, since the
 * first two need an input in the tree and the last may raise a conflict.
 */
import { useEffect, useState } from 'react'
import { ContextMenu, type ContextMenuItem } from '@/core/components/ContextMenu'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { sendToMap } from '@/map/send-to-map'
import { basenameTvik } from '../databases/files'
import type { MenuPlace } from '../Tree'
import { handleExport, handleMove, handleRemove, handleViewEdit } from './actions'
import { isMappable, isTabularExportable, isVectorExportable, isViewable } from './classes'
import { collectAllEnvNames, type PlacedObject } from './model'

/**
 * Pairs of the format given to handleExport and the label shown. `as const` keeps the formats
 * literal types instead of plain strings.
 */
const TABLE_FORMATS = [
  ['csv', 'Export as CSV'],
  ['txt', 'Export as Text (.txt)'],
  ['xlsx', 'Export as Excel (.xlsx)'],
] as const

/**
 * The separator comes with the entries, so an object that cannot be exported leaves no stray line
 * at the end of the menu. Vector objects get the same table formats as tabular ones, and a
 * function gets only the .R file.
 */
function exportItems(placed: PlacedObject): ContextMenuItem[] {
  const cls = placed.object.class
  if (isTabularExportable(placed.object) || isVectorExportable(cls)) {
    const submenu = TABLE_FORMATS.map(([format, label]) => ({ label, onClick: () => handleExport(placed, format) }))
    return [{ separator: true }, { label: 'Export', submenu }]
  }
  if (cls !== 'function') return []
  return [{ separator: true }, { label: 'Export as .R file', onClick: () => handleExport(placed, 'r') }]
}

/** The project databases of the workspace, looked for anew at every opening of the menu. */
function useDbSubmenu(onChoose: (filePath: string) => void) {
  const folder = useDatabaseStore((s) => s.workspaceFolder)
  const openDbs = useDatabaseStore((s) => s.openDbs)
  const [files, setFiles] = useState<string[]>([])
  // Runs when the menu is mounted and again if the folder changes. The list is empty until the
  // scan answers.
  useEffect(() => {
    if (folder) void desktopBridge.fs.scanTvik(folder).then(setFiles)
  }, [folder])

  // The missing folder is tested first, because the file list is empty in that case too and would
  // give the less helpful message.
  if (!folder) return [{ label: 'Set workspace folder first', disabled: true }]
  if (files.length === 0) return [{ label: 'No .Tvik files in workspace', disabled: true }]
  // A bullet marks the files that are already open; the others get spaces in its place. The full
  // path goes to onChoose, as the label shows only the base name.
  return files.map((file) => ({
    label: `${openDbs[file] ? '• ' : '  '}${basenameTvik(file)}`,
    onClick: () => onChoose(file),
  }))
}

type ObjectMenuProps = MenuPlace & {
  placed: PlacedObject
  onEdit(mode: 'rename' | 'copy'): void
  onSaveToDb(filePath: string): void
}

export function ObjectMenu({ placed, onEdit, onSaveToDb, ...place }: ObjectMenuProps) {
  // isElement is taken under the name `disabled`, as it greys out the entries that would remove,
  // rename, copy or move the object. Viewing, saving and exporting stay available for an element.
  const { object, envName, accessPath, isElement: disabled } = placed
  const environments = useEnvironmentStore((s) => s.environments)
  const dbSubmenu = useDbSubmenu(onSaveToDb)
  const targets = collectAllEnvNames(environments, placed).map((target) => ({
    label: target.label,
    onClick: () => handleMove(placed, target.envName),
  }))
  const send = () => sendToMap(object, envName, accessPath)

  // Entries that do not suit the object's class are left out, while those barred for an element
  // stay visible but disabled. 'Move To' is also left out when no target environment exists, so
  // its submenu is never empty.
  const items: ContextMenuItem[] = [
    ...(isViewable(object) ? [{ label: 'View/Edit', onClick: () => handleViewEdit(placed) }] : []),
    ...(isMappable(object) ? [{ label: 'Send to spatial editor', onClick: send }] : []),
    { label: 'Remove', disabled, onClick: () => handleRemove(placed) },
    { label: 'Rename', disabled, onClick: () => onEdit('rename') },
    { label: 'Make Copy', disabled, onClick: () => onEdit('copy') },
    ...(targets.length > 0 ? [{ label: 'Move To', disabled, submenu: targets }] : []),
    { label: 'Save to database', submenu: dbSubmenu },
    ...exportItems(placed),
  ]
  return <ContextMenu items={items} {...place} />
}

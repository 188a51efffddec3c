/*
 * Shows the environments and their objects as a tree and connects its rows to the actions on them.
 * useRows derives the rows from the store and the foldings, and drawRow picks a component for each
 * kind. The menu starts a rename or copy by setting `editing`, which puts a NameInput in place of
 * that row's content until it closes. The foldings belong to the parent, as do conflicts from
 * saving to a database; both are passed up through callbacks.
 */
import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { EmptyState } from '@/core/components/Panel'
import { useEnvironmentStore } from '@/core/stores/environment'
import { handleSaveToDb, type SaveConflict } from '../databases/save-object'
import { Tree, TreeLine } from '../Tree'
import { toggled } from '../tree-keys'
import { handleCopy, handleRename, handleViewEdit } from './actions'
import { isViewable } from './classes'
import { type EnvironmentRow, environmentRows, fullPath, type ObjectRow } from './model'
import { NameInput } from './NameInput'
import { ObjectMenu } from './ObjectMenu'
import { EditedItem, EnvironmentGroup, EnvironmentItem, rowHeight, TypeGroup } from './rows'

/**
 * The suffix is added to the object's name to fill the input: for `x`, a rename starts with 'x'
 * and a copy with 'x_copy'. The result of submit tells NameInput whether to close.
 */
const EDITORS = {
  rename: { label: 'New name', suffix: '', submit: handleRename },
  copy: { label: 'Name of the copy', suffix: '_copy', submit: handleCopy },
}

/**
 * Holds the row's key and not the row, because rows are built anew whenever the store or the
 * foldings change.
 */
type Editing = { key: string; mode: keyof typeof EDITORS }

function useRows(flipped: ReadonlySet<string>, editedKey?: string): EnvironmentRow[] {
  // The selector builds a new object at each call. useShallow compares its five fields and returns
  // the earlier object while they are equal, without which the memo below would never hold.
  const state = useEnvironmentStore(
    useShallow(({ environments, searchQuery, userFilterActive, rdataLoadedNames, systemNames }) => ({
      environments,
      searchQuery,
      userFilterActive,
      rdataLoadedNames,
      systemNames,
    })),
  )
  // The edited key is left out of a copy only, so the user's own folding returns when the editing
  // ends.
  return useMemo(() => {
    // A row shows no children while its name is edited.
    const shown = new Set([...flipped].filter((key) => key !== editedKey))
    return environmentRows(state.environments, { ...state, flipped: shown })
  }, [state, flipped, editedKey])
}

type EnvironmentTreeProps = {
  flipped: ReadonlySet<string>
  onFlip(flipped: ReadonlySet<string>): void
  onConflict(conflict: SaveConflict): void
}

export function EnvironmentTree({ flipped, onFlip, onConflict }: EnvironmentTreeProps) {
  const [editing, setEditing] = useState<Editing | null>(null)
  const rows = useRows(flipped, editing?.key)
  // The row can vanish through a search, a filter or a refresh. Ending the edit here keeps the
  // input from reappearing if a row with that key comes back later.
  if (editing && !rows.some((row) => row.key === editing.key)) setEditing(null)

  // R gets the full path as the source, while the name proposed for the table is the object's own.
  const saveToDb = (row: ObjectRow, filePath: string) =>
    handleSaveToDb({ source: fullPath(row), filePath, onConflict }, row.object.name)

  function drawRow(row: EnvironmentRow) {
    if (row.kind === 'note') return <Note text={row.label} />
    if (row.kind !== 'object') return row.kind === 'class' ? <TypeGroup row={row} /> : <EnvironmentGroup row={row} />
    // Without an edit the right side is undefined, which equals no key, so every object is drawn
    // as a plain item.
    if (row.key !== editing?.key) return <EnvironmentItem row={row} />
    const { label, suffix, submit } = EDITORS[editing.mode]
    return (
      <EditedItem row={row}>
        <NameInput
          aria-label={label}
          className="h-6 px-1"
          defaultValue={row.object.name + suffix}
          onSubmit={(name) => submit(row, name)}
          onClose={() => setEditing(null)}
        />
      </EditedItem>
    )
  }

  if (rows.length === 0) return <EmptyState title="No objects found" />
  // A double click on the edited row is ignored, so that selecting a word in its input does not
  // open the object. Rows that are not actionable get false in place of a menu.
  return (
    <Tree
      label="Objects"
      rows={rows}
      rowHeight={rowHeight}
      onToggle={({ key }) => onFlip(toggled(flipped, key))}
      onActivate={open}
      onDoubleClick={(row) => row.key !== editing?.key && open(row)}
      menu={(row, place) =>
        isActionable(row) && (
          <ObjectMenu
            {...place}
            placed={row}
            onEdit={(mode) => setEditing({ key: row.key, mode })}
            onSaveToDb={(filePath) => saveToDb(row, filePath)}
          />
        )
      }
    >
      {drawRow}
    </Tree>
  )
}

/**
 * As a type guard it also narrows the row to ObjectRow, which the menu and `open` rely on to reach
 * its object.
 */
const isActionable = (row: EnvironmentRow): row is ObjectRow => row.kind === 'object' && row.isReachable

const open = (row: EnvironmentRow) => isActionable(row) && isViewable(row.object) && handleViewEdit(row)

function Note({ text }: { text: string }) {
  return (
    <TreeLine indent={0.5} className="text-muted">
      <span className="truncate">{text}</span>
    </TreeLine>
  )
}

/*
 * Lets clicks in a grid change the row selection kept in a shared store, and lets the grid follow
 * changes made elsewhere. A click reads the store, computes the next selection and anchor, and
 * writes the rows back; the anchor stays here, as do the two switches. Selections are compared by
 * identity to tell the grid's own changes from foreign ones, and only the latter scroll the grid.
 */
import { type MouseEvent, type RefObject, useEffect, useMemo, useRef, useState } from 'react'
import { selKey } from '@/core/object-key'
import { onRowsChanged } from '@/core/row-changes'
import { useSelectionStore } from '@/layers/selection-store'
import type { GridHandle } from '../grid/Grid'
import { allRows, onlyRows } from '../grid/shown-rows'
import type { ViewedObject } from '../viewed-object'
import { afterRowClick } from './row-click'

/**
 * One constant array, because a fresh `[]` from the selector would count as a change each time and
 * rerun the memos and the effect below.
 */
const NO_ROWS: readonly number[] = []

export type RowSelectionControls = ReturnType<typeof useRowSelection>

/** The grid's side of the selection that it shares with the map and the toolbox. */
export function useRowSelection(
  { accessPath, envName }: ViewedObject,
  totalRows: number,
  grid: RefObject<GridHandle | null>,
) {
  const rows = useSelectionStore(({ selections }) => selections[selKey(accessPath, envName)] ?? NO_ROWS)
  const [selecting, setSelecting] = useState(false)
  const [onlySelected, setOnlySelected] = useState(false)
  const anchor = useRef<number | null>(null)
  /** The selection as the grid itself last left it: the user is already looking at the right place. */
  const ownSelection = useRef<readonly number[] | null>(null)
  const { getSelection, setSelection, clearSelection } = useSelectionStore.getState()

  // With nothing selected the filter rests, though its switch stays on; otherwise the grid would
  // be empty.
  const filtered = onlySelected && rows.length > 0
  const shown = useMemo(() => (filtered ? onlyRows(rows, totalRows) : allRows(totalRows)), [filtered, rows, totalRows])
  const rowSet = useMemo(() => new Set(rows), [rows])

  const hasRows = totalRows > 0
  // Waiting on `hasRows` brings a selection made before the table was loaded into view once there
  // are rows.
  useEffect(() => {
    const [first] = rows
    if (hasRows && first !== undefined && rows !== ownSelection.current) grid.current?.bringIntoView(first)
  }, [rows, hasRows, grid])

  useEffect(
    () =>
      onRowsChanged((change) => {
        if (change.accessPath !== accessPath || change.envName !== envName) return
        // Rows were moved, added or deleted: the anchor has to follow its row, or the next shift
        // click would start its range at another one.
        if (anchor.current !== null) anchor.current = change.mapRow(anchor.current)
        // Noted as the grid's own, so that shifted positions don't make it scroll.
        ownSelection.current = getSelection(accessPath, envName)
      }),
    [accessPath, envName, getSelection],
  )

  function handleRowClick(event: MouseEvent, row: number) {
    if (!selecting) return
    // Read from the store and not from `rows`, which is only as new as the last render.
    const next = afterRowClick({ rows: getSelection(accessPath, envName), anchor: anchor.current }, row, event, shown)
    anchor.current = next.anchor
    if (next.rows.length > 0) setSelection(accessPath, envName, next.rows)
    else clearSelection(accessPath, envName)
    // Read back instead of taking `next.rows`, since the effect compares with the very array that
    // the store returns.
    ownSelection.current = getSelection(accessPath, envName)
  }

  return {
    rows,
    rowSet,
    shown,
    filtered,
    selecting,
    handleRowClick,
    toggleSelecting: () => setSelecting(!selecting),
    toggleOnlySelected: () => setOnlySelected(!onlySelected),
    clear() {
      clearSelection(accessPath, envName)
      // Left on, the filter would hide the other rows as soon as one was selected again.
      setOnlySelected(false)
    },
  }
}

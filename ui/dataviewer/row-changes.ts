import { useSelectionStore } from '@/map/model/selection-store'

/** Where a row is now, given where it was (both counted from 0); null for a deleted row. */
export type RowMapping = (row: number) => number | null

export type RowChange = { accessPath: string; envName: string; mapRow: RowMapping }

const listeners = new Set<(change: RowChange) => void>()

/** For whoever remembers rows of an object by position: features, staged edits, the row being drawn. */
export function onRowsChanged(listener: (change: RowChange) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** To be called once R has accepted a deletion or a move of rows. */
export function announceRowChange(change: RowChange) {
  remapSelection(change)
  for (const listener of listeners) listener(change)
}

function remapSelection({ accessPath, envName, mapRow }: RowChange) {
  const { getSelection, setSelection, clearSelection } = useSelectionStore.getState()
  const before = getSelection(accessPath, envName)
  const after = before.flatMap((row) => mapRow(row) ?? [])
  if (after.length > 0) setSelection(accessPath, envName, after)
  else if (before.length > 0) clearSelection(accessPath, envName)
}

export function afterDeletion(rows: readonly number[]): RowMapping {
  const removed = [...new Set(rows)].sort((a, b) => a - b)
  return (row) => {
    const before = countBelow(removed, row)
    return removed[before] === row ? null : row - before
  }
}

export function afterMove(from: number, to: number): RowMapping {
  return (row) => {
    if (row === from) return to
    const withoutMoved = row > from ? row - 1 : row
    return withoutMoved >= to ? withoutMoved + 1 : withoutMoved
  }
}

/** How many of the ascending `values` are less than `limit`. */
export function countBelow(values: readonly number[], limit: number): number {
  let low = 0
  let high = values.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if ((values[middle] ?? limit) < limit) low = middle + 1
    else high = middle
  }
  return low
}

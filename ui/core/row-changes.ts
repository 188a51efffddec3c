/** Where a row is now, given where it was (both counted from 0); null for a deleted row. */
export type RowMapping = (row: number) => number | null

export type RowChange = { accessPath: string; envName: string; mapRow: RowMapping }

const listeners = new Set<(change: RowChange) => void>()

/** For whoever remembers rows of an object by position: features, staged edits, the row being drawn. */
export function onRowsChanged(listener: (change: RowChange) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Only for `announceRowChange`, which has the selection follow first. */
export function tellRowListeners(change: RowChange) {
  for (const listener of listeners) listener(change)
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

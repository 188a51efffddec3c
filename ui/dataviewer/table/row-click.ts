import { indicesOf } from '../grid/geometry'
import type { ShownRows } from '../grid/shown-rows'

export type RowSelection = { rows: readonly number[]; anchor: number | null }

/** Shift adds the listed rows from the anchor on, Ctrl toggles one row, a plain click keeps only that row. */
export function afterRowClick(
  { rows, anchor }: RowSelection,
  row: number,
  keys: { shiftKey: boolean; ctrlKey: boolean; metaKey: boolean },
  shown: ShownRows,
): RowSelection {
  if (keys.shiftKey && anchor !== null) {
    const range = { start: shown.placeOf(Math.min(anchor, row)), end: shown.placeOf(Math.max(anchor, row) + 1) }
    return { rows: [...new Set([...rows, ...indicesOf(range).map(shown.rowAt)])], anchor }
  }
  if (!keys.ctrlKey && !keys.metaKey) return { rows: [row], anchor: row }
  if (!rows.includes(row)) return { rows: [...rows, row], anchor: row }
  const others = rows.filter((other) => other !== row)
  return { rows: others, anchor: others.length > 0 ? anchor : null }
}

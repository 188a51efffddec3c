/** One line of a tree that is drawn as a flat list. */
import { clamp } from '@/core/clamp'
export type TreeRow = {
  key: string
  /** From 1. */
  level: number
  /** Its name for screen readers. */
  label: string
  /** Absent on a row that can't be unfolded. */
  expanded?: boolean
}

const PAGE_ROWS = 10

/** What a key does on the row at `index`: the index of the row it leads to, "toggle", or null for any other key. */
export function treeStep(rows: readonly TreeRow[], index: number, key: string): number | 'toggle' | null {
  const row = rows[index]
  if (!row) return null
  if (key === (row.expanded ? 'ArrowLeft' : 'ArrowRight') && row.expanded !== undefined) return 'toggle'
  const parent = rows.findLastIndex(({ level }, other) => other < index && level < row.level)
  const targets: Record<string, number> = {
    ArrowDown: index + 1,
    ArrowUp: index - 1,
    PageDown: index + PAGE_ROWS,
    PageUp: index - PAGE_ROWS,
    Home: 0,
    End: rows.length - 1,
    ArrowRight: (rows[index + 1]?.level ?? 0) > row.level ? index + 1 : index,
    ArrowLeft: parent < 0 ? index : parent,
  }
  const target = targets[key]
  return target === undefined ? null : clamp(target, 0, rows.length - 1)
}

/** The set with `key` taken out if it was in, else put in. */
export function toggled(keys: ReadonlySet<string>, key: string): Set<string> {
  const next = new Set(keys)
  if (!next.delete(key)) next.add(key)
  return next
}

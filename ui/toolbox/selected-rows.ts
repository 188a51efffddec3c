/** The line that copies an object's selected rows for a tool. */
import { rName, rStr } from '@/core/r/code'
import type { DatasetMeta } from './model'

export type DatasetSelection = {
  /** Ascending positions from 0, or the keys of a database layer. */
  indices: readonly number[]
  /** Set when the indices are keys. */
  keyColumn?: string
  total: number | null
}

/** A selection may hold 100,000 scattered rows, and the code is built anew for every key that is typed. */
function oncePerSelection(write: (indices: readonly number[]) => string) {
  const texts = new WeakMap<readonly number[], string>()
  return (indices: readonly number[]) => {
    const text = texts.get(indices) ?? write(indices)
    texts.set(indices, text)
    return text
  }
}

/** Rows counted from 0 as an R index, runs written as ranges. */
export const compressIndicesR = oncePerSelection((indices) => {
  const rows = [...new Set(indices)].sort((a, b) => a - b).map((index) => index + 1)
  const terms: string[] = []
  let first: number | undefined
  for (const [position, row] of rows.entries()) {
    first ??= row
    if (rows[position + 1] === row + 1) continue
    terms.push(first === row ? String(row) : `${first}:${row}`)
    first = undefined
  }
  return terms.length > 1 ? `c(${terms.join(', ')})` : (terms[0] ?? 'integer(0)')
})

const keyList = oncePerSelection((keys) => keys.join(', '))

const sqlName = (name: string) => (/^\w+$/.test(name) ? name : `"${name.replaceAll('"', '""')}"`)

/** `source` is the object in memory. Brackets, because `dplyr::slice` counts per group and refuses bare geometries. */
export function sliceSelectionLine(
  name: string,
  source: string,
  meta: DatasetMeta,
  selection: DatasetSelection,
): string {
  const { indices, keyColumn } = selection
  if (keyColumn) {
    const opening = rStr(`${sqlName(keyColumn)} IN (`).slice(0, -1)
    return `${rName(name)} <- tvik_materialize(${meta.path}, where = ${opening}${keyList(indices)})")`
  }
  const isVector = meta.cls.startsWith('sfc') || meta.cls === 'geos_geometry'
  return `${rName(name)} <- ${source}[${compressIndicesR(indices)}${isVector ? '' : ', , drop = FALSE'}]`
}

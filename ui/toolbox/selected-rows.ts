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

/** Rows counted from 0 as an R index, runs written as ranges. */
export function compressIndicesR(indices: readonly number[]): string {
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
}

const sqlName = (name: string) => (/^\w+$/.test(name) ? name : `"${name.replaceAll('"', '""')}"`)

function writeLine(name: string, source: string, meta: DatasetMeta, { indices, keyColumn }: DatasetSelection): string {
  if (keyColumn) {
    const where = rStr(`${sqlName(keyColumn)} IN (${indices.join(', ')})`)
    return `${rName(name)} <- tvik_materialize(${meta.path}, where = ${where})`
  }
  // Brackets, because `dplyr::slice` counts per group and refuses bare geometries.
  const isVector = meta.cls.startsWith('sfc') || meta.cls === 'geos_geometry'
  return `${rName(name)} <- ${source}[${compressIndicesR(indices)}${isVector ? '' : ', , drop = FALSE'}]`
}

/** A selection may hold 100,000 scattered rows, and the code is built anew for every key that is typed. */
const written = new WeakMap<readonly number[], { about: string; line: string }>()

/** `source` is the object in memory. */
export function sliceSelectionLine(
  name: string,
  source: string,
  meta: DatasetMeta,
  selection: DatasetSelection,
): string {
  const about = [name, source, meta.cls].join('\n')
  const known = written.get(selection.indices)
  const line = known?.about === about ? known.line : writeLine(name, source, meta, selection)
  written.set(selection.indices, { about, line })
  return line
}

/*
 * Builds the R source text by which editing changes an object in memory: writing geometries,
 * appending an empty row, deleting added rows. Nothing is run here; callers get a string. The
 * builders take the object's path from the same target and branch on whether it is a table or a
 * bare vector. Rows come in counted from 0 and are written as R integers counted from 1.
 */
import { isGeosColumn } from '@/core/column-types'
import { qualifiedPath, rStr } from '@/core/r/code'
import type { GeometryColumnInfo, RowGeometry } from '@/core/r/protocol'
import { appendRowCode, keepingNames } from '@/core/tables/row-code'
import { buildDeleteRowsRCode } from '@/layers/staged-edits'
import type { EditedColumn } from '../session'

export type CodeTarget = Omit<EditedColumn, 'colLib'> & Omit<GeometryColumnInfo, 'hasZM' | 'projected'>

const pathOf = (target: CodeTarget) => qualifiedPath(target.accessPath, target.envName)

/** One block that writes all edits and runs in any R; their WKT is in the column's CRS. */
export function buildBatchedGeometryRCode(target: CodeTarget, edits: readonly RowGeometry[]): string {
  const path = pathOf(target)
  const column = target.isTable ? `${path}[[${rStr(target.columnName)}]]` : path
  // Rows 0 and 4 give `c(1L, 5L)`. The texts below keep the same order, because R pairs positions
  // and shapes one by one.
  const rows = `c(${edits.map(({ row }) => `${row + 1}L`).join(', ')})`
  const texts = (indent: string) => edits.map(({ wkt }) => indent + rStr(wkt)).join(',\n')
  if (isGeosColumn(target.type)) {
    return `${column}[${rows}] <- geos::geos_read_wkt(c(\n${texts('  ')}\n), crs = wk::wk_crs(${column}))`
  }
  // Built anew from a plain list, so that its extent and its count of empty geometries are right.
  return `${column} <- local({
  old <- ${column}
  shapes <- c(unclass(old))
  shapes[${rows}] <- sf::st_as_sfc(c(
${texts('    ')}
  ))
  sf::st_sfc(shapes, crs = sf::st_crs(old), precision = sf::st_precision(old))
})`
}

export function appendEmptyRowCode(target: CodeTarget): string {
  const path = pathOf(target)
  if (target.isTable) return appendRowCode({ ...target, path })
  // Reading a vector of length 2 at `c(1, 2, NA)` yields a third, missing element.
  const append = `${path} <- ${path}[c(seq_along(${path}), NA)]`
  return target.storage === 'named' ? keepingNames(path, path, append) : append
}

export function deleteAddedRowsCode(target: CodeTarget, rows: readonly number[]): string {
  const path = pathOf(target)
  if (target.isTable) return buildDeleteRowsRCode(path, rows)
  // One negative index removes them together, so that no deletion shifts the next. It needs at
  // least one row.
  const numbers = rows.toSorted((a, b) => a - b).map((row) => `${row + 1}L`)
  return `${path} <- ${path}[-c(${numbers.join(', ')})]`
}

import { qualifiedPath, rStr } from '@/core/r/code'
import type { GeometryColumnInfo } from '@/core/r/protocol'
import { appendRowCode } from '@/dataviewer/code/row-code'
import { buildDeleteRowsRCode } from '@/map/model/staged-edits'
import type { EditedColumn } from '../session'

export type CodeTarget = Omit<EditedColumn, 'colLib'> & Omit<GeometryColumnInfo, 'hasZM' | 'projected'>
export type SaveEdit = { row: number; wkt: string }

const pathOf = (target: CodeTarget) => qualifiedPath(target.accessPath, target.envName)

/** One call that writes all edits; their WKT is in EPSG:4326. Null when there is nothing to write. */
export function buildBatchedGeometryRCode(target: CodeTarget, edits: readonly SaveEdit[]): string | null {
  if (edits.length === 0 || edits.some((edit) => !edit.wkt)) return null
  const path = pathOf(target)
  const column = target.isTable ? `${path}[[${rStr(target.columnName)}]]` : path
  return [
    `${column} <- tervik_set_geometries(`,
    `  ${column},`,
    `  rows = c(${edits.map(({ row }) => `${row + 1}L`).join(', ')}),`,
    '  wkt = c(',
    edits.map(({ wkt }) => `    ${rStr(wkt)}`).join(',\n'),
    '  )',
    ')',
  ].join('\n')
}

export function appendEmptyRowCode(target: CodeTarget): string {
  const path = pathOf(target)
  return target.isTable ? appendRowCode({ ...target, path }) : `${path} <- ${path}[c(seq_along(${path}), NA)]`
}

export function deleteAddedRowsCode(target: CodeTarget, rows: readonly number[]): string {
  const path = pathOf(target)
  if (target.isTable) return buildDeleteRowsRCode(path, rows)
  const numbers = rows.toSorted((a, b) => a - b).map((row) => `${row + 1}L`)
  return `${path} <- ${path}[-c(${numbers.join(', ')})]`
}

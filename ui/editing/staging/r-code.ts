import { isGeosColumn } from '@/core/column-types'
import { qualifiedPath, rStr } from '@/core/r/code'
import type { GeometryColumnInfo } from '@/core/r/protocol'
import { appendRowCode } from '@/dataviewer/code/row-code'
import { buildDeleteRowsRCode } from '@/map/model/staged-edits'
import type { EditedColumn } from '../session'

export type CodeTarget = Omit<EditedColumn, 'colLib'> & Omit<GeometryColumnInfo, 'hasZM'>
export type SaveEdit = { row: number; wkt: string }

const pathOf = (target: CodeTarget) => qualifiedPath(target.accessPath, target.envName)

/** One block that writes all edits; their WKT is in EPSG:4326. Null when there is nothing to write. */
export function buildBatchedGeometryRCode(target: CodeTarget, edits: readonly SaveEdit[]): string | null {
  if (edits.length === 0 || edits.some((edit) => !edit.wkt)) return null
  const path = pathOf(target)
  const column = target.isTable ? `${path}[[${rStr(target.columnName)}]]` : path
  const geos = isGeosColumn(target.type)
  // The block's own variables must not hide the object.
  const crs = path.startsWith('crs_obj') ? 'target_crs' : 'crs_obj'
  const read = path.startsWith('.w') ? '.read' : '.w'

  const writeRows = (assignee: (n: string) => string) =>
    edits.map(({ row, wkt }) => `${assignee(`${row + 1}L`)} ${read}(${rStr(wkt)})`)
  const writes =
    target.isTable && !geos
      ? [
          `gl <- unclass(${column})`,
          'attributes(gl) <- NULL  # stale bbox/n_empty must not survive the rebuild',
          ...writeRows((n) => `gl[[${n}]] <-`),
          `${column} <<- sf::st_sfc(gl, crs = ${crs})`,
        ]
      : writeRows((n) => `${column}[${n}] <<-`)

  const body = [
    `${crs} <- sf::st_crs(${geos ? `wk::wk_crs(${column})` : column})`,
    `${read} <- function(wkt) {`,
    '  g <- sf::st_as_sfc(wkt, crs = 4326L)',
    `  if (!is.na(${crs}) && !isTRUE(${crs} == sf::st_crs(4326L)))`,
    `    g <- sf::st_transform(g, ${crs})`,
    geos ? `  geos::geos_read_wkb(sf::st_as_binary(g), crs = wk::wk_crs(${column}))` : '  g[[1L]]',
    '}',
    ...writes,
  ]
  return ['local({', ...body.map((line) => `  ${line}`), '})'].join('\n')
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

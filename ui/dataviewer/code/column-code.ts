import { type Column, type ColumnType, isFactorColumn, isGeomColumn, isSfColumn } from '@/core/column-types'
import { rStr } from '@/core/r/code'
import { columnAt, columnExpression, columnSubscript, hasOwnName, isDataTable, type TableShape } from './table-shape'

const isActiveGeometry = (table: TableShape, index: number) =>
  table.columns.findIndex(({ name }) => name === table.sfColumn) === index

/** Columns that the grid has not seen, because they were made in the console, stay and come last. */
export function reorderColumnsCode(table: TableShape, order: readonly number[]): string {
  const { path } = table
  if (order.every((index) => hasOwnName(table, index))) {
    const names = `c(${order.map((index) => columnSubscript(table, index)).join(', ')})`
    return isDataTable(table)
      ? `data.table::setcolorder(${path}, ${names})`
      : `${path} <- ${path}[, order(match(names(${path}), ${names})), drop = FALSE]`
  }
  const positions = `union(c(${order.map((index) => `${index + 1}L`).join(', ')}), seq_along(${path}))`
  if (isDataTable(table)) return `${path} <- ${path}[, ${positions}, with = FALSE]`
  // Subsetting would tell namesakes apart by renaming them.
  return `${path} <- stats::setNames(${path}[, ${positions}], names(${path})[${positions}])`
}

export function renameColumnCode(table: TableShape, index: number, name: string): string {
  const { path } = table
  const old = columnSubscript(table, index)
  const rename = isDataTable(table)
    ? `data.table::setnames(${path}, ${old}, ${rStr(name)})`
    : `names(${path})[${hasOwnName(table, index) ? `names(${path}) == ${old}` : old}] <- ${rStr(name)}`
  if (!isActiveGeometry(table, index)) return rename
  if (table.columns.some((column) => column.name === name)) {
    throw new Error(`Cannot rename the geometry column: there is already a column ${rStr(name)}`)
  }
  return `${rename}\nsf::st_geometry(${path}) <- ${rStr(name)}`
}

export function deleteColumnCode(table: TableShape, index: number): string {
  const { path } = table
  if (isActiveGeometry(table, index)) return `${path} <- sf::st_drop_geometry(${path})`
  // Through `[[`, a data.table would stay keyed by the column that is gone.
  if (isDataTable(table)) return `${path} <- ${path}[, -${columnSubscript(table, index)}]`
  return `${path}[[${columnSubscript(table, index)}]] <- NULL`
}

/** Throws where a geometry would become a number or the like: R answers that with NAs, not with an error. */
export function changeTypeCode(table: TableShape, index: number, type: ColumnType): string {
  const column = columnExpression(table, index)
  const change = `${column} <- ${conversion(column, columnAt(table, index), type)}`
  return isActiveGeometry(table, index) ? `${change}\n${table.path} <- as.data.frame(${table.path})` : change
}

function conversion(column: string, { type: from, storage }: Column, to: ColumnType): string {
  if (storage === 'nested') throw new Error(`Cannot convert ${column} to ${to}: it has columns of its own`)
  // R would take the day in UTC, not the one that is shown.
  if (to === 'Date' && from === 'POSIXct') return `as.Date(format(${column}, "%Y-%m-%d"))`
  if (isGeomColumn(from)) {
    const text = isSfColumn(from) ? `sf::st_as_text(${column}, digits = 17)` : `geos::geos_write_wkt(${column})`
    if (to === 'character') return text
    if (to === 'factor') return `as.factor(${text})`
    throw new Error(`Cannot convert a geometry column to ${to}`)
  }
  // A factor converts to the numbers of its levels, not to the numbers it shows.
  const throughText = isFactorColumn(from) && (to === 'numeric' || to === 'integer')
  return `as.${to}(${throughText ? `as.character(${column})` : column})`
}

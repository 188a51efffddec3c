/*
 * Writes the R statements that reorder, rename, delete or retype a table's columns; it returns
 * strings and runs nothing itself. Column indexes count from 0 and turn into names or 1-based
 * positions through the helpers of table-shape. The classes of the table decide the form of the
 * statement, and outside reordering the active geometry column of an sf object is a case of its
 * own.
 */
import type { ColumnType } from '../column-types'
import { call } from '../r/calls'
import { rStr } from '../r/code'
import { conversion, plainConversion } from '../r/conversion'
import type { Guarded } from '../r/plainest'
import {
  columnAt,
  columnExpression,
  columnSubscript,
  hasOwnName,
  isDataTable,
  isGroupedLayer,
  type TableShape,
} from './table-shape'

/**
 * Where several columns bear the geometry column's name, only the first counts as the geometry.
 */
const isActiveGeometry = (table: TableShape, index: number) =>
  table.columns.findIndex(({ name }) => name === table.sfColumn) === index

/** Columns that the grid has not seen, because they were made in the console, stay and come last. */
export function reorderColumnsCode(table: TableShape, order: readonly number[]): string {
  const { path } = table
  if (order.every((index) => hasOwnName(table, index))) {
    // With columns a, b and an unseen x, order [1, 0] gives c("b", "a"); match() then yields 2, 1,
    // NA, and order() puts the NA last.
    const names = `c(${order.map((index) => columnSubscript(table, index)).join(', ')})`
    return isDataTable(table)
      ? `data.table::setcolorder(${path}, ${names})`
      : `${path} <- ${path}[, order(match(names(${path}), ${names})), drop = FALSE]`
  }
  // One column without a usable name switches the whole order to positions: [2, 0] on four columns
  // gives 3, 1, 2, 4.
  const positions = `union(c(${order.map((index) => `${index + 1}L`).join(', ')}), seq_along(${path}))`
  if (isDataTable(table)) return `${path} <- ${path}[, ${positions}, with = FALSE]`
  // Subsetting would refuse a name that is NA, and tell namesakes apart by renaming them.
  const named = table.columns.some((column) => column.isNameRepaired)
    ? `stats::setNames(${path}, paste(names(${path})))`
    : path
  return `${path} <- stats::setNames(${named}[, ${positions}], names(${path})[${positions}])`
}

export function renameColumnCode(table: TableShape, index: number, name: string): string {
  const { path } = table
  const old = columnSubscript(table, index)
  const rename = isDataTable(table)
    ? `data.table::setnames(${path}, ${old}, ${rStr(name)})`
    : isGroupedLayer(table)
      ? `${path} <- dplyr::rename(${path}, ${rStr(name)} = ${old})`
      : `names(${path})[${hasOwnName(table, index) ? `names(${path}) == ${old}` : old}] <- ${rStr(name)}`
  // Another column must not take the geometry column's name, or the sf object's reference to it
  // would become ambiguous.
  if (!isActiveGeometry(table, index)) {
    if (name === table.sfColumn) throw new Error(`Cannot rename the column: ${rStr(name)} is the geometry column`)
    return rename
  }
  if (table.columns.some((column) => column.name === name)) {
    throw new Error(`Cannot rename the geometry column: there is already a column ${rStr(name)}`)
  }
  // Outside grouped layers, the second statement points the sf object at its geometry under the
  // new name.
  return isGroupedLayer(table) ? rename : `${rename}\nsf::st_geometry(${path}) <- ${rStr(name)}`
}

export function deleteColumnCode(table: TableShape, index: number): string {
  const { path, classes } = table
  const column = columnSubscript(table, index)
  if (isActiveGeometry(table, index)) return `${path} <- sf::st_drop_geometry(${path})`
  // Through `[[`, a data.table would stay keyed, and these grouped, by the column that is gone.
  if (isDataTable(table)) return `${path} <- ${path}[, -${column}]`
  // This goes before the grouped case, which also accepts rowwise sf layers. The path still holds
  // the old table while the right side runs, so group_vars() can list the deleted column and
  // any_of() skips it.
  if (classes.includes('rowwise_df')) {
    const rest = `dplyr::select(dplyr::ungroup(${path}), -${column})`
    return `${path} <- dplyr::rowwise(${rest}, dplyr::any_of(dplyr::group_vars(${path})))`
  }
  if (isGroupedLayer(table)) return `${path} <- dplyr::select(dplyr::ungroup(${path}, ${column}), -${column})`
  return `${path}[[${column}]] <- NULL`
}

export function changeTypeCode(table: TableShape, index: number, type: ColumnType): string {
  const column = columnExpression(table, index)
  const change = `${column} <- ${conversion(column, columnAt(table, index), type)}`
  // Once converted, the column can't serve as the geometry, so the table gives up its sf class.
  return isActiveGeometry(table, index) ? `${change}\n${table.path} <- as.data.frame(${table.path})` : change
}

/** `changeTypeCode`, and plain R beside it where that may give the same. */
export function typeChange(table: TableShape, index: number, type: ColumnType): string | Guarded {
  const [column, from] = [columnExpression(table, index), columnAt(table, index)]
  const guarded = changeTypeCode(table, index, type)
  const plain = plainConversion(column, from, type, table.totalRows)
  if (!plain) return guarded
  // The condition is R code too: it compares the two converted values and assigns neither.
  return {
    guarded,
    plain: `${column} <- ${plain}`,
    condition: call('identical', plain, conversion(column, from, type)),
  }
}

import { isGeosColumn, isListColumn, isSfColumn } from '../column-types'
import { columnExpression, isDataTable, refusesRows, type TableShape } from './table-shape'

// Rows are counted from 0 here and from 1 in the code.

const positionsOf = ({ columns }: TableShape, accepts: (type: string) => boolean) =>
  columns.flatMap(({ type }, index) => (accepts(type) ? [index] : []))

/**
 * Around code that adds one missing value to `column` of `path`: sf fails where the geometries have names. The names
 * wait in a hidden variable, since the user's table may have any other name.
 */
export function keepingNames(path: string, column: string, code: string): string {
  return `${path} <- local({
  .names <- names(${column})
  names(${column}) <- NULL
  ${code.replaceAll('\n', '\n  ')}
  names(${column}) <- c(.names, "")
  ${path}
})`
}

/** Appends one row of missing values, with empty geometries of their column's own type. */
export function appendRowCode(table: TableShape): string {
  const named = table.columns.flatMap(({ storage }, index) => (storage === 'named' ? [index] : []))
  return named.reduce(
    (code, index) => keepingNames(table.path, columnExpression(table, index), code),
    appendToUnnamed(table),
  )
}

function appendToUnnamed(table: TableShape): string {
  const { path } = table
  const sfColumns = positionsOf(table, isSfColumn).map((index) => columnExpression(table, index))
  // An sf column without rows doesn't take NA by assignment either.
  if (refusesRows(table) || (sfColumns.length > 0 && table.totalRows === 0 && !isDataTable(table))) {
    return `${path} <- ${path}[c(seq_len(nrow(${path})), NA), , drop = FALSE]\nrownames(${path}) <- NULL`
  }
  if (refusesGrowth(table)) {
    return `${path} <- ${path}[c(seq_len(nrow(${path})), NA), , drop = FALSE]
rownames(${path}) <- make.unique(replace(rownames(${path}), nrow(${path}), nrow(${path})))
if (all(rownames(${path}) == seq_len(nrow(${path})))) rownames(${path}) <- NULL`
  }
  // A data.table ignores an assignment past its end.
  const append = isDataTable(table) ? `${path} <- rbind(${path}, ${path}[NA_integer_])` : assignPastEnd(table)
  // These two fill a geometry column with NULL or an empty collection, which would change the column's type.
  const toRetype = isDataTable(table) || table.classes.includes('tbl_df') ? sfColumns : []
  return [append, ...toRetype.map((column) => `${column} <- ${column}[c(seq_len(nrow(${path}) - 1L), NA)]`)].join('\n')
}

/** `tapply()` makes an array and `I(scale(x))` an AsIs. */
const MAY_REFUSE_GROWTH = ['matrix', 'array', 'table', 'AsIs', 'POSIXlt']

/**
 * Beside some columns R refuses to assign past the end, and a matrix, such as `scale()` makes, would get as many columns
 * as its table has.
 */
const refusesGrowth = ({ classes, columns }: TableShape) =>
  !classes.includes('tbl_df') &&
  !classes.includes('data.table') &&
  columns.some(
    (column) => column.storage === 'nested' || (MAY_REFUSE_GROWTH.includes(column.type) && !isListColumn(column)),
  )

/** A geos column can't be assigned NA, but grows with the others. */
function assignPastEnd(table: TableShape): string {
  const newRow = (columns: string) => `${table.path}[nrow(${table.path}) + 1L, ${columns}]`
  const others = positionsOf(table, (type) => !isGeosColumn(type))
  if (others.length === table.columns.length) return `${newRow('')} <- NA`
  if (others.length === 0) return `${newRow('1L')} <- list(${columnExpression(table, 0)}[NA_integer_])`
  return `${newRow(`c(${others.map((index) => `${index + 1}L`).join(', ')})`)} <- NA`
}

/** `to` is the row's place after the move. */
export function moveRowCode(table: TableShape, from: number, to: number): string {
  const { path } = table
  // Inside a data.table's brackets, a column may hide the table's own name.
  const count = isDataTable(table) ? '.N' : `nrow(${path})`
  const order = `append(seq_len(${count})[- ${from + 1}L], ${from + 1}L, after = ${to}L)`
  if (isDataTable(table)) return `${path} <- ${path}[${order}]`
  // Row names that only count the rows start anew; those of mtcars are data and move along.
  return `${path} <- ${path}[${order}, , drop = FALSE]
if (is.integer(attr(${path}, "row.names"))) rownames(${path}) <- NULL`
}

export function deleteRowCode(path: string, row: number): string {
  return `${path} <- ${path}[-${row + 1}L, , drop = FALSE]`
}

export function deleteRowsCode(path: string, rows: readonly number[]): string {
  const numbers = rows.toSorted((a, b) => a - b).map((row) => row + 1)
  return `${path} <- ${path}[-c(${numbers.join(',')}), , drop = FALSE]`
}

import type { Column } from '../column-types'
import { rName, rStr } from '../r/code'

/** What has to be known about a table to write R code that changes it. */
export type TableShape = {
  /** The R expression that reaches the table from the global environment. */
  path: string
  /** All of its classes: an sf object can be a tibble or a data.table as well. */
  classes: readonly string[]
  columns: readonly Column[]
  /** The active geometry column of an sf object. */
  sfColumn: string | null
  totalRows: number
}

export const isDataTable = ({ classes }: TableShape) => classes.includes('data.table') && !classes.includes('sf')

/** By dplyr. Not every sf passes such a layer through an assignment: `names<-` and `[<-` can leave a plain table. */
export const isGroupedLayer = ({ classes }: TableShape) =>
  classes.includes('sf') && (classes.includes('grouped_df') || classes.includes('rowwise_df'))

/** What `st_as_sf` makes of a data.table takes no assignment to a row either, nor `:=`. */
export const refusesRows = (table: TableShape) =>
  isGroupedLayer(table) || (table.classes.includes('data.table') && table.classes.includes('sf'))

export function columnAt({ columns }: TableShape, index: number): Column {
  const column = columns[index]
  if (!column) throw new Error(`There is no column ${index + 1}`)
  return column
}

/** False where the name would reach another column, or none: such a column is addressed by its position. */
export function hasOwnName(table: TableShape, index: number): boolean {
  const { name, isNameRepaired } = columnAt(table, index)
  return Boolean(name) && !isNameRepaired && table.columns.every((other, i) => i === index || other.name !== name)
}

/** The column as a subscript: `"price"` or `3L`. */
export function columnSubscript(table: TableShape, index: number): string {
  return hasOwnName(table, index) ? rStr(columnAt(table, index).name) : `${index + 1}L`
}

/** The column as an expression that can be read and assigned to: `df$price` or `df[[3L]]`. */
export function columnExpression(table: TableShape, index: number): string {
  return hasOwnName(table, index)
    ? `${table.path}$${rName(columnAt(table, index).name)}`
    : `${table.path}[[${index + 1}L]]`
}

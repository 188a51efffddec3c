import { COLUMN_TYPES, type SfGeomType } from '@/core/column-types'
import { call, rStrings, tallCall } from '@/core/r/calls'
import { isBareName, rName, rStr } from '@/core/r/code'

export const DATA_KINDS = ['vector', 'matrix', 'data.frame', 'tibble', 'data.table'] as const
export type DataKind = (typeof DATA_KINDS)[number]

export const NEW_COLUMN_TYPES = [...COLUMN_TYPES, 'sf', 'geos'] as const

export type NewColumn = {
  id: string
  name: string
  /** One of `NEW_COLUMN_TYPES`. */
  type: string
  /** R code for the column's values; blank for an empty column. */
  formula: string
  sfGeomType: SfGeomType
  sfCrs: string
  /** The column becomes the active geometry of an sf object. */
  sfSetAsGeom: boolean
}

export const isSpatial = ({ type }: NewColumn) => type === 'sf' || type === 'geos'
export const isTable = (kind: DataKind) => kind !== 'vector' && kind !== 'matrix'

const promotedColumn = (columns: readonly NewColumn[]) => columns.find((c) => c.type === 'sf' && c.sfSetAsGeom)

/** A code, a quoted text or a call is R already; anything else, such as EPSG:4326 or WKT, is a text. */
function crsArgument(typed: string): string {
  const crs = typed.trim()
  if (!crs) return ''
  const isCode = /^(\d+|"([^"\\]|\\.)*"|'([^'\\]|\\.)*'|[A-Za-z.][\w.:]*\(.*\))$/s.test(crs)
  return `, crs = ${isCode ? crs : rStr(crs)}`
}

function values({ type, formula, sfGeomType, sfCrs }: NewColumn, rows: number): string {
  if (formula.trim()) return formula.trim()
  const emptyGeometries = `rep(${rStr(`${sfGeomType} EMPTY`)}, ${rows})`
  switch (type) {
    case 'sf':
      return `sf::st_as_sfc(${emptyGeometries}${crsArgument(sfCrs)})`
    case 'geos':
      return `geos::as_geos_geometry(${emptyGeometries})`
    case 'Date':
      return `as.Date(rep(NA, ${rows}))`
    case 'factor':
      return `factor(rep(NA, ${rows}))`
    default:
      return `${type}(${rows})`
  }
}

const argument = (column: NewColumn, rows: number) => `${rName(column.name)} = ${values(column, rows)}`

/** `data.table()` would take a column of such a name for its own argument, and drop it without a word. */
const DATA_TABLE_OPTIONS = ['key', 'keep.rownames', 'check.names', 'stringsAsFactors']

const vectorType = (column: NewColumn) => (isSpatial(column) ? 'character' : column.type)

const splitSf = (columns: readonly NewColumn[]) => ({
  sf: columns.filter(({ type }) => type === 'sf'),
  others: columns.filter(({ type }) => type !== 'sf'),
})

const STATEMENTS: Record<DataKind, (name: string, rows: number, columns: readonly NewColumn[]) => string[]> = {
  vector: (name, rows, columns) =>
    columns.slice(0, 1).map((column) => `${name} <- ${values({ ...column, type: vectorType(column) }, rows)}`),

  matrix: (name, rows, columns) => [
    `${name} <- matrix(NA, nrow = ${rows}, ncol = ${columns.length})`,
    `colnames(${name}) <- ${rStrings(columns.map((column) => column.name))}`,
    ...columns.flatMap(({ formula }, i) => (formula.trim() ? `${name}[, ${i + 1}] <- ${formula.trim()}` : [])),
  ],

  tibble(name, rows, columns) {
    const args = columns.map((column) => argument(column, rows))
    return [`${name} <- ${tallCall('tibble::tibble', ...args)}`]
  },

  'data.frame'(name, rows, columns) {
    const { sf, others } = splitSf(columns)
    const args = others.length > 0 ? others.map((column) => argument(column, rows)) : [`row.names = seq_len(${rows})`]
    // R would turn `my col` into my.col.
    if (others.some((column) => !isBareName(column.name))) args.push('check.names = FALSE')
    return [
      `${name} <- ${tallCall('data.frame', ...args, 'stringsAsFactors = FALSE')}`,
      ...sf.map((column) => `${name}$${rName(column.name)} <- ${values(column, rows)}`),
    ]
  },

  'data.table'(name, rows, columns) {
    const { sf, others } = splitSf(columns)
    const args = others.map((column) => argument(column, rows))
    // A data.table without columns has no rows either, so the geometries need columns to replace.
    const standIns = sf.map((column) => `${rName(column.name)} = rep(NA, ${rows})`)
    const listed = (fn: string) => (others.length > 0 ? tallCall(fn, ...args) : call(fn, ...standIns))
    return [
      columns.some((column) => DATA_TABLE_OPTIONS.includes(column.name))
        ? `${name} <- data.table::as.data.table(${listed('list')})`
        : `${name} <- ${listed('data.table::data.table')}`,
      ...sf.map((column) => `${name}[, ${rName(column.name)} := ${values(column, rows)}]`),
    ]
  },
}

/** The R code that makes the object. The variable name and the formulas are R code themselves. */
export function buildCode(variable: string, rows: number, columns: readonly NewColumn[], kind: DataKind): string {
  const name = variable.trim()
  const statements = STATEMENTS[kind](name, rows, columns)
  const promoted = isTable(kind) && promotedColumn(columns)
  if (promoted) {
    const asSf = `sf::st_sf(${name}, sf_column_name = ${rStr(promoted.name)})`
    statements.push(`${name} <- ${kind === 'data.table' ? `sf::st_as_sf(${name})` : asSf}`)
  }
  return statements.join('\n')
}

/** The class of the object that `buildCode` makes. */
export function createdClass(columns: readonly NewColumn[], kind: DataKind): string {
  if (kind === 'vector' && columns[0]) return vectorType(columns[0])
  if (isTable(kind) && promotedColumn(columns)) return 'sf'
  return kind === 'tibble' ? 'tbl_df' : kind
}

/*
 * Turns the add-column form into R code, and also writes the code for a new matrix column and for
 * turning a vector into a table. A form is first checked and given its final column name, then
 * becomes one assignment, followed by the lines that make the table an sf object if that was asked
 * for. Nothing is run here: callers get text, with the name and type of the result.
 */
import { NA_TYPE, type PlainType, type SfGeomType } from '../column-types'
import { rName, rStr } from '../r/code'
import { isDataTable, type TableShape } from './table-shape'

export const AGR_CHOICES = ['NA', 'constant', 'aggregate', 'identity'] as const

/** The form of the add-column dialog, as typed. */
export type ColumnForm = {
  colName: string
  colType: PlainType
  spatialLib: 'sf' | 'geos' | null
  geomType: SfGeomType
  convertToSf: boolean
  crs: string
  geomColAlias: string
  precision: string
  agr: (typeof AGR_CHOICES)[number]
  formula: string
}

export const emptyColumnForm = (crs: string): ColumnForm => ({
  colName: '',
  colType: 'character',
  spatialLib: null,
  geomType: 'POINT',
  convertToSf: false,
  crs,
  geomColAlias: '',
  precision: '',
  agr: 'NA',
  formula: '',
})

export type NewColumn = { code: string; name: string; type: string; formula: string | null }

/** Throws, in words for the dialog's error line, when the form has no name or would wipe a column. */
export function newColumn(table: TableShape, form: ColumnForm): NewColumn {
  const exists = (name: string) => table.columns.some((column) => column.name === name)
  const typedName = form.colName.trim()
  if (!typedName) throw new Error('Column name is required')

  const converts = form.spatialLib === 'sf' && form.convertToSf
  // With name "g" and alias "shape", the new column is `shape`. If the table already has a
  // `shape`, the new column is `g`, and `shape` becomes the active geometry.
  const geometryName = (converts && form.geomColAlias.trim()) || typedName
  // The geometry column of an sf object must exist, so a name that no column has is the new column's.
  const name = exists(geometryName) ? typedName : geometryName
  const formula = form.formula.trim() || null
  // Only a formula may write over a column, since without one its values would all become missing
  // or empty.
  if (formula === null && exists(name)) {
    throw new Error(`A column named ${rStr(name)} already exists. Give a formula to replace its values.`)
  }

  // The assignment comes first, because `st_sf` names a geometry column that must already be in
  // the table.
  const lines = [
    assignment(table, form, rName(name), formula),
    ...(converts ? toSf(table.path, form, geometryName) : []),
  ]
  // Taken from the form, not from what the formula yields.
  const type = form.spatialLib ? { sf: `sfc_${form.geomType}`, geos: 'geos_geometry' }[form.spatialLib] : form.colType
  return { code: lines.join('\n'), name, type, formula }
}

function assignment(table: TableShape, form: ColumnForm, symbol: string, formula: string | null): string {
  const { path } = table
  // Only plain columns use `:=`; a spatial column of a data.table is assigned with `$` like any
  // other.
  if (form.spatialLib === null && isDataTable(table)) {
    // Inside the brackets, a column may hide the table's own name.
    return `${path}[, ${symbol} := ${formula ?? `rep(${NA_TYPE[form.colType]}, .N)`}]`
  }
  // `with` lets the formula name columns directly, so `n * 2` reads the column `n`.
  return `${path}$${symbol} <- ${formula === null ? emptyValues(path, form) : `with(${path}, ${formula})`}`
}

function emptyValues(path: string, form: ColumnForm): string {
  if (form.spatialLib === null) return missingValues(path, form.colType)
  const texts = `rep("${form.geomType} EMPTY", nrow(${path}))`
  if (form.spatialLib === 'geos') return `geos::as_geos_geometry(${texts})`
  const crs = form.crs.trim()
  // Digits go in as a number, `crs = 4326`, and other text such as EPSG:3857 as a quoted string. A
  // blank one leaves the argument empty, which R treats as not given.
  return `sf::st_as_sfc(${texts}, crs = ${/^\d*$/.test(crs) ? crs : rStr(crs)})`
}

function toSf(path: string, form: ColumnForm, geometryName: string): string[] {
  const lines = [`${path} <- sf::st_sf(${path}, sf_column_name = ${rStr(geometryName)})`]
  const precision = form.precision.trim()
  // Blank and 0 both mean that no precision line is written.
  if (precision !== '' && precision !== '0') lines.push(`${path} <- sf::st_set_precision(${path}, ${precision})`)
  if (form.agr !== 'NA') lines.push(`sf::st_agr(${path}) <- "${form.agr}"`)
  return lines
}

const missingValues = (path: string, type: PlainType) => `rep(${NA_TYPE[type]}, nrow(${path}))`

export function matrixColumnCode(path: string, type: PlainType): string {
  return `${path} <- cbind(${path}, ${missingValues(path, type)})`
}

export const CONVERT_TARGETS = ['matrix', 'data.frame', 'data.table', 'tibble'] as const
export type ConvertTarget = (typeof CONVERT_TARGETS)[number]

export function vectorConversion(path: string, target: ConvertTarget): { code: string; newClass: string } {
  const value = {
    matrix: `as.matrix(${path})`,
    'data.frame': `data.frame(value = ${path})`,
    'data.table': `data.table::data.table(value = ${path})`,
    tibble: `tibble::tibble(value = ${path})`,
  }[target]
  // A tibble is known by its class `tbl_df`, while the other targets share their name with their
  // class.
  return { code: `${path} <- ${value}`, newClass: target === 'tibble' ? 'tbl_df' : target }
}

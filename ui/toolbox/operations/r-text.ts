/** How the values of a form are written into R code. */
import { isDecimal } from '@/core/decimal'
import { rName, rStr } from '@/core/r/code'
import type { DatasetMeta, MetaByField, ToolValues } from '../model'

/** The pieces of a comma-separated text. As in a CSV file, a piece in double quotes may hold commas. */
export const cols = (text = '') =>
  [...text.matchAll(/\s*"((?:[^"]|"")*)"\s*(?=,|$)|[^,]+/g)]
    .map(([piece, quoted]) => quoted?.replaceAll('""', '"') ?? piece.trim())
    .filter(Boolean)

/** The text that `cols` reads as these names. */
export const joinCols = (names: readonly string[]) =>
  names.map((name) => (/[,"]|^\s|\s$/.test(name) ? `"${name.replaceAll('"', '""')}"` : name)).join(', ')

export const selectCols = (text?: string) => cols(text).map(rName).join(', ')

/** A number that stands in code as typed. */
export const isBareNumber = (text: string) => isDecimal(text) && !text.startsWith('+')

const CONSTANTS = ['TRUE', 'FALSE', 'NA', 'NULL', 'NaN', 'Inf', '-Inf']

/** A typed value: numbers and R's constants bare, anything else as a string. */
export function rVal(typed: string): string {
  const text = typed.trim()
  return isBareNumber(text) || CONSTANTS.includes(text) ? text : rStr(text)
}

/** A number as typed, or the fallback. */
export function num(typed: string | undefined, fallback: number): string {
  const text = typed?.trim() ?? ''
  return isBareNumber(text) ? text : String(fallback)
}

export const localBlock = (...lines: string[]) => `local({\n  ${lines.join('\n  ')}\n})`

/** The R expression for a dataset field. A database table is read into memory, where every tool can work on it. */
export function dsRef(values: ToolValues, meta: MetaByField, field = 'ds', fallback = 'data'): string {
  const known = meta[field]
  if (!known) return values[field] || fallback
  if (known.materializedAs) return rName(known.materializedAs)
  return known.isDbTbl ? `tvik_collect(${known.path})` : known.path
}

export const maybeLinearize = (expression: string, values: ToolValues) =>
  values.linearize === 'true' ? `tervik_linearize(${expression})` : expression

export const dsRefL = (values: ToolValues, meta: MetaByField, field: string, fallback: string) =>
  maybeLinearize(dsRef(values, meta, field, fallback), values)

/** Whether both are known to be in one reference system. */
export const shareCrs = (a: DatasetMeta | undefined, b: DatasetMeta | undefined) =>
  a?.crs?.startsWith('EPSG:') === true && a.crs === b?.crs

/** The second table of a join or bind. Two layers would bring two geometries, so it leaves its own behind. */
export function secondTable(values: ToolValues, meta: MetaByField, first: string, second: string, fallback: string) {
  const table = dsRef(values, meta, second, fallback)
  return meta[first]?.cls === 'sf' && meta[second]?.cls === 'sf' ? `sf::st_drop_geometry(${table})` : table
}

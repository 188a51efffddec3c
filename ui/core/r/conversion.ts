import { type Column, type ColumnType, isFactorColumn, isGeomColumn, isNumberColumn, isSfColumn } from '../column-types'
import { call } from './calls'
import { rStr } from './code'

type Target = ColumnType | 'POSIXct'

/** Types whose texts R writes in full. It shortens the number 100000 to "1e+05". */
const WRITTEN_IN_FULL = ['character', 'factor', 'ordered', 'logical', 'Date', 'POSIXct']

/** Whether R's own `as.…` keeps every value. */
function keepsValues(from: string, to: Target): boolean {
  if (to === 'character' || to === 'factor') return WRITTEN_IN_FULL.includes(from)
  return from === 'logical' || from === 'integer' || (isNumberColumn(from) && to !== 'integer')
}

/**
 * One expression that gives `column` (R code) another type. It assigns nothing, so it also stands inside `mutate`.
 * R refuses a value that it can't read, unless `unreadable` is to take its place. Throws where a geometry would become a
 * number or the like: R answers that with NAs.
 */
export function conversion(
  column: string,
  { type: from, storage }: Pick<Column, 'type' | 'storage'>,
  to: Target,
  unreadable?: 'NA',
): string {
  if (storage === 'nested') throw new Error(`Cannot convert ${column} to ${to}: it has columns of its own`)
  if (isGeomColumn(from)) {
    const text = isSfColumn(from) ? `sf::st_as_text(${column}, digits = 17)` : `geos::geos_write_wkt(${column})`
    if (to === 'character') return text
    if (to === 'factor') return `as.factor(${text})`
    throw new Error(`Cannot convert a geometry column to ${to}`)
  }
  if (keepsValues(from, to)) return `as.${to}(${column})`
  return call('tervik_convert', column, rStr(to), unreadable && `unreadable = ${unreadable}`)
}

/** With more, R would be kept for seconds: it reads dates and times slowly, and the toolbox's preview asks too. */
const MOST_ROWS_TRIED = 100_000

/**
 * What may give the same in base R alone, to be tried against `conversion`; nothing where that needs no trial. A factor
 * would give the numbers of its levels. A long integer stays guarded: R shows it as a tiny fraction until its package is
 * loaded.
 */
export function plainConversion(
  column: string,
  { type: from }: Pick<Column, 'type'>,
  to: Target,
  totalRows: number | null | undefined,
): string | undefined {
  if (isGeomColumn(from) || keepsValues(from, to) || from === 'integer64') return undefined
  if ((totalRows ?? 0) > MOST_ROWS_TRIED) return undefined
  return `as.${to}(${isFactorColumn(from) ? `as.character(${column})` : column})`
}

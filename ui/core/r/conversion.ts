import { type Column, type ColumnType, isFactorColumn, isGeomColumn, isSfColumn } from '../column-types'

// as.Date() alone reads "25/12/2021" as a day of the year 25.
const asDated = (type: 'Date' | 'POSIXct') => String.raw`(function(x) {
  odd <- if (is.character(x) || is.factor(x)) grep("^\\s*([0-9]{4}[-/]|$)", x[!is.na(x)], value = TRUE, invert = TRUE)
  if (length(odd) > 0) stop('"', odd[1], '" is not a date with a four-digit year first, like 2021-12-25', call. = FALSE)
  as.${type}(x)
})`

/**
 * One expression that gives `column` (R code) another type. It needs nothing of our server and assigns nothing, so it
 * also stands inside `mutate`. Throws where a geometry would become a number or the like: R answers that with NAs.
 */
export function conversion(
  column: string,
  { type: from, storage }: Pick<Column, 'type' | 'storage'>,
  to: ColumnType | 'POSIXct',
): string {
  if (storage === 'nested') throw new Error(`Cannot convert ${column} to ${to}: it has columns of its own`)
  if (isGeomColumn(from)) {
    const text = isSfColumn(from) ? `sf::st_as_text(${column}, digits = 17)` : `geos::geos_write_wkt(${column})`
    if (to === 'character') return text
    if (to === 'factor') return `as.factor(${text})`
    throw new Error(`Cannot convert a geometry column to ${to}`)
  }
  // Of a time, R would take the day in UTC, not the one that is shown.
  if (to === 'Date' && from === 'POSIXct') return `as.Date(format(${column}, "%Y-%m-%d"))`
  if (to === 'Date' || to === 'POSIXct') return `${asDated(to)}(${column})`
  // A factor converts to the numbers of its levels, not to the numbers it shows.
  const throughText = isFactorColumn(from) && (to === 'numeric' || to === 'integer')
  return `as.${to}(${throughText ? `as.character(${column})` : column})`
}

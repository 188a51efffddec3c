/** The script that reads a file and then drops, converts, fills and adds columns. */

import type { ColumnType } from '@/core/column-types'
import { rVector } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import { conversion } from '@/core/r/conversion'
import { FORMATS, type LoadFormat, type LoadOptions } from './formats'

export type LoadColumn = {
  name: string
  type: ColumnType
  /** As the preview reported it. */
  originalType: ColumnType
  formula: string
  include: boolean
  isGeometry: boolean
}

export type AddedColumn = { id: string; name: string; type: ColumnType; formula: string }

export type LoadRequest = {
  varName: string
  filePath: string
  format: LoadFormat
  options: LoadOptions
  /** Empty without a preview. */
  columns: readonly LoadColumn[]
  newColumns: readonly AddedColumn[]
}

function reprojection(x: string, format: LoadFormat, crs: string): string[] {
  const isCode = /^\d+$/.test(crs)
  const { kind } = FORMATS[format]
  if (crs && kind === 'spatial') return [`${x} <- tervik_transform(${x}, ${isCode ? crs : rStr(crs)})`]
  if (crs && kind === 'raster') return [`${x} <- tervik_project_raster(${x}, ${rStr(isCode ? `EPSG:${crs}` : crs)})`]
  return []
}

/** Read as a number first, "02134" would lose its zero, and "20200102" would be taken for a count of days. */
const MADE_FROM_TEXT: readonly ColumnType[] = ['character', 'factor', 'Date']

/** For numbers that were read as text: `as.factor` would put "10" before "2", and make a level of the empty cells. */
const factorInValueOrder = (text: string) =>
  `factor(${text}, levels = unique(${text}[order(type.convert(${text}, as.is = TRUE))]), exclude = c(NA, ""))`

/** Whoever separates columns by semicolons writes decimals with a comma, and may part thousands by points. */
function withDecimalPoint(numbers: string, hasThousands = false) {
  const plain = hasThousands ? `gsub(".", "", ${numbers}, fixed = TRUE)` : numbers
  return `sub(",", ".", ${plain}, fixed = TRUE)`
}

export function buildLoadCode({ varName, filePath, format, options, columns, newColumns }: LoadRequest): string {
  const x = rName(varName)
  const column = (name: string) => `${x}$${rName(name)}`
  const computed = (formula: string) => formula.trim() && `with(${x}, ${formula.trim()})`

  const excluded = columns.filter(({ include }) => !include).map(({ name }) => rStr(name))
  const kept = columns.filter(({ include }) => include)
  const cast = kept.filter(({ isGeometry, type, originalType }) => !isGeometry && type !== originalType)
  const isReadAsText = ({ type, originalType }: LoadColumn) =>
    FORMATS[format].kind === 'tabular' && originalType !== 'character' && MADE_FROM_TEXT.includes(type)
  const textColumns = cast.filter(isReadAsText).map(({ name }) => name)
  const hasDecimalCommas = ['csv', 'txt'].includes(format) && options.delimiter === ';'
  const converted = (each: LoadColumn) => {
    const values = column(each.name)
    if (isReadAsText(each) && each.type === 'factor') return factorInValueOrder(values)
    const type = isReadAsText(each) ? 'character' : each.originalType
    // The file remains, so an "n/a" among the numbers may become NA.
    const mayLose = ['character', 'factor'].includes(type) && !MADE_FROM_TEXT.includes(each.type)
    if (hasDecimalCommas && type === 'character' && ['numeric', 'integer'].includes(each.type)) {
      return `as.${each.type}(${withDecimalPoint(values, options.layout?.thousands?.includes(each.name))})`
    }
    return mayLose ? `as.${each.type}(as.character(${values}))` : conversion(values, { type }, each.type)
  }

  return [
    `${x} <- ${FORMATS[format].read(rStr(filePath.replaceAll('\\', '/')), options, textColumns)}`,
    ...reprojection(x, format, options.crsOverride.trim()),
    ...(excluded.length > 0 ? [`${x} <- ${x}[, !names(${x}) %in% ${rVector(excluded)}, drop = FALSE]`] : []),
    ...cast.map((each) => `${column(each.name)} <- ${converted(each)}`),
    ...kept
      .filter(({ formula }) => formula.trim())
      .map(({ name, formula }) => `${column(name)} <- ${computed(formula)}`),
    ...newColumns
      .filter(({ name }) => name.trim())
      .map(
        ({ name, type, formula }) =>
          `${column(name.trim())} <- ${computed(formula) || `rep(as.${type}(NA), nrow(${x}))`}`,
      ),
  ].join('\n')
}

import { rStr } from '@/core/r/code'
import { isFactorColumn } from '../column-types'
import { columnAt, columnExpression, columnSubscript, isSfDataTable, type TableShape } from './table-shape'

const NUMBER = String.raw`(?:(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?|0x[\da-f]+)`
const NUMBER_LITERAL = new RegExp(`^(?:[+-]?${NUMBER}|(?:[+-]?${NUMBER} *[+-] *|[+-])?${NUMBER}i)$`, 'i')
const OTHER_LITERAL = /^(?:TRUE|FALSE|T|F|NaN|[+-]?Inf|[+-]?\d+L)$/

const isTextType = (type: string) => type === 'character' || isFactorColumn(type)

/** An emptied cell and the two letters NA are R's missing value; so are blanks, where they can't be text. */
export function isMissingValue(type: string, text: string): boolean {
  const value = isTextType(type) ? text : text.trim()
  return value === '' || value === 'NA'
}

/**
 * The R value of `text` typed into a cell of a column of that type. `column` is the R expression of the column,
 * whose time zone a typed time is meant in. Outside text columns what is typed is R code, so `1/3` works.
 */
export function cellValueCode(type: string, text: string, column: string): string {
  if (isMissingValue(type, text)) return 'NA'
  if (isTextType(type)) return rStr(text)
  const isCall = text.includes('(')
  if (!isCall && (type === 'Date' || type === 'IDate')) return `as.Date(${rStr(text.trim())})`
  if (!isCall && (type === 'POSIXct' || type === 'POSIXlt')) {
    return `as.POSIXct(${rStr(text.trim())}, tz = c(attr(${column}, "tzone"), "")[1])`
  }
  return text
}

export type TypedValue = {
  text: string
  /** The text is known to stand in another cell of the column, so a factor has it as a level. */
  seen?: boolean
}

function assignmentCode(target: string, column: string, type: string, { text, seen }: TypedValue): string {
  const value = cellValueCode(type, text, column)
  const assignment = `${target} <- ${value}`
  if (!isFactorColumn(type) || seen || isMissingValue(type, text)) return assignment
  // Without the level, R would replace the old value by NA.
  return `levels(${column}) <- union(levels(${column}), ${value})\n${assignment}`
}

/** Rows and columns are counted from 0. */
export function tableCellCode(table: TableShape, row: number, column: number, value: TypedValue): string {
  const values = columnExpression(table, column)
  const target = isSfDataTable(table)
    ? `${values}[${row + 1}]`
    : `${table.path}[${row + 1}, ${columnSubscript(table, column)}]`
  return assignmentCode(target, values, columnAt(table, column).type, value)
}

export function vectorCellCode(path: string, type: string, index: number, value: TypedValue): string {
  return assignmentCode(`${path}[${index + 1}]`, path, type, value)
}

/** Throws for text in a matrix that isn't one of text: R would turn every other cell into text too. */
export function matrixCellCode(path: string, type: string, row: number, column: number, text: string): string {
  const literal = text.trim()
  const fits =
    isTextType(type) || isMissingValue(type, text) || NUMBER_LITERAL.test(literal) || OTHER_LITERAL.test(literal)
  if (!fits) throw new Error(`Cannot put the text ${rStr(text)} into a matrix of type ${type}`)
  return `${path}[${row + 1}, ${column + 1}] <- ${cellValueCode(type, text, path)}`
}

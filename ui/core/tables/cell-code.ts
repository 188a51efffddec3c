import { isFactorColumn, isListColumn } from '../column-types'
import { DECIMAL } from '../decimal'
import { rStr } from '../r/code'
import { TIME_READERS } from '../r/time-values'
import { columnAt, columnExpression, columnSubscript, refusesRows, type TableShape } from './table-shape'

const NUMBER = `(?:${DECIMAL}|0x[\\da-f]+)`
const NUMBER_LITERAL = new RegExp(`^(?:[+-]?${NUMBER}|(?:[+-]?${NUMBER} *[+-] *|[+-])?${NUMBER}i)$`, 'i')
const OTHER_LITERAL = /^(?:TRUE|FALSE|T|F|NaN|[+-]?Inf|[+-]?\d+L)$/

const isTextType = (type: string) => type === 'character' || isFactorColumn(type)

/** An emptied cell and the two letters NA are R's missing value; so are blanks, where they can't be text. */
export function isMissingValue(type: string, text: string): boolean {
  const value = isTextType(type) ? text : text.trim()
  return value === '' || value === 'NA'
}

const isCall = (text: string) => text.includes('(')

/**
 * The R value of `text` typed into a cell of a column of that type. `column` is the R expression of the column,
 * whose time zone a typed time is meant in. Outside text columns what is typed is R code, so `1/3` works.
 */
export function cellValueCode(type: string, text: string, column: string): string {
  if (isMissingValue(type, text)) return 'NA'
  if (isTextType(type)) return rStr(text)
  const value = text.trim()
  if (/^[+-]?\d+$/.test(value)) {
    // A bare whole number is a double: it would change the type of the whole column, or lose its last digits.
    if (type === 'integer' && Math.abs(Number(value)) < 2 ** 31) return `${value}L`
    if (type === 'integer64') return `bit64::as.integer64(${rStr(value)})`
  }
  return isCall(text) ? text : (TIME_READERS[type]?.(value, column) ?? text)
}

const DAY = String.raw`\d{4}([-/])\d\d?\1\d\d?`
const CLOCK = String.raw`(?:[01]?\d|2[0-3]):[0-5]?\d(?::[0-5]?\d(?:\.\d+)?)?`
const DATE_FORM = { pattern: new RegExp(`^${DAY}$`), words: 'a date of the form YYYY-MM-DD' }
const TIME_FORM = {
  pattern: new RegExp(`^${DAY}(?:[ T]${CLOCK})?$`),
  words: 'a time of the form YYYY-MM-DD HH:MM:SS',
}
const FORMS: Record<string, typeof DATE_FORM> = {
  Date: DATE_FORM,
  IDate: DATE_FORM,
  POSIXct: TIME_FORM,
  POSIXlt: TIME_FORM,
}

/** R would read 01/02/2020 as a day of the year 1, and drop a time or a zone that it doesn't understand. */
export function checkForm(type: string, text: string) {
  const form = FORMS[type]
  if (!form || isCall(text) || isMissingValue(type, text) || form.pattern.test(text.trim())) return
  throw new Error(`${rStr(text)} is not ${form.words}`)
}

export type TypedValue = {
  text: string
  /** The text is known to stand in another cell of the column, so a factor has it as a level. */
  seen?: boolean
}

function assignmentCode(target: string, column: string, type: string, { text, seen }: TypedValue): string {
  checkForm(type, text)
  const value = cellValueCode(type, text, column)
  const assignment = `${target} <- ${value}`
  if (!isFactorColumn(type) || seen || isMissingValue(type, text)) return assignment
  // Without the level, R would replace the old value by NA.
  return `levels(${column}) <- union(levels(${column}), ${value})\n${assignment}`
}

/** Their cells show a bare number, which a tibble takes only through the column itself. */
const MEASURES = ['units', 'difftime']

/** Such a cell is written as `df$price[3]`, since the table refuses `df[3, "price"]`. */
export const isWrittenThroughColumn = (table: TableShape, type: string) =>
  refusesRows(table) || (table.classes.includes('tbl_df') && MEASURES.includes(type))

/** Rows and columns are counted from 0. Throws for a cell that stands for several values. */
export function tableCellCode(table: TableShape, row: number, index: number, value: TypedValue): string {
  const column = columnAt(table, index)
  const values = columnExpression(table, index)
  if (column.storage === 'nested') throw new Error(`Cannot edit ${values} in the grid: it has columns of its own`)
  if (isListColumn(column)) return listElementCode(values, row, value.text)

  const holdsText = column.storage === 'character' || column.storage === 'factor'
  const type = (holdsText && column.storage) || column.type
  const throughColumn = isWrittenThroughColumn(table, type)
  const target = throughColumn ? `${values}[${row + 1}]` : `${table.path}[${row + 1}, ${columnSubscript(table, index)}]`
  return assignmentCode(target, values, type, value)
}

/**
 * Assigned directly, NULL would take the element out and move all later ones up a row. The inner brackets make
 * an error of `1, 2`, of which R would keep the 1.
 */
function listElementCode(list: string, row: number, text: string): string {
  return `${list}[${row + 1}] <- list((${cellValueCode('list', text, list)}))`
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

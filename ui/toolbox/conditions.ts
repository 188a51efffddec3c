/** Row conditions and sort columns: their records, which fields hold as JSON text, and their R code. */
import { isFactorColumn, isNumberColumn } from '@/core/column-types'
import type { ColumnDescriptor } from '@/core/pickers/columns'
import { rBool } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import { TIME_READERS } from '@/core/r/time-values'
import { cols, isBareNumber, rVal } from './operations/r-text'

export type FilterCondition = {
  col: string
  op: string
  rhsType: 'value' | 'column' | 'set' | 'none'
  rhsCol: string
  rhsVal: string
  /** How it joins the conditions before it. */
  joinOp: 'AND' | 'OR'
}
export type ArrangeColumn = { col: string; dir: 'asc' | 'desc' }

export const DEFAULT_CONDITION: FilterCondition = {
  col: '',
  op: '==',
  rhsType: 'value',
  rhsCol: '',
  rhsVal: '',
  joinOp: 'AND',
}
export const DEFAULT_ARRANGE_COLUMN: ArrangeColumn = { col: '', dir: 'asc' }

/** Text that is no JSON list reads as the empty list. */
export function readList<Item>(text: string | undefined, blank: Item): Item[] {
  try {
    const list: unknown = JSON.parse(text ?? '')
    return Array.isArray(list) ? list.map((item) => ({ ...blank, ...item })) : []
  } catch {
    return []
  }
}

type Rhs = 'value-or-column' | 'set' | 'value' | 'none'
type Operator = { value: string; label: string; group: string; rhs: Rhs }

const group = (name: string, rhs: Rhs, labels: Record<string, string>): Operator[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label, group: name, rhs }))

const NA_TESTS = ['is.na', '!is.na', 'is.null', '!is.null', 'is.nan', 'is.finite', 'is.infinite']

export const FILTER_OPERATORS: readonly Operator[] = [
  ...group('Comparison', 'value-or-column', {
    '==': '== equal to',
    '!=': '!= not equal to',
    '>': '> greater than',
    '>=': '>= greater or equal',
    '<': '< less than',
    '<=': '<= less or equal',
  }),
  ...group('Membership', 'set', { '%in%': '%in% in set' }),
  ...group('NA / Special', 'none', Object.fromEntries(NA_TESTS.map((test) => [test, test]))),
  ...group('String / Pattern', 'value', {
    grepl: 'grepl (regex)',
    grepl_i: 'grepl (ignore case)',
    startsWith: 'startsWith',
    endsWith: 'endsWith',
    nchar_gt: 'nchar > (length > N)',
  }),
]

const TOOLBOX_ONLY = [...NA_TESTS.slice(2), 'nchar_gt']
export const QUERY_OPERATORS = FILTER_OPERATORS.filter(({ value }) => !TOOLBOX_ONLY.includes(value))

export const getOpRhs = (op: string): Rhs =>
  FILTER_OPERATORS.find(({ value }) => value === op)?.rhs ?? 'value-or-column'

/** What was typed or chosen on the right survives into the next operator. */
export function withOperator(condition: FilterCondition, op: string): FilterCondition {
  const rhs = getOpRhs(op)
  const keepsColumn = condition.rhsType === 'column' ? 'column' : 'value'
  return { ...condition, op, rhsType: rhs === 'value-or-column' ? keepsColumn : rhs }
}

const DATE = /^\d{4}[-/]\d\d?[-/]\d\d?([ T]\d\d?:\d\d(:\d\d(\.\d+)?)?)?$/
const TIME = /^\d\d?:\d\d(:\d\d(\.\d+)?)?$/

const holdsNumbers = (type: string) => isNumberColumn(type) || ['integer64', 'units', 'difftime'].includes(type)
const isNumber = (text: string) => isBareNumber(text) || /^(-?Inf|NaN|TRUE|FALSE)$/.test(text)
/** Such as 100,000 or 60,5: text to R, but hardly to whoever typed it. */
const isNumberWithCommas = (text: string) => /^-?\d+(,\d+)+(\.\d+)?$/.test(text)

/** What a value must look like for a column of that type, or null when it does. */
function expected(type: string, text: string): string | null {
  if (type === 'logical') return /^(TRUE|FALSE|[TF01])$/i.test(text) ? null : 'TRUE or FALSE'
  if (/Date|POSIX/.test(type)) {
    return DATE.test(text) ? null : `a date like 2021-12-25${type.startsWith('POSIX') ? ' 14:30' : ''}`
  }
  if (type in TIME_READERS) return TIME.test(text) ? null : 'a time like 14:30'
  if (type === 'integer64') return /^(-?\d+|TRUE|FALSE)$/.test(text) ? null : 'a whole number like 1200'
  const isRight = holdsNumbers(type) ? isNumber(text) : !isNumberWithCommas(text)
  return isRight ? null : 'a number like 1200 or 12.5'
}

function misfit(type: string, text: string, column: string): string | undefined {
  const example = expected(type, text)
  return example ? `Compare ${column} with ${example}.` : undefined
}

/**
 * A typed value as what the column holds. Left to R, a time would be meant in the machine's zone and not the column's,
 * a set would hold no date, 2021 would be a day of 1975, and numbers would be compared as texts with "1,200".
 */
function valueCode(typed: string, type: string, column: string): string {
  const text = typed.trim().replace(/^\+(?=[\d.])/, '')
  if (text === 'NA' || text === '') return rVal(text)
  const refusal = misfit(type, text, column)
  if (refusal) throw new Error(refusal)
  if (type === 'logical') return rBool(/^[T1]/i.test(text))
  if (type === 'integer64') return `bit64::as.integer64(${/\d/.test(text) ? rStr(text) : text})`
  return TIME_READERS[type]?.(text, column) ?? rVal(text)
}

/** The numbers in texts. Beside a year, 2021-03-27 counts as 2021.03: a date is no number, and would never be found. */
function numbersIn(texts: string, comparedWith: string): string {
  const isYear = /^(1[5-9]|20)\d\d$/.test(comparedWith)
  return `as.numeric(${isYear ? String.raw`sub("^(\\d{4})[-/](\\d+).*", "\\1.\\2", ${texts})` : texts})`
}

function buildFilterExpr({ col, op, rhsType, rhsCol, rhsVal }: FilterCondition, type = 'unknown'): string {
  const column = rName(col)
  const asText = type === 'character' || type === 'unknown' ? column : `as.character(${column})`
  // Against text, R would read 01234 as "1234".
  const holdsText = type === 'character' || isFactorColumn(type)
  const exact = (text: string) => (holdsText && text !== 'NA' ? rStr(text) : valueCode(text, type, column))
  // A bare number is meant in the column's own unit.
  const left = type === 'units' ? `as.numeric(${column})` : column
  const equals = (text: string) => (text === 'NA' ? `is.na(${column})` : `${left} == ${exact(text)}`)

  if (NA_TESTS.includes(op)) return `${op}(${column})`
  switch (op) {
    case 'grepl':
    case 'grepl_i':
      return `grepl(${rStr(rhsVal)}, ${column}, ignore.case = ${op === 'grepl' ? 'FALSE' : 'TRUE'})`
    case 'startsWith':
    case 'endsWith':
      return `${op}(${asText}, ${rStr(rhsVal)})`
    case 'nchar_gt':
      return `nchar(${asText}) > ${valueCode(rhsVal || '0', 'integer', column)}`
    case '%in%': {
      const values = cols(rhsVal)
      // In 100,050 the comma parts two values here, but was hardly meant to.
      if (holdsNumbers(type) && values.some((value) => /^0\d/.test(value))) valueCode(rhsVal, type, column)
      // R would find the NAs of such a column for a zero, and nothing for a bare number.
      if (type === 'integer64') return values.map(equals).join(' | ') || 'FALSE'
      return `${left} %in% c(${values.map(exact).join(', ')})`
    }
  }
  if (rhsType === 'column') return `${column} ${op} ${rName(rhsCol)}`
  if (op !== '==' && op !== '!=') {
    const value = valueCode(rhsVal, type, column)
    // As text, 9 comes after 100, and a number between two levels has no place.
    if (holdsText && isBareNumber(value)) return `${numbersIn(asText, value)} ${op} ${value}`
    return `${type === 'factor' ? asText : left} ${op} ${value}`
  }
  const text = rhsVal.trim()
  if (op === '==') return equals(text)
  return text === 'NA' ? `!is.na(${column})` : `${left} != ${exact(text)}`
}

const begun = (text: string | undefined) => readList(text, DEFAULT_CONDITION).filter(({ col, op }) => col && op)

const typeIn = (columns: readonly ColumnDescriptor[], column: string) =>
  columns.find(({ name }) => name === column)?.type

function missingIn({ col, op, rhsType, rhsCol, rhsVal }: FilterCondition, type = 'unknown'): string | undefined {
  if (getOpRhs(op) !== 'value-or-column') return undefined
  if (rhsType === 'column') return rhsCol ? undefined : `Choose the column to compare ${rName(col)} with.`
  return rhsVal.trim() ? undefined : misfit(type, '', rName(col))
}

/** What the conditions still wait for. A text may be compared with an empty one. */
export const missingValue = (text: string | undefined, columns: readonly ColumnDescriptor[]) =>
  begun(text)
    .map((one) => missingIn(one, typeIn(columns, one.col)))
    .find(Boolean)

/** R's precedence applies: AND binds before OR. */
export function filterCode(dataset: string, text: string | undefined, columns: readonly ColumnDescriptor[] = []) {
  const conditions = begun(text)
  const tests = conditions.map((one) => buildFilterExpr(one, typeIn(columns, one.col)))
  if (tests.length <= 1) return `dplyr::filter(${dataset}, ${tests[0] ?? 'TRUE'})`
  if (conditions.slice(1).every(({ joinOp }) => joinOp === 'AND')) {
    return `dplyr::filter(${[dataset, ...tests].join(',\n  ')})`
  }
  const joint = (index: number) => (index === 0 ? '' : ` ${conditions[index]?.joinOp === 'AND' ? '&' : '|'}\n  `)
  return `dplyr::filter(${dataset}, ${tests.map((test, index) => `${joint(index)}(${test})`).join('')})`
}

export const sortKeys = (text: string | undefined) =>
  readList(text, DEFAULT_ARRANGE_COLUMN)
    .filter(({ col }) => col)
    .map(({ col, dir }) => (dir === 'desc' ? `dplyr::desc(${rName(col)})` : rName(col)))

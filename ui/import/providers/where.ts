/** Filters as a where clause: what each operator means is said once, how it is spelled by a dialect. */
import { type ConnectorFilter, type ConnectorQuery, completeFilters, type FieldKind, type FilterOp } from '../web/query'
import { dayFrom, sqlIdent, sqlNum, sqlText } from './literals'

export type Comparison = '=' | '<' | '<=' | '>' | '>='

/** Except in `name`, a field is already spelled; except in `literal` and `contains`, so is a value. */
export type Dialect = {
  name(field: string): string
  /**
   * `type` is finer than `kind`; of the dialects here only ODATA reads it.
   */
  literal(value: string, kind: FieldKind, type?: string): string
  compare(field: string, comparison: Comparison, value: string): string
  anyOf(field: string, values: string[]): string
  /**
   * Both ends belong to the range.
   */
  between(field: string, low: string, high: string): string
  /**
   * The text comes unquoted because the wildcards have to go inside the quotes.
   */
  contains(field: string, text: string): string
  /**
   * buildWhere calls it with at least one condition.
   */
  all(conditions: string[]): string
}

/**
 * The result is a list because a date filter can need two conditions, which `all` then joins with
 * the rest.
 */
type Clause = (dialect: Dialect, field: string, filter: ConnectorFilter) => string[]

const compares =
  (comparison: Comparison): Clause =>
  (d, field, { value, kind, type }) => [d.compare(field, comparison, d.literal(value, kind, type))]

/** A date means its whole day, in a column with times too. */
function pastDay(d: Dialect, field: string, day: string, side: 'until' | 'after'): string {
  // Up to 2024-02-28 becomes "before 2024-02-29", so a row stamped 23:59 on the 28th still counts.
  // After 2023-12-31 becomes "from 2024-01-01", which leaves out the later hours of the 31st.
  const next = dayFrom(day, 1)
  if (next) return d.compare(field, side === 'until' ? '<' : '>=', d.literal(next, 'timestamp'))
  // Where no next day can be formed, as for 9999-12-31, the day itself is the bound.
  return d.compare(field, side === 'until' ? '<=' : '>', d.literal(day, 'timestamp'))
}

/**
 * The start is included and the day after the end is not. `on` passes the same day twice, which
 * gives a range of exactly one day.
 */
const days = (d: Dialect, field: string, first: string, last: string) => [
  d.compare(field, '>=', d.literal(first, 'timestamp')),
  pastDay(d, field, last, 'until'),
]

/**
 * The Record type keeps this complete: a new operator does not compile until it has a clause here.
 */
const CLAUSES: Record<FilterOp, Clause> = {
  is: compares('='),
  eq: compares('='),
  lt: compares('<'),
  lte: compares('<='),
  gt: compares('>'),
  gte: compares('>='),
  isAnyOf: (d, field, { values, kind, type }) => {
    const literals = values.map((value) => d.literal(value, kind, type))
    return [d.anyOf(field, literals)]
  },
  contains: (d, field, { value }) => [d.contains(field, value)],
  between: (d, field, { value, value2 = '', kind }) => [
    d.between(field, d.literal(value, kind), d.literal(value2, kind)),
  ],
  on: (d, field, { value }) => days(d, field, value, value),
  before: compares('<'),
  // `before` can compare with the day itself, since a day begins at its own date, but `after` has
  // to skip the whole day.
  after: (d, field, { value }) => [pastDay(d, field, value, 'after')],
  dateBetween: (d, field, { value, value2 = '' }) => days(d, field, value, value2),
}

/** All complete filters as one condition; "" when there is none. */
export function buildWhere(query: ConnectorQuery, dialect: Dialect): string {
  // Incomplete filters are gone before any clause is built, so a `between` with a blank upper end
  // adds no condition. The field name is spelled once here, and the clauses must not quote it
  // again.
  const conditions = completeFilters(query).flatMap((filter) =>
    CLAUSES[filter.op](dialect, dialect.name(filter.field), filter),
  )
  return conditions.length > 0 ? dialect.all(conditions) : ''
}

/**
 * The base that the other dialects spread and then override in part, so a change here reaches each
 * member they do not replace.
 */
export const CQL: Dialect = {
  name: (field) => field,
  // Numbers are written plainly, "1e3" as 1000 and " 007 " as 7; a value that is no number, such
  // as "1 OR 1=1", stays quoted text.
  literal: (value, kind) => (kind === 'numeric' ? sqlNum(value) : sqlText(value)),
  compare: (field, comparison, value) => `${field} ${comparison} ${value}`,
  anyOf: (field, values) => `${field} IN (${values.join(', ')})`,
  between: (field, low, high) => `${field} BETWEEN ${low} AND ${high}`,
  contains: (field, text) => `${field} LIKE ${sqlText(`%${text}%`)}`,
  all: (conditions) => conditions.join(' AND '),
}

export const ARCGIS: Dialect = {
  ...CQL,
  // A timestamp needs the DATE keyword before its quoted text; other kinds are spelled as in CQL.
  literal: (value, kind) => (kind === 'timestamp' ? `DATE ${sqlText(value)}` : CQL.literal(value, kind)),
}

export const POSTGRES: Dialect = {
  ...CQL,
  name: sqlIdent,
  // ILIKE ignores case, which LIKE does not in Postgres.
  contains: (field, text) => `${field} ILIKE ${sqlText(`%${text}%`)}`,
}

export const SOQL: Dialect = {
  ...CQL,
  between: (field, low, high) => `${field} between ${low} and ${high}`,
  // Both sides are put in upper case, so that the match ignores case.
  contains: (field, text) => `upper(${field}) like upper(${sqlText(`%${text}%`)})`,
}

const ODATA_WORDS: Record<Comparison, string> = { '=': 'eq', '<': 'lt', '<=': 'le', '>': 'gt', '>=': 'ge' }

/** The types whose values OData refuses in quotes, though the query form takes them for texts. */
export const ODATA_BARE_VALUES: Record<string, RegExp> = {
  boolean: /^(true|false)$/,
  instant: /^\d{4}-\d\d-\d\dT[\d:.]+(Z|[+-]\d\d:\d\d)$/,
  day: /^\d{4}-\d\d-\d\d$/,
  clock: /^\d\d:\d\d(:\d\d(\.\d+)?)?$/,
  guid: /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i,
}

export const ODATA: Dialect = {
  ...CQL,
  // A value goes bare only if all of it fits the pattern for its type: "true" in a boolean field
  // does, while "true or 1" is quoted. A type without a pattern takes the CQL spelling.
  literal: (value, kind, type = '') => (ODATA_BARE_VALUES[type]?.test(value) ? value : CQL.literal(value, kind)),
  compare: (field, comparison, value) => `${field} ${ODATA_WORDS[comparison]} ${value}`,
  // The parentheses are needed because `all` joins with `and`, which binds tighter than `or`.
  anyOf: (field, values) => `(${values.map((value) => `${field} eq ${value}`).join(' or ')})`,
  between: (field, low, high) => `(${field} ge ${low} and ${field} le ${high})`,
  contains: (field, text) => `contains(${field},${sqlText(text)})`,
  all: (conditions) => conditions.join(' and '),
}

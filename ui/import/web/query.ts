/** What the user asks of a resource, in no protocol's words. */

export type SelectOption = { value: string; label: string; hint?: string }

/** `type` is the service's own word; `fieldKind` reads it. */
export type ResourceField = { id: string; type: string; label?: string }

export type FieldKind = 'text' | 'numeric' | 'timestamp'

export const OP_LABELS = {
  is: 'is',
  isAnyOf: 'is any of',
  contains: 'contains',
  eq: '=',
  lt: '<',
  lte: '≤',
  gt: '>',
  gte: '≥',
  between: 'between',
  on: 'on',
  before: 'before',
  after: 'after',
  dateBetween: 'between',
}

export type FilterOp = keyof typeof OP_LABELS

export type ConnectorFilter = {
  id: string
  field: string
  /** The field's own `type`, for a protocol that spells some values of one kind differently. */
  type?: string
  kind: FieldKind
  op: FilterOp
  /** As typed: numbers stay text, dates are "YYYY-MM-DD". The lower bound of a range. */
  value: string
  value2?: string
  values: string[]
}

export type ConnectorQuery = { filters: ConnectorFilter[]; q: string; limit: number }

export const DEFAULT_QUERY: ConnectorQuery = { filters: [], q: '', limit: 5000 }

/** Each kind's operators, its default first. */
const OPS: Record<FieldKind, [FilterOp, ...FilterOp[]]> = {
  text: ['is', 'isAnyOf', 'contains'],
  numeric: ['eq', 'lt', 'lte', 'gt', 'gte', 'between'],
  timestamp: ['on', 'before', 'after', 'dateBetween'],
}

export const defaultOpsFor = (kind: FieldKind): FilterOp[] => OPS[kind]

export const defaultOp = (kind: FieldKind): FilterOp => OPS[kind][0]

export function defaultOpFor(kind: FieldKind, opsFor: (kind: FieldKind) => FilterOp[]): FilterOp {
  const offered = opsFor(kind)
  return offered.includes(defaultOp(kind)) ? defaultOp(kind) : (offered[0] ?? defaultOp(kind))
}

const TIMESTAMP_TYPE = /timestamp|date|^time$/i
const NUMERIC_TYPES = [
  /^(int|float|numeric|real)|serial|number|money|decimal|double|single/i,
  /^(bigint|smallint|esriFieldType(Integer|OID|SmallInteger|BigInteger))$/i,
  // The whole numbers of ERDDAP and of XML schemas.
  /^(u|unsigned)?(byte|short|int|long)$/i,
]

export function fieldKind(type = ''): FieldKind {
  if (TIMESTAMP_TYPE.test(type)) return 'timestamp'
  return NUMERIC_TYPES.some((pattern) => pattern.test(type)) ? 'numeric' : 'text'
}

export const isRangeOp = (op: FilterOp): boolean => op === 'between' || op === 'dateBetween'

/** Stands for what a number or date box shows and can't read. Nobody can type it, and code takes it for nothing. */
export const UNREADABLE = '\n'

function isCompleteFilter({ op, value, value2 = '', values }: ConnectorFilter): boolean {
  if (op === 'isAnyOf') return values.length > 0
  return value.trim() !== '' && (!isRangeOp(op) || value2.trim() !== '')
}

/** The filters that count; the others stay in the form without effect. */
export const completeFilters = (query: ConnectorQuery): ConnectorFilter[] => query.filters.filter(isCompleteFilter)

/** A filter that has a value and would yet not be obeyed. */
export function unsentIssue({ filters }: ConnectorQuery): string | undefined {
  for (const { field, kind, op, value, value2 = '' } of filters) {
    const typed = isRangeOp(op) ? [value, value2] : [value]
    if (typed.includes(UNREADABLE)) return `The filter on ${field} holds no ${kind === 'numeric' ? 'number' : 'date'}.`
    const given = typed.filter((text) => text.trim() !== '')
    if (given.length === 1 && isRangeOp(op)) return `The filter on ${field} lacks one of its two values.`
  }
  return undefined
}

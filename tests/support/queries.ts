import {
  type ConnectorFilter,
  type ConnectorQuery,
  DEFAULT_QUERY,
  defaultOpsFor,
  type FilterOp,
} from '@/import/web/query'

/** A filter of the kind that its operator belongs to; a range and "isAnyOf" take several values. */
export function filter(field: string, op: FilterOp, ...values: string[]): ConnectorFilter {
  const kind = (['numeric', 'timestamp'] as const).find((kind) => defaultOpsFor(kind).includes(op)) ?? 'text'
  const [value = '', value2] = op === 'isAnyOf' ? [] : values
  return { id: crypto.randomUUID(), field, kind, op, value, value2, values: op === 'isAnyOf' ? values : [] }
}

export const queryOf = (...filters: ConnectorFilter[]): ConnectorQuery => ({ ...DEFAULT_QUERY, filters })

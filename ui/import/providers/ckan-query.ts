/** A query in the two languages of CKAN's DataStore: exact matches as JSON, everything else as SQL. */
import { type ConnectorQuery, completeFilters, type FilterOp } from '../web/query'
import { sqlIdent, sqlText } from './literals'
import { repeatedFieldIssue } from './narrowing'
import { buildWhere, POSTGRES } from './where'

export const FILTER_CAPABLE_OPS: FilterOp[] = ['is', 'eq', 'isAnyOf', 'on']

/** Exact matches find only the midnight of a day, and hold one filter for each field; SQL does better. */
export function queryNeedsSql(query: ConnectorQuery, hasSql = false): boolean {
  const filters = completeFilters(query)
  if (hasSql && (filters.some(({ op }) => op === 'on') || repeatedFieldIssue(filters))) return true
  return filters.some(({ op }) => !FILTER_CAPABLE_OPS.includes(op))
}

export function buildFiltersJson(query: ConnectorQuery): string | undefined {
  const matches = completeFilters(query).map(({ field, op, value, values }) => [
    field,
    op === 'isAnyOf' ? values : value,
  ])
  return matches.length > 0 ? JSON.stringify(Object.fromEntries(matches)) : undefined
}

function buildSqlWhere(query: ConnectorQuery): string {
  const q = query.q.trim()
  return [buildWhere(query, POSTGRES), q && `_full_text @@ plainto_tsquery(${sqlText(q)})`]
    .filter(Boolean)
    .join(' AND ')
}

export function buildSelectSql(resourceId: string, query: ConnectorQuery): string {
  const where = buildSqlWhere(query)
  return `SELECT * FROM ${sqlIdent(resourceId)}${where && ` WHERE ${where}`} LIMIT ${query.limit}`
}

/** For the protocols that have no where clause: one parameter for each field, and one span of time. */
import { type ConnectorFilter, type ConnectorQuery, completeFilters } from '../web/query'

/** The query issue of filters that would overwrite one another's parameter. */
export function repeatedFieldIssue(filters: ConnectorFilter[]): string | undefined {
  const repeated = filters.map(({ field }) => field).find((field, index, all) => all.indexOf(field) < index)
  return repeated && `This service takes only one filter on ${repeated}. Remove the others.`
}

/** The first and the last of the days that all time filters allow; an open end is absent. */
export function daySpan(query: ConnectorQuery): { first?: string; last?: string } {
  const filters = completeFilters(query).filter(({ kind }) => kind === 'timestamp')
  const firsts = filters.filter(({ op }) => op !== 'before').map(({ value }) => value)
  const lasts = filters
    .filter(({ op }) => op !== 'after')
    .map((one) => (one.op === 'dateBetween' ? one.value2 : one.value))
  return { first: firsts.sort().at(-1), last: lasts.sort()[0] }
}

export function emptySpanIssue(query: ConnectorQuery): string | undefined {
  const { first, last } = daySpan(query)
  return first && last && first > last ? 'No day matches all of the date filters.' : undefined
}

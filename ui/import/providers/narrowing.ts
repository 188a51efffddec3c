/** For the protocols that have no where clause: one parameter for each field, and one span of time. */
import { type ConnectorFilter, type ConnectorQuery, completeFilters } from '../web/query'
import { dayFrom } from './literals'

/** The query issue of filters that would overwrite one another's parameter. */
export function repeatedFieldIssue(filters: ConnectorFilter[]): string | undefined {
  const repeated = filters.map(({ field }) => field).find((field, index, all) => all.indexOf(field) < index)
  return repeated && `This service takes only one filter on ${repeated}. Remove the others.`
}

/**
 * The first and the last of the days that all time filters allow; an open end is absent. "Before" and "after" begin
 * `distance` days from the day they name.
 */
export function daySpan(query: ConnectorQuery, distance = 1): { first?: string; last?: string } {
  const filters = completeFilters(query).filter(({ kind }) => kind === 'timestamp')
  const beside = (day: string, days: number) => dayFrom(day, days) ?? day
  const firsts = filters
    .filter(({ op }) => op !== 'before')
    .map(({ op, value }) => (op === 'after' ? beside(value, distance) : value))
  const lasts = filters
    .filter(({ op }) => op !== 'after')
    .map(({ op, value, value2 }) =>
      op === 'before' ? beside(value, -distance) : op === 'dateBetween' ? value2 : value,
    )
  return { first: firsts.sort().at(-1), last: lasts.sort()[0] }
}

export const emptySpanIssue = ({ first, last }: ReturnType<typeof daySpan>): string | undefined =>
  first && last && first > last ? 'No day matches all of the date filters.' : undefined

/** The same span in times; an open end is absent. */
export function timeSpan(query: ConnectorQuery): { start?: string; end?: string } {
  const { first, last } = daySpan(query)
  return { start: first && `${first}T00:00:00Z`, end: last && `${last}T23:59:59.999Z` }
}

/*
 * Edits a query: search text, filters and row limit. The query belongs to the parent, and an edit
 * sends up a changed copy. What the component does keep is the lookup of distinct values, which
 * its filter rows share, so that a column is requested once however many rows use it.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { Field, Input } from '@/core/components/fields'
import { CountInput } from '../CountInput'
import { FilterRow } from './FilterRow'
import { newFilter, type OpsFor, pointFields, withPoint } from './filter-edits'
import { PointRow } from './PointRow'
import type { ConnectorFilter, ConnectorQuery, ResourceField } from './query'

type FetchDistinct = (field: string) => Promise<string[]>

type QueryBuilderProps = {
  fields: ResourceField[]
  query: ConnectorQuery
  onChange(query: ConnectorQuery): void
  opsFor: OpsFor
  /** The first one given serves for the form's life. */
  fetchDistinct?: FetchDistinct
  fullTextSearch?: boolean
}

/**
 * Keeps the promise, not its result, so two rows that ask for the same column at the same time
 * share one request. A failure turns into an empty list and is kept like any answer, so that
 * column isn't requested again.
 */
function onceForEachField(fetchDistinct: FetchDistinct): FetchDistinct {
  const asked = new Map<string, Promise<string[]>>()
  return (field) => {
    const values = asked.get(field) ?? fetchDistinct(field).catch(() => [])
    asked.set(field, values)
    return values
  }
}

export function QueryBuilder({ fields, query, onChange, opsFor, fetchDistinct, fullTextSearch }: QueryBuilderProps) {
  // The parent may pass a new `fetchDistinct` on each render. Wrapping it there would lose the
  // answers and give the rows a new function each time, which would make them look up again.
  const [valuesOf] = useState(() => fetchDistinct && onceForEachField(fetchDistinct))
  const { filters } = query
  const [firstField] = fields
  // The point row appears only if this finds its columns among the fields.
  const point = pointFields(fields)
  // Rows are keyed by the filter's id, not by its index: with the first of three removed, the
  // other two keep the state of their own editors. `with` and `toSpliced` copy the list, so the
  // query passed in stays unchanged.
  const setFilters = (filters: ConnectorFilter[]) => onChange({ ...query, filters })

  return (
    <div className="flex flex-col gap-2">
      {fullTextSearch && (
        <Field label="Search all">
          <Input
            placeholder="Full-text across every column (optional)"
            value={query.q}
            onChange={({ target }) => onChange({ ...query, q: target.value })}
          />
        </Field>
      )}
      {point && <PointRow onPoint={(center) => onChange(withPoint(query, point, center))} />}
      {filters.length > 0 && <h3 className="text-muted">Filters (all must match)</h3>}
      {filters.map((filter, index) => (
        <FilterRow
          key={filter.id}
          filter={filter}
          fields={fields}
          opsFor={opsFor}
          valuesOf={valuesOf}
          onChange={(changed) => setFilters(filters.with(index, changed))}
          onRemove={() => setFilters(filters.toSpliced(index, 1))}
        />
      ))}
      <div className="flex items-center justify-between">
        <Button
          variant="outline"
          size="sm"
          disabled={!firstField}
          onClick={() => firstField && setFilters([...filters, newFilter(firstField, opsFor)])}
        >
          <Plus className="size-3.5" /> Add filter
        </Button>
        <Field label="Row limit" className="[&>:first-child]:w-auto">
          <CountInput
            min={1}
            className="w-28"
            value={query.limit}
            onChange={(limit) => onChange({ ...query, limit })}
          />
        </Field>
      </div>
    </div>
  )
}

/*
 * Edits a request that the user writes by hand: address, auth header, query parameters, format,
 * record limit and variable name. The request is one object in the connector store, so it survives
 * a switch to another pane. Each field sends its change through `change`, the new request renders
 * the pane again, and `manualPlan` derives a fresh plan from it for `PlanForm`.
 */
import { Plus, Trash2 } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { Field, Input, SegmentedControl } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { CountInput } from '../CountInput'
import { VarNameField } from '../VarNameField'
import type { ManualRequest, QueryParamRow } from './manual-code'
import { PlanForm, RequiredLabel } from './PlanForm'
import { manualPlan } from './plan'
import { useConnectorStore } from './store'

const FORMATS: readonly { value: ManualRequest['format']; label: string }[] = [
  { value: 'json', label: 'JSON' },
  { value: 'csv', label: 'CSV' },
  { value: 'geojson', label: 'GEOJSON' },
  { value: 'geotiff', label: 'GeoTIFF / COG' },
]

/**
 * Copies the whole request before applying the patch, since the store merges only its top level.
 * It works from the latest state, so two changes in a row do not undo each other.
 */
const change = (patch: Partial<ManualRequest>) =>
  useConnectorStore.setState(({ manual }) => ({ manual: { ...manual, ...patch } }))

export function ManualPane({ onClose }: { onClose(): void }) {
  const request = useConnectorStore((s) => s.manual)
  // A raster hides the record limit but leaves its value in the request, and it is back when
  // another format is chosen. The empty `span` fills the limit's grid column, so the variable name
  // does not jump to the left.
  const isRaster = request.format === 'geotiff'
  return (
    <PlanForm plan={manualPlan(request)} onClose={onClose}>
      <Field stacked label={<RequiredLabel>API URL</RequiredLabel>}>
        <Input
          className="font-mono"
          placeholder="https://api.example.com/v1/data"
          value={request.url}
          onChange={(event) => change({ url: event.target.value })}
        />
      </Field>
      <Field stacked label="Auth header (e.g. Authorization: Bearer TOKEN)">
        <Input
          className="font-mono"
          placeholder="Authorization: Bearer your-token"
          value={request.authHeader}
          onChange={(event) => change({ authHeader: event.target.value })}
        />
      </Field>
      <QueryRows rows={request.queryRows} onChange={(queryRows) => change({ queryRows })} />
      <div className="grid grid-cols-[2fr_1fr_1fr] gap-3">
        <Field stacked group label="Response format">
          <SegmentedControl
            label="Format"
            className="flex-1"
            options={FORMATS}
            value={request.format}
            onChange={(format) => change({ format })}
          />
        </Field>
        {isRaster ? (
          <span />
        ) : (
          <Field stacked label="Record limit (0 = none)">
            <CountInput value={request.recordLimit} onChange={(recordLimit) => change({ recordLimit })} />
          </Field>
        )}
        <VarNameField value={request.varName} onChange={(varName) => change({ varName })} />
      </div>
      {isRaster && (
        <p className="text-muted">
          Read lazily via GDAL /vsicurl/ — ideal for Cloud-Optimized GeoTIFFs. Auth header and query parameters are not
          used.
        </p>
      )}
    </PlanForm>
  )
}

/**
 * The rows are read-only and `onChange` takes the complete new list, so edits must build a new
 * array instead of changing this one.
 */
type QueryRowsProps = { rows: readonly QueryParamRow[]; onChange(rows: readonly QueryParamRow[]): void }

function QueryRows({ rows, onChange }: QueryRowsProps) {
  // The id serves as the React key. With the index in its place, removing a middle row would hand
  // its inputs, with focus and cursor, to the row after it.
  const add = () => onChange([...rows, { id: crypto.randomUUID(), key: '', value: '' }])
  // A function called in place, not a component: a component defined here would be a new type on
  // each render, and its input would lose focus at every keystroke. `with` copies the list and
  // swaps one row, and the spread keeps the row's id and other field.
  const cell = (row: QueryParamRow, index: number, field: 'key' | 'value') => (
    <Input
      className="font-mono"
      aria-label={field}
      placeholder={field}
      value={row[field]}
      onChange={(event) => onChange(rows.with(index, { ...row, [field]: event.target.value }))}
    />
  )
  return (
    <section aria-label="Query parameters" className="flex flex-col gap-1">
      <div className="flex items-center justify-between text-muted">
        Query parameters
        <Button variant="ghost" size="xs" onClick={add}>
          <Plus /> Add
        </Button>
      </div>
      {rows.map((row, index) => (
        <div key={row.id} className="flex items-center gap-2 text-muted">
          {cell(row, index, 'key')}={cell(row, index, 'value')}
          <IconButton icon={Trash2} label="Remove parameter" onClick={() => onChange(rows.toSpliced(index, 1))} />
        </div>
      ))}
    </section>
  )
}

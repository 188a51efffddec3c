/*
 * Turns one field description of a tool's form into the control that edits it. FieldRow first
 * decides whether the field shows at all, then whether it needs an outer label, and leaves the
 * choice of control to Control, which switches on the field's type. No state is kept here: the
 * text comes in through `values` under the field's id, and each edit leaves through `onChange` as
 * a text, whatever the control works with inside.
 */
import { cn } from '@/core/components/cn'
import { Checkbox, Field, Input, Options, Select } from '@/core/components/fields'
import type { ColumnDescriptor } from '@/core/pickers/columns'
import { DatasetCombobox } from '@/core/pickers/DatasetCombobox'
import type { ToolField, ToolValues } from '../model'
import { ArrangeColumnsBuilder } from './ArrangeColumnsBuilder'
import { BandCombobox } from './BandCombobox'
import { ColumnCombobox } from './ColumnCombobox'
import { FilterConditionsBuilder } from './FilterConditionsBuilder'
import type { Dialect } from './picker-props'

type FieldRowProps = {
  field: ToolField
  values: ToolValues
  onChange(value: string): void
  /** The columns of the object in a dataset field. */
  columnsOf(datasetField: string): readonly ColumnDescriptor[] | undefined
  dialect: Dialect
}

function Control({ field, values, onChange, columnsOf, dialect }: FieldRowProps) {
  // An id that has no entry yet reads as the empty text, so the inputs stay controlled from the
  // first render.
  const value = values[field.id] ?? ''
  // `typed` suits controls that report a DOM event, `picked` those that hand over the new text
  // itself.
  const typed = { value, onChange: (event: { target: { value: string } }) => onChange(event.target.value) }
  const picked = { label: field.label, value, onChange }
  // Null and an empty list mean different things: with no dataset named the columns are null,
  // which disables the pickers, while a named dataset whose columns aren't known gives [], which
  // leaves them enabled but without choices.
  const among = (id: string) => ({ ...picked, dialect, columns: values[id] ? (columnsOf(id) ?? []) : null })
  switch (field.type) {
    case 'dataset':
      return <DatasetCombobox value={value} onChange={onChange} filter={field.filter} />
    case 'column':
      return <ColumnCombobox {...among(field.datasetField)} multi={field.multi} />
    case 'band':
      return <BandCombobox {...picked} datasetName={values[field.datasetField] ?? ''} multi={field.multi} />
    case 'filter-conditions':
      return <FilterConditionsBuilder {...among(field.datasetField)} />
    case 'arrange-columns':
      return <ArrangeColumnsBuilder {...among(field.datasetField)} />
    case 'text':
      return <Input {...typed} placeholder={field.placeholder} />
    case 'number':
      return <Input {...typed} type="number" min={field.min} step={field.step} />
    case 'output-name':
      return <Input {...typed} className="font-mono" placeholder="output_name" />
    case 'select':
      return (
        <Select {...typed} aria-label={field.label}>
          <Options of={field.options} />
        </Select>
      )
    case 'checkbox':
      // The state is held as the text 'true' or 'false', and every other text, the empty one
      // included, shows as unticked.
      return (
        <Checkbox
          className="justify-self-start"
          checked={value === 'true'}
          onChange={(checked) => onChange(String(checked))}
        >
          {field.label}
        </Checkbox>
      )
  }
}

/** Two of these stand side by side. */
const isShort = (field: ToolField) =>
  field.type === 'column' || field.type === 'band'
    ? !field.multi
    : ['number', 'select', 'output-name'].includes(field.type)

/** One field of a form under its label, while its tool shows it. */
export function FieldRow(props: FieldRowProps) {
  const { field, values } = props
  // A field without `visibleWhen` yields undefined here, not false, and so is shown. Hiding
  // removes the row alone; the field's text stays in `values`.
  if (field.visibleWhen?.(values) === false) return null
  if (field.type === 'checkbox') return <Control {...props} />
  return (
    <Field stacked label={field.label} group={'datasetField' in field} className={cn(isShort(field) && 'col-span-1')}>
      <Control {...props} />
    </Field>
  )
}

/*
 * Edits the value part of one filter, with a control that follows the operator and the values on
 * offer. `isAnyOf` goes to the chips, offered values to a searchable select, and the rest to one
 * typed box or to two for a range. The filter belongs to the parent: each control reports a
 * partial change through `onChange`, and the one thing kept here is the text being typed for a new
 * chip.
 */
import { X } from 'lucide-react'
import { type ComponentProps, type SyntheticEvent, useState } from 'react'
import { Input } from '@/core/components/fields'
import { type ConnectorFilter, type FieldKind, isRangeOp, UNREADABLE } from './query'
import { SearchableSelect } from './SearchableSelect'

/** A column's values. Where none came, whatever the reason, the user types them. */
export type DistinctValues = { loading: boolean; values: string[] }

type ValueEditorProps = {
  filter: ConnectorFilter
  distinct?: DistinctValues
  onChange(change: Partial<ConnectorFilter>): void
}

/**
 * The `Record` makes the compiler ask for an entry when a field kind is added.
 */
const INPUT_TYPES: Record<FieldKind, ComponentProps<'input'>['type']> = {
  text: 'text',
  numeric: 'number',
  timestamp: 'date',
}

const asOptions = (values: string[]) => values.map((value) => ({ value, label: value }))

export function ValueEditor({ filter, distinct, onChange }: ValueEditorProps) {
  // While the values load, the select is shown with its spinner. Once loading ends with an empty
  // list this becomes undefined, and the user gets a box to type in.
  const offered = distinct && (distinct.loading || distinct.values.length > 0) ? distinct : undefined
  if (filter.op === 'isAnyOf') return <ValueChips filter={filter} distinct={offered} onChange={onChange} />
  // This comes before the range test, so a filter with offered values gets a single select
  // whatever its operator. Leave `distinct` out where `contains` or a range should be typed.
  if (offered) {
    return (
      <SearchableSelect
        label="Value"
        value={filter.value || undefined}
        options={asOptions(offered.values)}
        loading={offered.loading}
        placeholder={offered.loading ? 'Loading values…' : 'Select value…'}
        onChange={(value) => onChange({ value })}
      />
    )
  }

  const box = (key: 'value' | 'value2', placeholder: string) => {
    const read = ({ currentTarget: { validity, value } }: SyntheticEvent<HTMLInputElement>) =>
      onChange({ [key]: validity.badInput ? UNREADABLE : value })
    return (
      <Input
        type={INPUT_TYPES[filter.kind]}
        aria-label={placeholder}
        placeholder={placeholder}
        // What the box can't read must stay in it.
        value={filter[key]?.replace(UNREADABLE, '') ?? ''}
        onChange={read}
        // Half a date changes no value, and so tells nobody; nor does it when it is erased.
        onBlur={read}
        onKeyUp={(event) => filter[key] === UNREADABLE && read(event)}
      />
    )
  }
  if (!isRangeOp(filter.op)) return box('value', filter.op === 'contains' ? 'Contains…' : 'Value')
  return (
    <div className="flex items-center gap-2 text-muted">
      {box('value', 'min')} and {box('value2', 'max')}
    </div>
  )
}

/**
 * `distinct` here is what the editor found worth offering, so undefined means that values are
 * typed.
 */
function ValueChips({ filter: { values }, distinct, onChange }: ValueEditorProps) {
  const [typed, setTyped] = useState('')
  // The values double as React keys and removal goes by equality, so duplicates must stay out. The
  // select needs no such test, because values already chosen are taken out of its options.
  const add = (value: string) => value !== '' && !values.includes(value) && onChange({ values: [...values, value] })
  // Runs on Enter and on blur. The box is cleared even if the value was refused, and a blur after
  // Enter finds it empty and adds nothing.
  function take() {
    add(typed.trim())
    setTyped('')
  }
  return (
    <div className="flex min-w-0 flex-col gap-1">
      {values.length > 0 && (
        <ul aria-label="Chosen values" className="flex flex-wrap gap-1 py-0.5">
          {values.map((value) => (
            <li key={value} className="flex h-6 min-w-0 items-center rounded-md bg-pick pl-2">
              <span className="truncate">{value}</span>
              <button
                type="button"
                aria-label={`Remove ${value}`}
                className="grid size-6 flex-none place-items-center rounded-md text-muted hover:text-fg"
                onClick={() => onChange({ values: values.filter((other) => other !== value) })}
              >
                <X className="size-3" />
              </button>
            </li>
          ))}
        </ul>
      )}
      {distinct ? (
        <SearchableSelect
          label="Value"
          options={asOptions(distinct.values.filter((value) => !values.includes(value)))}
          loading={distinct.loading}
          placeholder={distinct.loading ? 'Loading values…' : 'Add value…'}
          onChange={(value) => onChange({ values: [...values, value] })}
        />
      ) : (
        <Input
          aria-label="Value"
          placeholder="Type a value, press Enter"
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          onBlur={take}
          onKeyDown={(event) => {
            // During composition, as with Japanese input, Enter confirms the characters and must
            // not take the value yet.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
            // Keeps Enter from submitting a form around the input.
            event.preventDefault()
            take()
          }}
        />
      )}
    </div>
  )
}

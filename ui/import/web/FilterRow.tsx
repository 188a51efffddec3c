/*
 * Edits one filter as a row of column, operator and value. It keeps no copy of the filter: a
 * change goes up as a whole new one and comes back as a prop. The kind of the column decides which
 * operators are offered, and for some of them the column's distinct values are looked up and
 * passed to the value editor.
 */
import { X } from 'lucide-react'
import { useCallback } from 'react'
import { Select } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { useAnswer } from '@/core/components/use-answer'
import { type OpsFor, withField, withOp } from './filter-edits'
import { type ConnectorFilter, OP_LABELS, type ResourceField } from './query'
import { SearchableSelect } from './SearchableSelect'
import { ValueEditor } from './ValueEditor'

type FilterRowProps = {
  filter: ConnectorFilter
  fields: ResourceField[]
  opsFor: OpsFor
  /** Keeps its identity, and never fails. */
  valuesOf?(field: string): Promise<string[]>
  onChange(filter: ConnectorFilter): void
  onRemove(): void
}

export function FilterRow({ filter, fields, opsFor, valuesOf, onChange, onRemove }: FilterRowProps) {
  const { field, kind, op } = filter
  const ops = opsFor(kind)
  // Distinct values matter only where text is compared with whole values. In the other cases this
  // is undefined, and nothing is requested.
  const lookUp = kind === 'text' && (op === 'is' || op === 'isAnyOf') ? valuesOf : undefined
  // The callback changes with the column or the lookup, not with each render. The answer is null
  // while it is awaited, which the editor is told as loading; without a lookup it is an empty
  // list.
  const values = useAnswer(useCallback(async () => lookUp?.(field) ?? [], [lookUp, field]))

  return (
    <fieldset aria-label="Filter" className="grid grid-cols-[minmax(0,2fr)_7rem_minmax(0,3fr)_auto] items-start gap-2">
      <SearchableSelect
        label="Column"
        placeholder="Column"
        value={field}
        options={fields.map(({ id, label, type }) => ({ value: id, label: label || id, hint: type }))}
        onChange={(id) => {
          // An id that isn't among the fields changes nothing. `withField` is given `opsFor`
          // because the new column may be of a kind with other operators.
          const chosen = fields.find((other) => other.id === id)
          if (chosen) onChange(withField(filter, chosen, opsFor))
        }}
      />
      <Select
        aria-label="Operator"
        value={op}
        onChange={({ target }) => onChange(withOp(filter, ops[target.selectedIndex] ?? op))}
      >
        {ops.map((key) => (
          <option key={key} value={key}>
            {OP_LABELS[key]}
          </option>
        ))}
      </Select>
      <ValueEditor
        // Another operator begins with an empty box, also after something unreadable.
        key={`${op} ${field}`}
        filter={filter}
        distinct={lookUp && { loading: values === null, values: values ?? [] }}
        onChange={(change) => onChange({ ...filter, ...change })}
      />
      <IconButton icon={X} label="Remove filter" className="size-7" onClick={onRemove} />
    </fieldset>
  )
}

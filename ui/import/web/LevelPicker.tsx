/*
 * Shows one level of the cascade as a list to choose from. It requests its options on mounting, or
 * stays disabled and requests nothing while the level above has no value. A choice goes up with
 * its label, for which the bare value stands in if the option isn't found.
 */
import { useEffect, useEffectEvent } from 'react'
import { Field } from '@/core/components/fields'
import type { CascadeLevel } from './contract'
import type { SelectOption } from './query'
import { SearchableSelect } from './SearchableSelect'
import { useRequest } from './use-request'

type LevelPickerProps = {
  level: CascadeLevel
  /** The level just above, while it has no value. */
  waitsFor?: CascadeLevel
  value?: string
  canRefresh: boolean
  list(): Promise<SelectOption[]>
  onChoose(value: string, label: string): void
}

/** Lists its level once; a new `key` makes it start again. */
export function LevelPicker({ level, waitsFor, value, canRefresh, list, onChoose }: LevelPickerProps) {
  const { value: options = [], loading, error, run } = useRequest<SelectOption[]>()
  // `list` is a new function on each render of the parent. As a dependency of the effect it would
  // send a request every time; the effect event reads the current one without being a dependency.
  const start = useEffectEvent(() => waitsFor || run(list))
  useEffect(() => void start(), [])

  const placeholder = waitsFor
    ? `Pick ${waitsFor.label.toLowerCase()} first`
    : (level.placeholder ?? `Select ${level.label.toLowerCase()}`)
  return (
    <Field stacked group label={level.label} className="flex-1">
      <SearchableSelect
        label={level.label}
        value={value}
        options={options}
        placeholder={placeholder}
        disabled={waitsFor !== undefined}
        loading={loading}
        error={error}
        onRefresh={canRefresh ? () => run(list) : undefined}
        onChange={(chosen) => onChoose(chosen, options.find((option) => option.value === chosen)?.label ?? chosen)}
      />
    </Field>
  )
}

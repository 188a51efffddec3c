import { type ComponentProps, useMemo } from 'react'
import { cn } from '../components/cn'
import { Input } from '../components/fields'
import { OptionList } from '../components/OptionList'
import { containing, useOptionList } from '../components/use-option-list'
import { useEnvironmentStore } from '../stores/environment'
import { DATASET_FILTERS, type DatasetFilter, listedObjects } from './listed-objects'

type DatasetComboboxProps = Omit<ComponentProps<'input'>, 'value' | 'onChange'> & {
  /** An object's plain name, or whatever was typed. `objectCode` makes R code of it. */
  value: string
  onChange(value: string): void
  filter?: DatasetFilter
}

/** Names one of the user's objects, out of the live listing. */
export function DatasetCombobox({ value, onChange, filter = 'any', className, ...props }: DatasetComboboxProps) {
  const environments = useEnvironmentStore((state) => state.environments)
  const items = useMemo(() => {
    const objects = [...listedObjects(environments).values()].map(({ object }) => object)
    return containing(objects.filter(DATASET_FILTERS[filter]), value, ({ name }) => name)
  }, [environments, filter, value])
  const list = useOptionList({ items, onPick: ({ name }) => onChange(name) })
  // Tab picks the highlighted entry, and on its way through a form must not swap `nc` for `a_nc`.
  const open = () => list.open(items.findIndex(({ name }) => name === value))

  const field = (
    <Input
      placeholder="Select dataset…"
      {...props}
      {...list.inputProps}
      className={cn('font-mono placeholder:font-sans', className)}
      value={value}
      onFocus={open}
      onClick={open}
      onChange={({ target }) => {
        onChange(target.value)
        list.open()
      }}
    />
  )
  return (
    <OptionList list={list} anchor={field} className="font-mono">
      {({ name }) => <span className="truncate">{name}</span>}
    </OptionList>
  )
}

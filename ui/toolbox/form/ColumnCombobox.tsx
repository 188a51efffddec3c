/*
 * A searchable column picker whose behaviour depends on the dialect and on whether several columns
 * may be chosen. The typed search narrows the options, and picking one passes the new value to the
 * parent as text. Only the search is kept here; the chosen names are parsed from the value on each
 * render.
 */
import { Square, SquareCheck } from 'lucide-react'
import { useState } from 'react'
import { Input } from '@/core/components/fields'
import { OptionList } from '@/core/components/OptionList'
import { containing, useOptionList } from '@/core/components/use-option-list'
import { cols, joinCols } from '../operations/r-text'
import { Chips } from './Chips'
import { type ColumnPickerProps, columnPrompt } from './picker-props'

/** In the toolbox a single name may be typed freely. A query takes only what is picked, and ticks several off. */
export function ColumnCombobox({
  label,
  value,
  onChange,
  columns,
  dialect,
  multi = false,
}: ColumnPickerProps & { multi?: boolean }) {
  const [search, setSearch] = useState('')
  const isQuery = dialect === 'query'
  const [takesTyping, ticks] = [!isQuery && !multi, isQuery && multi]
  const chosen = multi ? cols(value) : []
  // With ticks, chosen columns stay listed so they can be ticked off; otherwise they are hidden
  // and removed through their chips.
  const offered = (columns ?? []).filter(({ name }) => ticks || !chosen.includes(name))
  const items = containing(offered, search, ({ name }) => name)
  const list = useOptionList({ items, onPick: ({ name }) => pick(name), onDismiss: () => setSearch('') })
  // Opens at the current value, if the options hold it.
  const open = () => list.open(items.findIndex(({ name }) => name === value))

  function pick(name: string) {
    const others = chosen.filter((other) => other !== name)
    // Picking toggles: with a and b chosen, picking a leaves b, while picking c gives a, b and c.
    onChange(multi ? joinCols(others.length < chosen.length ? others : [...others, name]) : name)
    // Ticking keeps the list open at the same row for further picks.
    if (ticks) list.open(list.active)
    else setSearch('')
  }

  const toolboxPrompt = columns ? 'Select column…' : 'Select dataset first…'
  const queryPrompt = multi ? 'Add columns…' : value || columnPrompt(columns !== null)
  const field = (
    <Input
      {...list.inputProps}
      aria-label={label}
      className="font-mono placeholder:font-sans"
      disabled={!columns}
      placeholder={isQuery ? queryPrompt : toolboxPrompt}
      value={multi || (isQuery && list.isOpen) ? search : value}
      onFocus={open}
      onClick={open}
      onChange={({ target }) => {
        // Typing always filters, but only a single toolbox field also takes each keystroke as its
        // value.
        setSearch(target.value)
        if (takesTyping) onChange(target.value)
        list.open()
      }}
    />
  )
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1.5">
      <Chips chosen={chosen} onChange={onChange} />
      <OptionList list={list} anchor={field}>
        {({ name, type }) => (
          <>
            {ticks &&
              (chosen.includes(name) ? (
                <SquareCheck className="size-3.5 text-accent" />
              ) : (
                <Square className="size-3.5 text-muted" />
              ))}
            <span className="flex-1 truncate font-mono">{name}</span>
            <span className="text-muted">{type}</span>
          </>
        )}
      </OptionList>
    </div>
  )
}

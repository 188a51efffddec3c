/*
 * Offers a single choice from a list that can be narrowed by typing. The filter text is the one
 * piece of state held here; `useOptionList` keeps whether the list is open and supplies the props
 * of the input, and the chosen value belongs to the caller. Text typed into the box narrows
 * `items`, the hook works on those items, and a pick leaves through `onChange` as the option's
 * value.
 */
import { Check, ChevronsUpDown, Search } from 'lucide-react'
import { Popover } from 'radix-ui'
import { useMemo, useState } from 'react'
import { cn } from '@/core/components/cn'
import { ErrorLine, FIELD_SURFACE } from '@/core/components/fields'
import { OptionRows } from '@/core/components/OptionList'
import { RefreshButton } from '@/core/components/RefreshButton'
import { Spinner } from '@/core/components/Spinner'
import { useOptionList } from '@/core/components/use-option-list'
import type { SelectOption } from './query'

type SearchableSelectProps = {
  /** For screen readers. */
  label: string
  /**
   * A value that none of the options carries counts as no choice: the button then shows the
   * placeholder and no row gets the check mark.
   */
  value?: string
  options: SelectOption[]
  onChange(value: string): void
  placeholder?: string
  disabled?: boolean
  loading?: boolean
  /**
   * Drawn inside the popover and again below the button, so it can be read with the list closed.
   * While it is set, the empty text stays away, since a failed load doesn't mean that nothing
   * matches.
   */
  error?: string
  /**
   * Without it the refresh button isn't drawn.
   */
  onRefresh?(): void
  emptyText?: string
}

function matching(options: SelectOption[], filter: string): SelectOption[] {
  // A blank filter becomes an empty string, which every text includes, so the whole list stays. "
  // PAR " becomes "par" and finds an option labelled "Paris", or one whose value contains it.
  const text = filter.trim().toLowerCase()
  return options.filter(({ label, value }) => label.toLowerCase().includes(text) || value.toLowerCase().includes(text))
}

/** A picker for lists of any length: a button that opens a filter box above the matching options. */
export function SearchableSelect(props: SearchableSelectProps) {
  const { label, value, options, onChange, disabled, loading, error, onRefresh } = props
  const { placeholder = 'Select…', emptyText = 'No matches' } = props
  const [filter, setFilter] = useState('')
  // Recomputed when the array's identity changes too, so a caller that builds `options` on each
  // render gets a correct list but no saving.
  const items = useMemo(() => matching(options, filter), [options, filter])
  const list = useOptionList({ items, onPick: (option) => onChange(option.value), onEnter: () => {} })
  // Looked up in the full list, so the button keeps its label when the filter hides the chosen
  // row. `matching` passes the same objects on, which is why the check mark can compare options by
  // identity.
  const chosen = options.find((option) => option.value === value)

  // Opening the popover calls this with an empty text, so no old filter survives to the next
  // opening. Typing comes through here as well, which opens the list again if the hook had closed
  // it.
  function search(text: string) {
    setFilter(text)
    list.open()
  }

  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      <Popover.Root open={list.isOpen} onOpenChange={(open) => (open ? search('') : list.close())}>
        <Popover.Trigger
          aria-label={label}
          disabled={disabled}
          className={cn(FIELD_SURFACE, 'flex items-center gap-2 text-left aria-expanded:border-accent')}
        >
          <span className={cn('flex-1 truncate', !chosen && 'text-muted')}>{chosen?.label ?? placeholder}</span>
          {loading ? <Spinner className="size-3" /> : <ChevronsUpDown className="size-3 text-muted" />}
        </Popover.Trigger>
        {/* Without a portal: a dialog lets nothing outside its own frame scroll. */}
        <Popover.Content
          align="start"
          sideOffset={2}
          collisionPadding={8}
          className="floating z-60 w-(--radix-popover-trigger-width) min-w-72 animate-appear outline-none"
        >
          <div className="flex h-8 items-center gap-2 border-b pr-1 pl-3">
            <Search className="size-3.5 text-muted" />
            <input
              {...list.inputProps}
              // The focus may go on to the refresh button.
              onBlur={undefined}
              placeholder="Filter…"
              spellCheck={false}
              className="min-w-0 flex-1 text-fg outline-none"
              value={filter}
              onChange={({ target }) => search(target.value)}
            />
            {onRefresh && <RefreshButton busy={loading} onClick={onRefresh} />}
          </div>
          <ErrorLine className="px-3 pt-2" role="none">
            {error}
          </ErrorLine>
          <div id={list.id} role="listbox" className="p-1" onMouseDown={(event) => event.preventDefault()}>
            {items.length === 0 && !error && (
              <p className="px-2 text-muted leading-6">{loading ? 'Loading…' : emptyText}</p>
            )}
            <OptionRows list={list}>
              {(option) => (
                <>
                  <span title={option.label} className="flex-1 truncate">
                    {option.label}
                  </span>
                  {option.hint && <span className="max-w-1/2 truncate text-2xs text-muted">{option.hint}</span>}
                  <Check className={cn('size-3.5 text-accent', option !== chosen && 'invisible')} />
                </>
              )}
            </OptionRows>
          </div>
        </Popover.Content>
      </Popover.Root>
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}

/*
 * Edits a list of package names as tags in a combobox. The parent owns the names and gets a new
 * array through onChange, while the text, the highlight and the dismissal are local. Typing
 * filters the candidates into suggestions, and a name is added with Enter or by pressing the mouse
 * on a suggestion. Either way goes through addTag, which then resets the local state.
 */
import { X } from 'lucide-react'
import { type KeyboardEvent, useId, useMemo, useRef, useState } from 'react'
import { cn } from '@/core/components/cn'
import { FIELD_SURFACE } from '@/core/components/fields'
import { reveal } from '@/core/components/reveal'
import { Spinner } from '@/core/components/Spinner'
import { useDismiss } from '@/core/components/use-dismiss'
import type { CranPackage } from '@/core/r/protocol'
import { filterSuggestions } from './model'

/**
 * One below the first index: no suggestion is highlighted, and Enter takes the typed text.
 */
const NONE = -1

type PackageTagInputProps = {
  value: string[]
  onChange(names: string[]): void
  cranPackages: readonly CranPackage[]
  isLoading?: boolean
}

/** Package names as tags, typed freely or picked from suggestions. */
export function PackageTagInput({ value, onChange, cranPackages, isLoading = false }: PackageTagInputProps) {
  const id = useId()
  const frame = useRef<HTMLDivElement>(null)
  const [text, setText] = useState('')
  const [isDismissed, setDismissed] = useState(false)
  const [highlight, setHighlight] = useState(NONE)
  const matches = useMemo(() => filterSuggestions(text, cranPackages, value), [text, cranPackages, value])
  // Dismissal empties the list itself, so the arrow keys, Enter and the aria attributes all agree
  // that nothing is on offer.
  const suggestions = isDismissed ? [] : matches
  useDismiss(frame, () => setDismissed(true), suggestions.length > 0)

  // Any edit brings dismissed suggestions back. The highlight must be reset with it, since the old
  // index would point at a different name in the new matches.
  function type(typed: string) {
    setText(typed)
    setDismissed(false)
    setHighlight(NONE)
  }

  function addTag(name: string) {
    // The comparison is exact, so names that differ in case are separate tags. A blank or repeated
    // name changes nothing, but the text is still cleared.
    if (name !== '' && !value.includes(name)) onChange([...value, name])
    type('')
  }

  function handleKeyDown(event: KeyboardEvent) {
    // With no suggestions the upper bound is -1, so the highlight stays at NONE. With three,
    // pressing down stops at index 2.
    if (event.key === 'ArrowDown') setHighlight(Math.min(highlight + 1, suggestions.length - 1))
    else if (event.key === 'ArrowUp') setHighlight(Math.max(highlight - 1, NONE))
    else if (event.key === 'Enter') addTag(suggestions[highlight]?.name ?? text.trim())
    else if (event.key === 'Backspace' && text === '') onChange(value.slice(0, -1))
    else return
    // Reached only by the keys handled above. For Enter it keeps the browser from submitting a
    // surrounding form when the user only means to add a tag.
    event.preventDefault()
  }

  const prompt = isLoading ? 'Loading CRAN list…' : 'Type a package name…'
  return (
    <div ref={frame} className="relative">
      <label htmlFor={id} className="grid gap-1">
        <span className="text-muted">Package(s)</span>
        <span
          className={cn(
            FIELD_SURFACE,
            'flex h-auto min-h-7 cursor-text flex-wrap items-center gap-1 p-0.75 focus-within:border-accent hover:focus-within:border-accent',
          )}
        >
          {value.map((name) => (
            <Tag key={name} name={name} onRemove={() => onChange(value.filter((other) => other !== name))} />
          ))}
          {isLoading && <Spinner className="ml-1 size-3.5" />}
          <input
            id={id}
            role="combobox"
            aria-label="Package(s)"
            aria-expanded={suggestions.length > 0}
            aria-controls={`${id}-list`}
            aria-activedescendant={suggestions[highlight] && `${id}-list-${highlight}`}
            autoComplete="off"
            spellCheck={false}
            data-autofocus
            placeholder={value.length === 0 ? prompt : undefined}
            className="h-5 min-w-24 flex-1 px-1 outline-none"
            value={text}
            onChange={(event) => type(event.target.value)}
            onKeyDown={handleKeyDown}
            onBlur={() => setDismissed(true)}
          />
        </span>
      </label>
      {suggestions.length > 0 && (
        <Suggestions id={`${id}-list`} {...{ suggestions, highlight }} onHighlight={setHighlight} onPick={addTag} />
      )}
    </div>
  )
}

/**
 * The button is left out of the tab order, as Backspace in the empty field removes the last tag
 * from the keyboard. Inside a disabled fieldset, such as the one PackageDialog has while busy, it
 * counts as disabled and is hidden.
 */
function Tag({ name, onRemove }: { name: string; onRemove(): void }) {
  return (
    <span className="flex h-5 items-center gap-1 rounded bg-pick px-1.5">
      {name}
      <button
        type="button"
        tabIndex={-1}
        aria-label={`Remove ${name}`}
        className="text-muted hover:text-fg disabled:hidden"
        onClick={onRemove}
      >
        <X className="size-3" />
      </button>
    </span>
  )
}

type SuggestionsProps = {
  id: string
  suggestions: CranPackage[]
  highlight: number
  onHighlight(index: number): void
  onPick(name: string): void
}

/**
 * Keys are indexes because a name can occur twice, as when a package is installed in two
 * libraries. Hovering and the arrow keys set the same highlight, so Enter also takes the option
 * under the mouse. Picking happens on mouse down, and that event must go on bubbling to the list,
 * whose handler keeps the field from blurring.
 */
function Suggestions({ id, suggestions, highlight, onHighlight, onPick }: SuggestionsProps) {
  return (
    <div
      id={id}
      role="listbox"
      tabIndex={-1}
      className="floating absolute inset-x-0 z-10 mt-1 max-h-48 overflow-y-auto p-1"
      // The focus stays in the text field.
      onMouseDown={(event) => event.preventDefault()}
    >
      {suggestions.map(({ name, title }, index) => (
        <div
          key={index}
          ref={index === highlight ? reveal : null}
          id={`${id}-${index}`}
          role="option"
          tabIndex={-1}
          aria-selected={index === highlight}
          className="flex h-5.5 items-center gap-2 rounded px-2 aria-selected:bg-pick"
          onMouseEnter={() => onHighlight(index)}
          onMouseDown={() => onPick(name)}
        >
          <span className="font-medium">{name}</span>
          <span className="truncate text-muted">{title}</span>
        </div>
      ))}
    </div>
  )
}

import { Popover } from 'radix-ui'
import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { cn } from './cn'
import { Input } from './fields'
import { complete, suggestionsAt } from './formula-completion'

export const R_FUNCTIONS: readonly string[] = `
  abs ceiling floor round sqrt log log10 exp sum prod cumsum cumprod diff mean median var sd max min range
  which.max which.min is.na is.nan is.null is.numeric is.character is.integer as.numeric as.character as.integer
  as.logical as.Date paste paste0 nchar substr toupper tolower trimws gsub sub grepl ifelse pmax pmin rank rev sort
  order unique duplicated table nrow ncol length seq seq_along rep`
  .trim()
  .split(/\s+/)

type Props = {
  value: string
  onChange(text: string): void
  suggestions: readonly string[]
  /** Enter while the list is closed. Without it, Enter does what it does in any field. */
  onEnter?(): void
  placeholder?: string
  className?: string
}

/** A one-line box for an R expression that completes names. */
export function FormulaInput(props: Props) {
  const { value, onChange, suggestions, onEnter, placeholder = 'e.g. A + B  or  sqrt(x)', className } = props
  const input = useRef<HTMLInputElement>(null)
  const listId = useId()
  const [matches, setMatches] = useState<readonly string[]>([])
  const [active, setActive] = useState(0)
  const activeWord = matches[active]
  const close = () => setMatches([])

  function insert(word: string) {
    const { text, caret } = complete(value, input.current?.selectionStart ?? value.length, word)
    close()
    onChange(text)
    // Set here as well, so that the caret is in its place before the next key arrives.
    if (input.current) input.current.value = text
    input.current?.setSelectionRange(caret, caret)
  }

  function onKeyDown(event: KeyboardEvent) {
    const keys: Record<string, (() => void) | undefined> =
      activeWord === undefined
        ? { Enter: onEnter }
        : {
            ArrowDown: () => setActive(Math.min(active + 1, matches.length - 1)),
            ArrowUp: () => setActive(Math.max(active - 1, 0)),
            Enter: () => insert(activeWord),
            Tab: () => insert(activeWord),
          }
    const action = keys[event.key]
    if (!action || event.nativeEvent.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    action()
  }

  return (
    <Popover.Root open={activeWord !== undefined} onOpenChange={close}>
      <Popover.Anchor asChild>
        <Input
          ref={input}
          role="combobox"
          aria-expanded={activeWord !== undefined}
          aria-controls={listId}
          aria-activedescendant={activeWord && `${listId}-${active}`}
          className={cn('font-mono', className)}
          value={value}
          placeholder={placeholder}
          onKeyDown={onKeyDown}
          onChange={({ target }) => {
            onChange(target.value)
            setMatches(suggestionsAt(target.value, target.selectionStart ?? target.value.length, suggestions))
            setActive(0)
          }}
        />
      </Popover.Anchor>
      <Popover.Portal>
        <Popover.Content
          id={listId}
          role="listbox"
          align="start"
          sideOffset={2}
          className="floating z-60 w-(--radix-popover-trigger-width) p-1 font-mono text-xs"
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onInteractOutside={(event) => event.target === input.current && event.preventDefault()}
        >
          {matches.map((word, index) => (
            <div
              key={index}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === active}
              className="truncate rounded px-2 leading-6 aria-selected:bg-pick"
              onMouseMove={() => setActive(index)}
              onMouseDown={(event) => {
                event.preventDefault()
                insert(word)
              }}
            >
              {word}
            </div>
          ))}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

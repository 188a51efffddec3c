import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { clamp } from '../clamp'

type Options<Item> = {
  items: readonly Item[]
  /** The list has closed by then; a picker of several entries opens it again. */
  onPick(item: Item): void
  /** Enter while there is nothing to pick. Without it, Enter does what it does in any field. */
  onEnter?(): void
  /** The user closed the list without picking. */
  onDismiss?(by: 'escape' | 'outside'): void
  /** False for a list that only typing opens. */
  opensOnArrow?: boolean
}

export type OptionListState<Item> = ReturnType<typeof useOptionList<Item>>

/**
 * The behaviour of a list under a text field: the highlight, the keys and the field's attributes. Spread `inputProps`
 * on the field, call `open` when its text changes (and on focus, if wanted), and draw the list with `OptionList`.
 */
export function useOptionList<Item>({ items, onPick, onEnter, onDismiss, opensOnArrow = true }: Options<Item>) {
  const id = useId()
  const input = useRef<HTMLInputElement>(null)
  const [isOpen, setOpen] = useState(false)
  const [highlight, setActive] = useState(0)
  const active = clamp(highlight, 0, items.length - 1)
  const activeItem = isOpen ? items[active] : undefined

  /** Opens the list with the highlight on its first entry, or on `index`. */
  function open(index = 0) {
    setOpen(true)
    setActive(index)
  }
  function pick(item: Item) {
    setOpen(false)
    onPick(item)
  }
  function dismiss(by: 'escape' | 'outside') {
    setOpen(false)
    onDismiss?.(by)
  }

  function onKeyDown(event: KeyboardEvent) {
    const keys: Record<string, (() => void) | undefined> =
      activeItem === undefined
        ? { Enter: onEnter, ArrowDown: opensOnArrow ? () => open() : undefined }
        : {
            ArrowDown: () => setActive(Math.min(active + 1, items.length - 1)),
            ArrowUp: () => setActive(Math.max(active - 1, 0)),
            Enter: () => pick(activeItem),
            Tab: event.shiftKey ? undefined : () => pick(activeItem),
          }
    const action = keys[event.key]
    if (!action || event.nativeEvent.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    action()
  }

  const inputProps = {
    ref: input,
    role: 'combobox',
    'aria-expanded': activeItem !== undefined,
    'aria-controls': id,
    'aria-activedescendant': activeItem === undefined ? undefined : `${id}-${active}`,
    onKeyDown,
    onBlur: () => isOpen && dismiss('outside'),
  }
  return { id, input, inputProps, items, isOpen, active, setActive, open, close: () => setOpen(false), pick, dismiss }
}

/** The items whose text holds `search` anywhere, in any letter case. */
export function containing<Item>(items: readonly Item[], search: string, textOf: (item: Item) => string): Item[] {
  const wanted = search.toLowerCase()
  return items.filter((item) => textOf(item).toLowerCase().includes(wanted))
}

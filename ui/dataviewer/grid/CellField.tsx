import { type ChangeEvent, type KeyboardEvent, useCallback, useRef, useState } from 'react'
import { editInitialValue } from './cells'
import type { Direction } from './geometry'

type Props = {
  /** Undefined while the row is on its way. */
  cell: string | undefined
  /** `text` is null when there is nothing to write; `direction` is null when the editor is to close. */
  onFinish(text: string | null, direction: Direction | null): void
  onEscape(): void
  onType(): void
}

const DIRECTIONS: Record<string, Direction> = { Enter: 'down', ArrowDown: 'down', ArrowUp: 'up', Tab: 'right' }

/** The editor of one cell. Every cell gets a field of its own. */
export function CellField({ cell, onFinish, onEscape, onType }: Props) {
  const [typed, setTyped] = useState<{ text: string; opening: string } | null>(null)
  // The loss of focus that follows a key must not write a second time.
  const finished = useRef(false)

  function finish(direction: Direction | null) {
    if (finished.current) return
    finished.current = true
    onFinish(typed && typed.text !== typed.opening ? typed.text : null, direction)
  }

  function onKeyDown(event: KeyboardEvent) {
    const direction = event.key === 'Tab' && event.shiftKey ? 'left' : DIRECTIONS[event.key]
    if (event.nativeEvent.isComposing || (!direction && event.key !== 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    if (direction) return finish(direction)
    finished.current = true
    onEscape()
  }

  const takeFocus = useCallback((field: HTMLInputElement | HTMLTextAreaElement | null) => {
    field?.focus({ preventScroll: true })
    field?.select()
  }, [])

  const shown = editInitialValue(cell)
  // An input would drop the line breaks of a text without a word.
  const Field = /[\r\n]/.test(typed?.opening ?? shown) ? 'textarea' : 'input'
  return (
    <Field
      ref={takeFocus}
      aria-label="Cell value"
      spellCheck={false}
      autoComplete="off"
      className="absolute inset-0 size-full resize-none overflow-hidden rounded-xs bg-canvas px-2 text-fg not-italic outline-2 outline-accent -outline-offset-2 [text-align:inherit]"
      value={typed?.text ?? shown}
      onChange={({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
        setTyped({ text: target.value, opening: typed?.opening ?? shown })
        onType()
      }}
      onKeyDown={onKeyDown}
      onBlur={() => finish(null)}
    />
  )
}

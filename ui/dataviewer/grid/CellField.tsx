import { type ChangeEvent, type KeyboardEvent, useCallback, useRef, useState } from 'react'
import { cn } from '@/core/components/cn'
import { editInitialValue } from './cells'
import type { Direction } from './geometry'

type Props = {
  /** Undefined while the row is on its way. */
  cell: string | undefined
  /** A field of several lines grows upwards, where there is more room. */
  upwards: boolean
  /** `text` is null when there is nothing to write; `direction` is null when the editor is to close. */
  onFinish(text: string | null, direction: Direction | null): void
  onEscape(): void
  onType(): void
}

const DIRECTIONS: Record<string, Direction> = { Enter: 'down', ArrowDown: 'down', ArrowUp: 'up', Tab: 'right' }

type Typing = { text: string; opening: string }

function changedText({ text, opening }: Typing): string | null {
  // A text area turns every line break into a line feed.
  const restored = opening.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text
  return restored === opening ? null : restored
}

/** The editor of one cell. Every cell gets a field of its own. */
export function CellField({ cell, upwards, onFinish, onEscape, onType }: Props) {
  const [typed, setTyped] = useState<Typing | null>(null)
  // The loss of focus that follows a key must not write a second time.
  const finished = useRef(false)

  function finish(direction: Direction | null) {
    if (finished.current) return
    finished.current = true
    onFinish(typed && changedText(typed), direction)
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

  const opening = typed?.opening ?? editInitialValue(cell)
  // An input would drop the line breaks of a text without a word.
  const hasLines = /[\r\n]/.test(opening)
  const Field = hasLines ? 'textarea' : 'input'
  return (
    <Field
      // Selected anew when R changes it before anything was typed: a 7 typed over the 1 that was TRUE is no 17.
      key={opening}
      ref={takeFocus}
      aria-label="Cell value"
      spellCheck={false}
      autoComplete="off"
      className={cn(
        'absolute left-0 w-full rounded-xs bg-canvas px-2 text-fg not-italic outline-2 outline-accent -outline-offset-2 [text-align:inherit]',
        upwards ? 'bottom-0' : 'top-0',
        hasLines ? 'field-sizing-content max-h-24 min-h-full resize-none py-1 leading-4.5' : 'h-full',
      )}
      value={typed?.text ?? opening}
      onChange={({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
        setTyped({ text: target.value, opening })
        onType()
      }}
      onKeyDown={onKeyDown}
      onBlur={() => finish(null)}
    />
  )
}

/*
 * Runs the console's input box: it sends code to R, recalls earlier inputs and takes in completion
 * candidates. React state holds the text while the caret lives in the DOM, and write keeps the two
 * in step. textBoxHost is the completer's access to the box: it reads the element directly and
 * changes it through write. Apart from the shortcut for a manual query, a key is offered to the
 * completer first, and only what that leaves can send or recall.
 */
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { runCode } from '@/core/r/run'
import { useSessionStore } from '@/core/stores/session'
import { CompletionPopup } from '../completion/CompletionPopup'
import type { CompletionHost } from '../completion/completer'
import { useCompletion } from '../completion/use-completion'
import { getTextareaCaretRect } from './caret-rect'

function textBoxHost(ref: RefObject<HTMLTextAreaElement | null>, write: (text: string, caret: number) => void) {
  const host: CompletionHost = {
    place() {
      const box = ref.current
      // Without the focus there is no place to complete at.
      return box && box === document.activeElement ? { text: box.value, offset: box.selectionStart } : null
    },
    caretRect: (from) => ref.current && getTextareaCaretRect(ref.current, from),
    // `caret` counts from the start of the inserted text: `mean()` with caret 5, put in at 5,
    // leaves the caret at 10, between the parentheses.
    insert({ from, to, insertText, caret }) {
      const text = ref.current?.value ?? ''
      write(text.slice(0, from) + insertText + text.slice(to), from + caret)
    },
  }
  return host
}

export function ConsoleInput({ box }: { box: RefObject<HTMLTextAreaElement | null> }) {
  const [text, setText] = useState('')
  /** The recalled entry of the input history; null while the text is the user's own. */
  const recalled = useRef<number | null>(null)
  // The host is made once and keeps the `write` of the first render, so `write` must not read
  // `text` or other values that change between renders.
  const completer = useCompletion(() => textBoxHost(box, write))

  // The box is as high as its lines; empty, it is one row however long the placeholder.
  useLayoutEffect(() => {
    if (!box.current) return
    // Reset first, since scrollHeight is not less than the current height and the box could
    // otherwise not shrink.
    box.current.style.height = 'auto'
    if (text) box.current.style.height = `${box.current.scrollHeight}px`
  }, [text])

  function write(next: string, caret = next.length) {
    // The new text must be in the box before the caret is set; otherwise the position would apply
    // to the old text.
    flushSync(() => setText(next))
    box.current?.setSelectionRange(caret, caret)
  }

  function send() {
    const code = text.trim()
    if (!code) return
    recalled.current = null
    setText('')
    void runCode(code)
  }

  function recall(step: 1 | -1) {
    const history = useSessionStore.getState().consoleInputHistory
    if (recalled.current === null && (step === 1 || history.length === 0)) return
    // With 3 entries, going up from the user's own text gives 2, then 1, then stays at 0. Going
    // down from 2 gives 3, which is past the end: the recall is over and the box becomes empty.
    const position = Math.max(0, (recalled.current ?? history.length) + step)
    recalled.current = position < history.length ? position : null
    write(history[position] ?? '')
  }

  /** True when the key was used, and its default isn't wanted. */
  function handleKey({ key, code, ctrlKey, metaKey, shiftKey, currentTarget }: KeyboardEvent<HTMLTextAreaElement>) {
    if (code === 'Space' && (ctrlKey || metaKey)) completer.query('manual')
    else if (completer.handleKey(key)) return true
    else if (key === 'Enter' && !shiftKey) send()
    else if (key === 'ArrowUp' && !text.slice(0, currentTarget.selectionStart).includes('\n')) recall(-1)
    else if (key === 'ArrowDown' && !text.slice(currentTarget.selectionEnd).includes('\n')) recall(1)
    else return false
    return true
  }

  return (
    <>
      <label className="flex max-h-3/5 flex-none cursor-text items-start gap-[1ch] overflow-y-auto border-t px-3 py-2 font-mono text-xs">
        <span className="font-semibold text-accent">&gt;</span>
        <textarea
          ref={box}
          aria-label="R console input"
          rows={1}
          value={text}
          placeholder="Type R code here... (Shift+Enter for newline)"
          spellCheck={false}
          autoComplete="off"
          className="min-w-0 flex-1 resize-none overflow-hidden caret-accent outline-none placeholder:truncate"
          onChange={(event) => {
            // After an edit the next ArrowUp starts again from the newest entry.
            recalled.current = null
            // Grown first, so that the list is hung at the caret's new place.
            flushSync(() => setText(event.target.value))
            completer.query()
          }}
          onKeyDown={(event) => {
            // While an input method is composing, Enter confirms its text and must not send the
            // code.
            if (!event.nativeEvent.isComposing && handleKey(event)) event.preventDefault()
          }}
          onMouseDown={completer.close}
          onBlur={completer.close}
        />
      </label>
      <CompletionPopup completer={completer} />
    </>
  )
}

/*
 * Takes the user's message, offers object names to complete it, and starts or stops a send. The
 * suggestions are worked out from the text at each drawing, while the list hook keeps which row is
 * active and whether the list is open. Keys pass through `handleKeyDown` first, and what it
 * doesn't settle goes to the hook. On a send the text stays in the box until `handleSend` calls
 * back.
 */
import { SendHorizontal, Square } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { FIELD_SURFACE } from '@/core/components/fields'
import { OptionRows } from '@/core/components/OptionList'
import { Spinner } from '@/core/components/Spinner'
import { useOptionList } from '@/core/components/use-option-list'
import { handleSend, stopSend } from '../send'
import { useAiStore } from '../store'
import { suggestNames, withName } from './completion'

export function MessageBox({ objectNames, contextSize }: { objectNames: readonly string[]; contextSize: number }) {
  const isGathering = useAiStore((s) => s.isGathering)
  const isStreaming = useAiStore((s) => s.isStreaming)
  const [input, setInput] = useState('')
  const box = useRef<HTMLTextAreaElement>(null)
  const suggestions = suggestNames(input, objectNames)
  const list = useOptionList({ items: suggestions, onPick: insertSuggestion, onEnter: send, opensOnArrow: false })
  // Undefined while the list is closed or has no such row. It decides both whether the list is
  // drawn and whether Tab completes.
  const selected = list.isOpen ? suggestions[list.active] : undefined

  // A disabled box loses the focus. It gets it back unless the user has gone on to work elsewhere.
  useEffect(() => {
    // The body is the active element when nothing has the focus. This also runs on mounting, so a
    // newly opened panel takes the focus if it is free.
    if (!isStreaming && document.activeElement === document.body) box.current?.focus()
  }, [isStreaming])

  // `input` is the text as it was at the send. If `plot(x)` was sent and the box now holds
  // `plot(x) and y`, ` and y` stays; if its beginning was changed, the whole text stays.
  function send() {
    // What was typed on while R kept the send waiting belongs to the next message.
    void handleSend(input, contextSize, () =>
      setInput((now) => (now.startsWith(input) ? now.slice(input.length) : now)),
    )
  }
  function insertSuggestion(name: string) {
    setInput(withName(input, name))
    box.current?.focus()
  }
  function type(text: string) {
    setInput(text)
    // `suggestions` is still that of the last drawing. The same number of rows keeps the active
    // one, any other number goes back to the top.
    list.open(suggestNames(text, objectNames).length === suggestions.length ? list.active : 0)
  }
  function handleKeyDown(event: KeyboardEvent) {
    // Left to the box itself, which puts in the line break.
    if (event.key === 'Enter' && event.shiftKey) return
    if (event.key === 'Escape') return list.close()
    if (event.key !== 'Tab' || selected === undefined) return list.inputProps.onKeyDown(event)
    // Otherwise Tab would also move the focus out of the box.
    event.preventDefault()
    list.pick(selected)
  }

  // A press on the list would take the focus from the box, whose `onBlur` closes the list before
  // the click lands; hence the `preventDefault` on mouse down. The keys of the two buttons make
  // them separate elements, so the focus on one doesn't pass to the other.
  return (
    <div className="relative flex flex-col items-end gap-1.5">
      {selected !== undefined && (
        <div
          id={list.id}
          role="listbox"
          aria-label="Objects"
          className="floating absolute inset-x-0 bottom-full z-10 mb-1 p-1 font-mono text-xs"
          onMouseDown={(event) => event.preventDefault()}
        >
          <OptionRows list={list}>{(name) => <span className="truncate">{name}</span>}</OptionRows>
        </div>
      )}
      <textarea
        ref={box}
        rows={3}
        aria-label="Message"
        aria-controls={list.id}
        aria-activedescendant={list.inputProps['aria-activedescendant']}
        placeholder="Message… (Enter to send, Shift+Enter for new line)"
        spellCheck={false}
        className={cn(FIELD_SURFACE, 'h-auto resize-none py-1.5')}
        disabled={isStreaming}
        value={input}
        onChange={({ target }) => type(target.value)}
        onKeyDown={handleKeyDown}
        onFocus={() => list.open(list.active)}
        onBlur={list.close}
      />
      {isStreaming ? (
        <Button key="stop" variant="outline" size="sm" className="text-error" onClick={stopSend}>
          <Square className="size-3 fill-current" />
          Stop
        </Button>
      ) : (
        <Button key="send" size="sm" disabled={input.trim() === ''} onClick={send}>
          {isGathering ? <Spinner className="size-3.5 text-current" /> : <SendHorizontal className="size-3.5" />}
          Send
        </Button>
      )}
    </div>
  )
}

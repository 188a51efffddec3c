/*
 * Edits a label template as plain text and can insert a column name in braces where the caret last
 * stood. The caret is noted on blur, because a click on the list takes the focus away; insertField
 * builds the new text from it and then gives focus and caret back. The text belongs to the caller
 * and passes through value and onChange.
 */
import { ChevronDown } from 'lucide-react'
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import { Button } from '@/core/components/Button'
import { Input } from '@/core/components/fields'
import type { Bound } from '@/core/controls/bind'
import { Note } from '@/core/controls/Section'
import { useUnfolded } from '@/core/controls/use-unfolded'
import type { LayerDataColumn } from './symbology'

/** The text of a layer's labels, with a list that inserts a column at the caret. */
export function TemplateField({ value, onChange, columns }: Bound<string> & { columns: readonly LayerDataColumn[] }) {
  const input = useRef<HTMLInputElement>(null)
  /** Null until the user has been in the field. */
  const caret = useRef<number | null>(null)
  const [isListOpen, toggleList] = useUnfolded('columns')

  const insertField = (name: string) => {
    // Without a noted caret the column goes to the end: "City: " has length 6, so NAME gives
    // "City: {NAME}" and the caret lands at 12, behind the brace.
    const position = caret.current ?? value.length
    const upToCaret = `${value.slice(0, position)}{${name}}`
    // The caret can be placed only once the new text stands in the field.
    flushSync(() => onChange(upToCaret + value.slice(position)))
    toggleList()
    // The focus left the input for the list, so it is returned before the caret is set and typing
    // can go on.
    input.current?.focus()
    input.current?.setSelectionRange(upToCaret.length, upToCaret.length)
  }

  return (
    <>
      <div className="flex gap-2">
        <Input
          ref={input}
          aria-label="Label template"
          placeholder="e.g. {NAME} or City: {NAME}"
          className="font-mono"
          value={value}
          onChange={({ target }) => onChange(target.value)}
          onBlur={({ target }) => {
            // With text selected this is the start of the selection, so a column is inserted
            // before that text and does not replace it.
            caret.current = target.selectionStart
          }}
        />
        {columns.length > 0 && (
          <Button variant="outline" size="sm" className="pr-2" aria-expanded={isListOpen} onClick={toggleList}>
            + Field
            <ChevronDown className="size-3.5 text-muted" />
          </Button>
        )}
      </div>
      {isListOpen && (
        <fieldset aria-label="Columns" className="max-h-40 min-w-0 overflow-y-auto rounded-md border bg-canvas p-1">
          {columns.map(({ name, type }) => (
            <Button key={name} variant="ghost" size="xs" className="flex w-full" onClick={() => insertField(name)}>
              <span className="truncate font-mono text-fg">{name}</span>
              <span className="ml-auto text-2xs">{type}</span>
            </Button>
          ))}
        </fieldset>
      )}
      <Note>
        Use <span className="font-mono text-soft">{'{FIELD}'}</span> to insert feature attribute values
      </Note>
    </>
  )
}

/*
 * Shows a small form for the attributes of a newly added row, for as long as the edit store holds
 * a prompt. The form reads the row's columns from R, offers a blank text for each one that isn't a
 * geometry, and hands the typed list to `saveAttributes`. Skipping clears the prompt, which takes
 * the form away; snoozing also sets a flag in the store. A failed save leaves the form open with
 * its message.
 */
import { Check, X } from 'lucide-react'
import { type FormEvent, type KeyboardEvent, useEffect, useState } from 'react'
import { isGeomColumn } from '@/core/column-types'
import { Button } from '@/core/components/Button'
import { Checkbox, ErrorLine, Field, Input } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { rClient } from '@/core/r/client'
import { errorMessage } from '@/core/r/errors'
import { settled } from '@/core/r/run'
import { displayName } from './session'
import { saveAttributes, type TypedAttribute } from './staging/attributes'
import { type AttributePrompt, editStore, useGeometryEditStore } from './store'

const SNOOZE_TITLE =
  "Don't show this popup again until you save your edits — the map keeps focus so Enter keeps adding features"

const skip = () => editStore().setAttributePrompt(null)

function snooze() {
  editStore().setAttributePromptSnoozed(true)
  skip()
}

/**
 * Bound to the form, so it acts only while the focus is inside.
 */
function skipOnEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape') return
  event.preventDefault()
  skip()
}

/**
 * Reads a single row, since just the columns matter and its values are dropped. The first argument
 * is the part of the path before a `$` or `[`: `lst$roads` gives `lst`.
 */
async function blankFields({ accessPath, envName, row }: AttributePrompt): Promise<TypedAttribute[]> {
  const reply = await settled(
    rClient.getObjectDataFrame(accessPath.split(/[$[]/)[0] ?? accessPath, envName, accessPath, row, 1),
  )
  // An empty list, unlike null, tells the form that loading is over.
  if (!reply.success) return []
  // Storages are matched by index, so this must come before the filter: with a geometry in column
  // 1, column 2 would otherwise get the storage of column 1.
  const fields = reply.columns.map((column, i) => ({ ...column, storage: reply.storages[i], text: '' }))
  return fields.filter(({ type }) => !isGeomColumn(type))
}

function FieldList({
  fields,
  onChange,
}: {
  /**
   * Null while the columns are being read, empty if there are none to fill in.
   */
  fields: TypedAttribute[] | null
  onChange(fields: TypedAttribute[]): void
}) {
  if (!fields?.length) return <p className="text-muted">{fields ? 'No attribute columns.' : 'Loading columns…'}</p>
  // A change passes up a copy of the list with one entry replaced. The index can be the key
  // because fields are never reordered.
  return fields.map((field, i) => (
    <Field
      key={i}
      label={
        <span className="block truncate" title={`${field.name} (${field.type})`}>
          {field.name}
        </span>
      }
    >
      <Input
        autoFocus={i === 0}
        placeholder="NA"
        value={field.text}
        className="h-6"
        onChange={(event) => onChange(fields.with(i, { ...field, text: event.target.value }))}
      />
    </Field>
  ))
}

function AttributeForm({ prompt }: { prompt: AttributePrompt }) {
  const [fields, setFields] = useState<TypedAttribute[] | null>(null)
  const [saving, setSaving] = useState(false)
  const [mistake, setMistake] = useState('')

  // An answer that arrives after the form has closed, or for an earlier prompt, is dropped; it
  // must not overwrite the fields of the current one.
  useEffect(() => {
    let wanted = true
    void blankFields(prompt).then((blank) => wanted && setFields(blank))
    return () => {
      wanted = false
    }
  }, [prompt])

  async function save(event: FormEvent) {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault()
    setSaving(true)
    // The catch turns a failure into text, so the line after it runs either way and the buttons
    // work again. The typed fields are untouched, ready for another try.
    await saveAttributes(prompt, fields ?? []).catch((failure) => setMistake(errorMessage(failure)))
    setSaving(false)
  }

  // Rows count from 0 in the prompt and from 1 in the title: row 4 reads "row 5".
  const title = `New feature — ${displayName(prompt.accessPath)} row ${prompt.row + 1}`
  return (
    <form
      role="dialog"
      aria-label={title}
      data-export-hide
      className="floating absolute right-11 bottom-3 z-20 flex max-h-[min(22rem,calc(100%-1.5rem))] w-80 max-w-[calc(100%-3.5rem)] animate-appear flex-col text-xs"
      onSubmit={save}
      onKeyDown={skipOnEscape}
    >
      <header className="flex h-8 flex-none items-center gap-2 border-b pr-1 pl-3">
        <span className="flex-1 truncate font-semibold">{title}</span>
        <IconButton icon={X} label="Skip attribute entry" onClick={skip} />
      </header>
      <div className="flex min-h-0 flex-col gap-1 overflow-y-auto px-3 py-2">
        <FieldList fields={fields} onChange={setFields} />
      </div>
      <ErrorLine className="flex-none px-3 pb-2">{mistake}</ErrorLine>
      <footer className="flex flex-none items-center gap-1.5 border-t px-3 py-2">
        <span title={SNOOZE_TITLE} className="flex min-w-0 flex-1">
          <Checkbox checked={false} onChange={snooze} className="text-muted">
            <span className="leading-tight">Ignore until next save</span>
          </Checkbox>
        </span>
        <Button variant="outline" size="sm" disabled={saving} onClick={skip}>
          Skip
        </Button>
        <Button type="submit" size="sm" disabled={saving || !fields}>
          <Check className="size-3.5" /> Save
        </Button>
      </footer>
    </form>
  )
}

/** Asks for the attribute values of a row that was added while drawing. */
export function AttributePopover() {
  const prompt = useGeometryEditStore((state) => state.attributePrompt)
  // The key gives each added row a form of its own. Without it, text typed for one row would still
  // stand there for the next until its columns were read.
  return prompt && <AttributeForm key={`${prompt.envName}::${prompt.accessPath}::${prompt.row}`} prompt={prompt} />
}

/*
 * Lets the user choose a server, remove an added one, or add another by name and URL. The list and
 * the choice belong to the parent; kept here are the text of the small form and the state of the
 * request that adds. A successful add chooses the new server by its id and then resets the form,
 * while a failed one leaves the form open beside its error.
 */
import { Plus, Trash2 } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Input } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { Spinner } from '@/core/components/Spinner'
import type { ApiServer } from './contract'
import { SearchableSelect } from './SearchableSelect'
import { useRequest } from './use-request'

type ServerPickerProps = {
  servers: ApiServer[]
  chosen?: ApiServer
  onChoose(id: string): void
  /**
   * Must resolve to the stored server, because its `id` is what gets chosen next.
   */
  onAdd(name: string, url: string): Promise<ApiServer>
  onRemove(id: string): void
}

/**
 * Serves as the first state and as the reset after a successful add. Cancel and the toggle button
 * change `isOpen` alone, so half-typed text is still there when the form opens again.
 */
const CLOSED_FORM = { isOpen: false, name: '', url: '' }

export function ServerPicker({ servers, chosen, onChoose, onAdd, onRemove }: ServerPickerProps) {
  const [form, setForm] = useState(CLOSED_FORM)
  const adding = useRequest<ApiServer>()
  // The URL must hold more than spaces and no add may be running. The name isn't tested, so
  // `onAdd` has to cope with an empty one.
  const canAdd = !adding.loading && form.url.trim() !== ''

  async function add() {
    // Both strings go on as typed. A run without a result ends at the next line, before the form
    // is reset, so the user can correct the text and try again.
    const added = (await adding.run(() => onAdd(form.name, form.url)))?.value
    if (!added) return
    onChoose(added.id)
    setForm(CLOSED_FORM)
  }

  // Gives both inputs their value and handlers. The spread keeps the other text and `isOpen` when
  // one key changes.
  const box = (key: 'name' | 'url') => ({
    value: form[key],
    onChange: ({ target }: { target: { value: string } }) => setForm({ ...form, [key]: target.value }),
    // Enter doesn't pass through the button, so its disabled state wouldn't stop a second request;
    // the same `canAdd` test has to stand here.
    onKeyDown: (event: KeyboardEvent) => event.key === 'Enter' && canAdd && add(),
  })

  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center justify-between text-muted">
        Server
        <Button
          variant="link"
          size="xs"
          className="h-4.5"
          aria-expanded={form.isOpen}
          onClick={() => setForm({ ...form, isOpen: !form.isOpen })}
        >
          <Plus /> Add server
        </Button>
      </div>
      <div className="flex gap-2">
        <SearchableSelect
          label="Server"
          placeholder="Select a server"
          value={chosen?.id}
          options={servers.map(({ id, label }) => ({ value: id, label }))}
          onChange={onChoose}
        />
        {chosen && !chosen.builtin && (
          <IconButton icon={Trash2} label="Remove this server" className="size-7" onClick={() => onRemove(chosen.id)} />
        )}
      </div>
      <p className="select-text truncate font-mono text-2xs text-muted">{chosen?.baseUrl}</p>
      {form.isOpen && (
        <fieldset aria-label="Add server" className="mt-1 flex min-w-0 flex-col gap-2 rounded-md border p-3">
          <div className="flex gap-2">
            <Input autoFocus aria-label="Server name" placeholder="Server name" className="w-64" {...box('name')} />
            <Input
              aria-label="Base URL"
              placeholder="Base URL, e.g. https://example.org/api"
              className="flex-1 font-mono"
              {...box('url')}
            />
          </div>
          <div className="flex items-center justify-end gap-2">
            <ErrorLine className="flex-1">{adding.error}</ErrorLine>
            <CancelButton onClick={() => setForm({ ...form, isOpen: false })} />
            <Button size="sm" disabled={!canAdd} onClick={add}>
              {adding.loading && <Spinner className="size-3.5 text-current" />}
              {adding.loading ? 'Checking…' : 'Add & verify'}
            </Button>
          </div>
        </fieldset>
      )}
    </div>
  )
}

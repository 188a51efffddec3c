/*
 * Lays out the whole dialog around one name field, which keeps the keyboard focus while the mouse
 * works the places, path and list. Keys and clicks change the state in useChooser, and what is
 * drawn follows from that. Submitting the form confirms the name or selection; the answer may
 * close the window, enter a folder or raise the question about replacing a file. While that
 * question or the one for a new folder is open, the dialog's own Escape key is off.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { ErrorLine, Input, Select } from '@/core/components/fields'
import type { FileFilter } from '../../platform'
import type { ChooserSetup } from '../protocol'
import { EntryList, rowId } from './EntryList'
import { NewFolderDialog } from './NewFolderDialog'
import { PathBar } from './PathBar'
import { Places } from './Places'
import { ask } from './requests'
import { type Chooser, useChooser } from './use-chooser'

const CONFIRM_LABELS = { 'open-file': 'Open', 'open-folder': 'Select Folder', save: 'Save' }
/**
 * A key missing here has no step, which is how handleKey tells that it does not move the
 * selection.
 */
const ROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: 12, PageUp: -12 }

function filterLabel({ name, extensions }: FileFilter): string {
  // Up to three extensions are spelled out, as in "R Scripts (.R)"; a longer list would crowd the
  // menu.
  if (extensions.includes('*') || extensions.length > 3) return name
  return `${name} (${extensions.map((extension) => `.${extension}`).join(', ')})`
}

/** The focus stays in the name field, so its keys work the list too. */
function handleKey(event: KeyboardEvent, chooser: Chooser): void {
  const { entries, selected, parent, name } = chooser
  const step = ROW_STEPS[event.key]
  // Holding Backspace to clear the name must not run on into the parent folders, so repeats are
  // ignored and a fresh press is needed.
  if ((event.altKey && event.key === 'ArrowUp') || (event.key === 'Backspace' && name === '' && !event.repeat)) {
    if (parent) void chooser.visit(parent.path)
  } else if (selected?.isFolder && (event.key === 'Enter' || event.key === 'ArrowRight')) {
    // Must come before the form sees Enter: in a folder dialog submitting would choose the
    // selected folder, while Enter here opens it.
    void chooser.activate(selected)
  } else if (step) {
    // With nothing selected the index starts at -1, so ArrowDown gives 0, the first row, and
    // PageDown gives 11.
    const index = (selected ? entries.indexOf(selected) : -1) + step
    // Clamped to the ends of the list: ArrowUp with no selection gives -2, which becomes 0. In an
    // empty list this finds undefined, and nothing is selected.
    const next = entries[Math.max(0, Math.min(entries.length - 1, index))]
    if (next) chooser.select(next)
  } else return
  // Reached only by keys handled above. It keeps Enter from submitting the form as well and the
  // arrows from moving the caret; other keys have returned and keep their usual effect.
  event.preventDefault()
}

export function FileChooser({ setup }: { setup: ChooserSetup }) {
  const { options, places } = setup
  const chooser = useChooser(setup)
  const { listing, toReplace, selected, cancel } = chooser
  const [isNamingFolder, setIsNamingFolder] = useState(false)
  const nameField = useRef<HTMLInputElement>(null)
  const hasQuestion = isNamingFolder || toReplace !== null

  // Runs at the start and again whenever a question closes, which brings the focus back to the
  // name field.
  useEffect(() => {
    if (hasQuestion) return
    const field = nameField.current
    field?.focus()
    // Selects the name without its extension, so typing replaces only that: in "plot.png" the
    // first four characters.
    field?.setSelectionRange(0, field.value.replace(/\.\w+$/, '').length)
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      // An Escape that something else has already handled must not close the dialog too.
      if (event.key === 'Escape' && !event.defaultPrevented) void ask('finish', null)
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [hasQuestion])

  return (
    <div className="flex h-full flex-col text-xs">
      <div
        className="flex min-h-0 flex-1"
        onMouseDownCapture={(event) => {
          // Pressing the mouse would move the focus to what lies under it. Preventing that does
          // not stop the click, so the buttons still work.
          event.preventDefault()
          nameField.current?.focus()
        }}
      >
        <Places places={places} current={listing.path} onVisit={chooser.visit} />
        <div className="flex min-w-0 flex-1 flex-col">
          <PathBar chooser={chooser} onNewFolder={options.canCreateFolders ? () => setIsNamingFolder(true) : null} />
          <EntryList key={listing.path} chooser={chooser} foldersOnly={options.kind === 'open-folder'} />
        </div>
      </div>
      <form
        className="grid flex-none gap-3 border-t bg-panel px-4 py-3"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and reload the page.
          event.preventDefault()
          void chooser.confirm()
        }}
      >
        <div className="flex items-center gap-2">
          <label htmlFor="name" className="pr-1 text-muted">
            Name
          </label>
          <Input
            id="name"
            ref={nameField}
            role="combobox"
            aria-expanded
            aria-controls="entries"
            aria-activedescendant={selected ? rowId(selected) : undefined}
            aria-invalid={chooser.error !== ''}
            placeholder={
              options.kind === 'save' ? 'A name for the file' : 'Type to search this folder, or enter a path'
            }
            value={chooser.name}
            onChange={(event) => chooser.type(event.target.value)}
            onKeyDown={(event) => handleKey(event, chooser)}
          />
          {options.filters && (
            <Select
              aria-label="File type"
              className="w-56 flex-none"
              value={chooser.filterIndex}
              onChange={(event) => chooser.setFilterIndex(Number(event.target.value))}
            >
              {options.filters.map((filter, index) => (
                <option key={filter.name} value={index}>
                  {filterLabel(filter)}
                </option>
              ))}
            </Select>
          )}
        </div>
        <div className="flex items-center justify-end gap-2">
          <ErrorLine className="flex-1">{chooser.error}</ErrorLine>
          <CancelButton onClick={cancel} />
          <Button type="submit" size="sm" className="min-w-18" disabled={!chooser.canConfirm}>
            {CONFIRM_LABELS[options.kind]}
          </Button>
        </div>
      </form>
      {isNamingFolder && (
        <NewFolderDialog parent={listing.path} onCreated={chooser.visit} onClose={() => setIsNamingFolder(false)} />
      )}
      {toReplace && (
        <ConfirmDialog
          title="Replace File?"
          confirmLabel="Replace"
          destructive
          onConfirm={() => ask('finish', toReplace.path)}
          onCancel={() => chooser.setToReplace(null)}
        >
          <b className="font-medium text-fg">{toReplace.name}</b> exists already. Its contents will be lost.
        </ConfirmDialog>
      )}
    </div>
  )
}

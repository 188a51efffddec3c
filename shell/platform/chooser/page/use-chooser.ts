/*
 * Holds the state of the dialog and turns user actions into requests to the shell. Visiting a
 * folder replaces the listing, and the visible entries are derived from it by search, file type
 * and hidden names. Confirming sends a name to "decide", whose answer finishes the dialog, enters
 * a folder or asks about replacing. Failed listings and decisions end up in the error text.
 */
import { useMemo, useRef, useState } from 'react'
import { errorMessage } from '../../../error-message'
import { matchesFilter } from '../filters'
import type { ChooserSetup, Decision, Entry } from '../protocol'
import { ask } from './requests'

export type Chooser = ReturnType<typeof useChooser>

/** The dialog's state and what can be done to it. */
export function useChooser({ options, start }: ChooserSetup) {
  const { kind, filters = [] } = options
  const [listing, setListing] = useState(start)
  const [name, setName] = useState(options.proposedName ?? '')
  const [search, setSearch] = useState('')
  const [selected, setSelected] = useState<Entry | null>(null)
  const [filterIndex, setFilterIndex] = useState(0)
  const [showsHidden, setShowsHidden] = useState(false)
  const [toReplace, setToReplace] = useState<Decision | null>(null)
  const [error, setError] = useState('')
  const lastVisit = useRef(0)

  const filter = filters[filterIndex]
  // A search that begins with a dot shows hidden names even when the switch is off. Folders pass
  // whatever the file type, so they can still be opened.
  const entries = useMemo(
    () =>
      listing.entries.filter(
        (entry) =>
          (showsHidden || search.startsWith('.') || !entry.name.startsWith('.')) &&
          (entry.isFolder || (kind !== 'open-folder' && matchesFilter(entry.name, filter))) &&
          entry.name.toLowerCase().includes(search.toLowerCase()),
      ),
    [listing, showsHidden, search, kind, filter],
  )

  const showFailure = (failure: unknown) => setError(errorMessage(failure))

  /** The name to save under stays while the user looks for its folder. */
  async function visit(folder: string, keepsName = kind === 'save') {
    const thisVisit = ++lastVisit.current
    const next = await ask('list', folder).catch(showFailure)
    // A slow listing must not replace a later one: if visit 2 began while visit 1 was waiting, 1
    // no longer equals the counter. A failed request leaves next undefined.
    if (!next || thisVisit !== lastVisit.current) return
    setListing(next)
    setSelected(null)
    setSearch('')
    setError('')
    if (!keepsName) setName('')
  }

  function type(text: string) {
    setName(text)
    setSelected(null)
    setError('')
    // Text with a slash or a leading "~" is a path, not a search, so the list stays whole.
    if (kind !== 'save') setSearch(/^~|[\\/]/.test(text) ? '' : text)
  }

  function select(entry: Entry) {
    setSelected(entry)
    setError('')
    // When saving, clicking a folder must not overwrite the name of the file.
    if (kind !== 'save' || !entry.isFolder) setName(entry.name)
  }

  async function confirmName(entered: string) {
    const decision = await ask('decide', { folder: listing.path, name: entered, filterIndex }).catch(showFailure)
    if (decision?.action === 'choose') await ask('finish', decision.path)
    // The entered text was the folder itself, so it is cleared even when saving.
    if (decision?.action === 'enter') await visit(decision.path, false)
    if (decision?.action === 'ask-to-replace') setToReplace(decision)
  }

  const activate = (entry: Entry) => (entry.isFolder ? visit(entry.path) : confirmName(entry.path))
  // What was typed may be a part of a name, unless something is called just that.
  const isWhole = search === '' || listing.entries.some((entry) => entry.name === search)
  // If "rep" leaves only "report.R" in view, confirming takes that file. Text equal to an entry's
  // full name is used as typed.
  const chosen = selected ?? (!isWhole && entries.length === 1 ? entries[0] : null)
  // A selected folder is opened in the file dialogs but is itself the answer in a folder dialog.
  const confirm = () => (selected && kind !== 'open-folder' ? activate(selected) : confirmName(chosen?.path ?? name))
  const parent = listing.trail.at(-2)

  return {
    listing,
    entries,
    name,
    search,
    selected,
    filterIndex,
    showsHidden,
    toReplace,
    error,
    parent,
    visit,
    type,
    select,
    activate,
    confirm,
    setFilterIndex,
    setShowsHidden,
    setToReplace,
    canConfirm: kind === 'open-folder' || name !== '' || selected !== null,
    cancel: () => ask('finish', null),
  }
}

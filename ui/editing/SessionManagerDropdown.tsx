/*
 * Shows a button named after the active session, whose popover lists the named sessions. Rows read
 * the edit store through hooks and change it through its actions, so a switch or a new name comes
 * back as a new render. Deleting takes a detour: the row's request climbs to the dropdown, which
 * closes the popover and raises a question beside it. Only when that question reports the staged
 * edits as discarded are the session and its orphaned layers removed.
 */
import { Check, ChevronDown, Pencil, Plus, Trash2 } from 'lucide-react'
import { Popover } from 'radix-ui'
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { MENU_SURFACE } from '@/core/components/DropdownMenu'
import { Input } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { DiscardingQuestion } from './DiscardingQuestion'
import { spatialStore } from './edited-layer'
import { computeOrphanedLayerIds, type NamedSession } from './named-sessions'
import { countsOf, usePendingEditGroups } from './pending-groups'
import { editStore, selectActiveNamed, selectActiveSession, useGeometryEditStore } from './store'

function DeleteQuestion({ named, onClose }: { named: NamedSession; onClose(): void }) {
  // Worked out while the session is still in the list, and kept for deleteWithLayers, which goes
  // through these ids after the session is gone.
  const orphans = computeOrphanedLayerIds(editStore().namedSessions, named.id)
  // Only groups whose key is the id of an orphaned layer are named in the warning; edits on other
  // layers are not part of this question.
  const edited = usePendingEditGroups().filter(({ key }) => orphans.includes(key))
  // Runs as the question's onDiscarded, so the layers go after their staged edits have been dealt
  // with.
  function deleteWithLayers() {
    editStore().deleteNamedSession(named.id)
    for (const layerId of orphans) spatialStore().removeLayer(layerId)
  }
  return (
    <DiscardingQuestion
      title="Delete Session"
      confirmLabel="Delete"
      layerIds={orphans}
      onDiscarded={deleteWithLayers}
      onClose={onClose}
    >
      Are you sure you want to delete "{named.name}"? Any uncommitted drawing will be lost.
      {edited.length > 0 && (
        <p className="mt-2">
          Its unsaved edits will be discarded:{' '}
          {edited.map((group) => `${group.displayName} (${countsOf(group)})`).join(', ')}.
        </p>
      )}
    </DiscardingQuestion>
  )
}

/**
 * Edits a copy of the name in local state, so the store sees nothing of the typing until the name
 * is confirmed.
 */
function NameField({ named, onDone }: { named: NamedSession; onDone(): void }) {
  const [text, setText] = useState(named.name)
  // Enter, leaving the field and pressing the check button all end here. The button listens to
  // pointer down, which comes before the blur that the press causes.
  function rename() {
    // "  Roads " is stored as "Roads". A blank text leaves the old name, and the field closes
    // either way.
    if (text.trim()) editStore().renameNamedSession(named.id, text.trim())
    onDone()
  }
  return (
    <div className="flex min-w-0 flex-1 items-center gap-0.5">
      <Input
        autoFocus
        aria-label="Session name"
        value={text}
        className="h-6"
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // Escape calls onDone without renaming, so the typed text is given up.
          if (event.key === 'Enter') rename()
          else if (event.key === 'Escape') onDone()
        }}
        onBlur={rename}
      />
      <IconButton icon={Check} label="Confirm name" onPointerDown={rename} />
    </div>
  )
}

type RowProps = { named: NamedSession; active: boolean; onDelete(): void }

function SessionRow({ named, active, onDelete }: RowProps) {
  const [renaming, setRenaming] = useState(false)
  // Opacity hides the buttons but leaves them in the layout and the tab order: the name doesn't
  // shift on hover, and keyboard focus makes them visible.
  const onHover = 'opacity-0 focus-visible:opacity-100 group-hover:opacity-100'
  return (
    <li className="group flex h-7 items-center gap-0.5 rounded pl-2 hover:bg-hover">
      <span
        className={cn(
          'mr-1.5 size-2 flex-none rounded-full border',
          active ? 'border-accent bg-accent' : 'border-muted',
        )}
      />
      {renaming ? (
        <NameField named={named} onDone={() => setRenaming(false)} />
      ) : (
        <>
          <button
            type="button"
            aria-current={active}
            className="flex h-full min-w-0 flex-1 items-center gap-1.5"
            onClick={() => editStore().switchNamedSession(named.id)}
          >
            <span className={cn('truncate', active && 'text-accent')}>{named.name}</span>
            {!named.session && <span className="text-2xs text-muted">(empty)</span>}
          </button>
          <IconButton icon={Pencil} label="Rename session" className={onHover} onClick={() => setRenaming(true)} />
        </>
      )}
      <IconButton icon={Trash2} label="Delete session" className={cn(onHover, 'hover:text-error')} onClick={onDelete} />
    </li>
  )
}

/**
 * Selects the list and the active id separately, so each selector returns a value straight from
 * the store and not an object built anew on each call.
 */
function SessionList({ onDelete }: { onDelete(named: NamedSession): void }) {
  const namedSessions = useGeometryEditStore((state) => state.namedSessions)
  const activeId = useGeometryEditStore((state) => state.activeSessionId)
  if (namedSessions.length === 0) return <p className="px-2 py-1.5 text-muted">No sessions yet</p>
  return (
    <ul className="max-h-64 overflow-y-auto">
      {namedSessions.map((named) => (
        <SessionRow key={named.id} named={named} active={named.id === activeId} onDelete={() => onDelete(named)} />
      ))}
    </ul>
  )
}

/** Creates, switches, renames and deletes named sessions. */
export function SessionManagerDropdown() {
  // Undefined when no named session is active; the button then reads "Sessions".
  const name = useGeometryEditStore((state) => selectActiveNamed(state)?.name)
  // Selecting the boolean and not the session spares the button a render for each change to the
  // draft. It turns accent-coloured while there is an active session.
  const editing = useGeometryEditStore((state) => selectActiveSession(state) !== null)
  const [open, setOpen] = useState(false)
  // Lives here and not in the row, because the row is unmounted with the popover while the
  // question still has to be shown.
  const [deleting, setDeleting] = useState<NamedSession | null>(null)

  // Closes the popover and opens the question in one update. The question keeps the session object
  // it was given here until it is closed.
  function askToDelete(named: NamedSession) {
    setOpen(false)
    setDeleting(named)
  }

  return (
    <Popover.Root open={open} onOpenChange={setOpen}>
      <Popover.Trigger asChild>
        <Button
          variant="ghost"
          size="xs"
          title="Session Manager"
          className={cn('min-w-12 max-w-40 shrink gap-1', editing && 'text-accent hover:text-accent')}
        >
          <span className="truncate">{name ?? 'Sessions'}</span>
          <ChevronDown className={cn('transition-transform', open && 'rotate-180')} />
        </Button>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          align="start"
          sideOffset={4}
          collisionPadding={8}
          aria-label="Sessions"
          // In the name field Escape ends the renaming only.
          onEscapeKeyDown={(event) => event.target instanceof HTMLInputElement && event.preventDefault()}
          className={cn(MENU_SURFACE, 'w-64 animate-appear')}
        >
          <SessionList onDelete={askToDelete} />
          <hr className="-mx-1 my-1" />
          <Popover.Close asChild>
            <Button
              variant="ghost"
              size="xs"
              className="w-full justify-start"
              onClick={() => editStore().createNamedSession()}
            >
              <Plus /> New Session
            </Button>
          </Popover.Close>
        </Popover.Content>
      </Popover.Portal>
      {deleting && <DeleteQuestion named={deleting} onClose={() => setDeleting(null)} />}
    </Popover.Root>
  )
}

/*
 * Shows the pending picks of the selection store as a checklist and turns the ticks into a
 * selection or drops them. The candidates are flattened into heading and candidate rows, and each
 * row carries positions into the candidates list, which also index the checked list beside it. A
 * tick goes back to the store by those positions, and the new state flows down as fresh props.
 * Buttons and keys end in the same two calls, one to apply and one to cancel, and nothing is drawn
 * while no picks are pending.
 */
import { Check, X } from 'lucide-react'
import { useMemo } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { Checkbox } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { VirtualList } from '@/core/components/VirtualList'
import { groupCandidates } from '@/layers/picks'
import { type PendingPicks, type PickCandidate, useSelectionStore } from '@/layers/selection-store'
import { applyPendingPicks, cancelPendingPicks } from '../view/gestures'
import { MapPopup } from './MapPopup'

/** An object's heading, which stands for all its candidates, or one candidate. */
type Row = { key: string; label: string; isGroup: boolean; positions: number[] }

/**
 * Positions [0, 2] under one path give a heading row with [0, 2], then one row with [0] and one
 * with [2]. The word in a heading's key keeps "group 0" apart from the candidate key "0".
 */
function listRows(candidates: readonly PickCandidate[]): Row[] {
  return groupCandidates(candidates).flatMap(({ accessPath, positions }, group) => [
    { key: `group ${group}`, label: accessPath, isGroup: true, positions },
    ...positions.map((at) => ({ key: `${at}`, label: candidates[at]?.label ?? '', isGroup: false, positions: [at] })),
  ])
}

function PickRow({ row: { label, isGroup, positions }, checked }: { row: Row; checked: readonly boolean[] }) {
  // A heading over three candidates with one ticked counts 1 and shows as mixed; with all three it
  // shows as checked. A candidate's row has a single position, so it can't be mixed.
  const count = positions.filter((position) => checked[position]).length
  return (
    <Checkbox
      checked={count === positions.length}
      mixed={count > 0 && count < positions.length}
      onChange={(value) => useSelectionStore.getState().setPendingCheckedMany(positions, value)}
      className={cn('flex h-6 pr-2.5 hover:bg-hover', isGroup ? 'pl-2.5 font-semibold' : 'pl-7 text-soft')}
    >
      <span className="truncate" title={label}>
        {label}
      </span>
    </Checkbox>
  )
}

function takeKey({ key, target }: KeyboardEvent, pending: PendingPicks): boolean {
  const isTyping = 'textarea, input:not([type=checkbox]), [contenteditable], [role=textbox]'
  // Text fields keep both keys. A focused button keeps only Enter, so that Enter on Cancel presses
  // Cancel instead of applying, while Escape still cancels from there.
  if (target instanceof Element && target.closest(key === 'Enter' ? `${isTyping}, button` : isTyping)) return false
  if (key === 'Enter') applyPendingPicks(pending)
  if (key === 'Escape') cancelPendingPicks()
  return key === 'Enter' || key === 'Escape'
}

/** The features that a lasso or a click on several found, to be checked before they are selected. */
export function SelectionPopup() {
  const pending = useSelectionStore((selection) => selection.pending)
  const candidates = pending?.candidates
  // Built before the early return because hooks must run on every render. The rows hold no ticks,
  // so they are rebuilt only when the candidates array is replaced.
  const rows = useMemo(() => listRows(candidates ?? []), [candidates])
  if (!pending) return null

  const { checked, merge, anchor } = pending
  return (
    <MapPopup
      label="Select features"
      anchor={anchor}
      takesFocus
      onKey={(event) => takeKey(event, pending)}
      className="w-72"
    >
      <header className="flex h-9 flex-none items-center border-b pr-1.5 pl-2.5">
        <h3 className="flex-1 truncate font-semibold">
          Select features — {checked.filter(Boolean).length} of {checked.length} checked
        </h3>
        <IconButton icon={X} label="Cancel selection" onClick={cancelPendingPicks} />
      </header>
      <VirtualList items={rows} rowHeight={1.5} rowKey={(row) => row.key} className="my-1 max-h-60">
        {(row) => <PickRow row={row} checked={checked} />}
      </VirtualList>
      <footer className="flex flex-none flex-wrap items-center justify-end gap-2 border-t p-2.5">
        <p className="w-full text-2xs text-muted">Enter to apply · Esc to cancel{merge && ' · adding to selection'}</p>
        <CancelButton onClick={cancelPendingPicks} />
        <Button size="sm" onClick={() => applyPendingPicks(pending)}>
          <Check className="size-3.5" />
          Apply
        </Button>
      </footer>
    </MapPopup>
  )
}

/*
 * Shows the list that a completer holds in its store, next to the caret, and sends picks and
 * hovers back to it. The selection lives in the completer, so keys and pointer move the same one;
 * the rows only draw it and scroll it into view.
 */
import { type CSSProperties, Fragment, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from 'zustand'
import { cn } from '@/core/components/cn'
import { TypeIcon } from '@/core/components/TypeIcon'
import { useThemeStore } from '@/core/themes/store'
import type { CompletionCandidate } from './candidates'
import type { CaretRect, Completer } from './completer'

// In pixels at UI scale 1.
const ROW_H = 22
const MAX_ROWS = 11
const WIDTH = 320
const BORDER = 1

/**
 * Takes the caret's place in window pixels. The full height counts even for a list of one row, so
 * the list doesn't change sides as typing alters the number of candidates.
 */
function placement({ left, top, height }: CaretRect, scale: number): CSSProperties {
  const maxHeight = MAX_ROWS * ROW_H * scale
  const spaceBelow = innerHeight - (top + height)
  // In a window 800 high, a line at 700 that is 20 high leaves 80 below. That is less than 242 + 8
  // and less than the 700 above, so at scale 1 the list opens upwards.
  const opensUpwards = spaceBelow < maxHeight + 8 && top > spaceBelow
  return {
    width: WIDTH * scale,
    maxHeight: maxHeight + 2 * BORDER,
    left: Math.min(left, innerWidth - WIDTH * scale - 20),
    ...(opensUpwards ? { bottom: innerHeight - top + 2 } : { top: top + height }),
  }
}

/** The completer's list, at the caret, while it is open. */
export function CompletionPopup({ completer }: { completer: Completer }) {
  const state = useStore(completer.store)
  const scale = useThemeStore((theme) => theme.uiScale)
  if (!state) return null
  // In the body, no ancestor can clip the list or shift its fixed position.
  return createPortal(
    <div
      role="listbox"
      aria-label="Completions"
      tabIndex={-1}
      className="floating fixed z-1000 overflow-y-auto rounded-md font-mono text-xs"
      style={placement(state.caret, scale)}
      // The host keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
    >
      {state.candidates.map((candidate, index) => (
        <Row
          key={candidate.id}
          candidate={candidate}
          isSelected={index === state.selected}
          onPick={() => completer.accept(index)}
          onHover={() => completer.setSelected(index)}
        />
      ))}
    </div>,
    document.body,
  )
}

type RowProps = { candidate: CompletionCandidate; isSelected: boolean; onPick(): void; onHover(): void }

/**
 * Picks on pressing the button. Accepting queries the host again at once, and without the focus
 * that query would just close the list.
 */
function Row({ candidate, isSelected, onPick, onHover }: RowProps) {
  const row = useRef<HTMLDivElement>(null)
  // A layout effect scrolls before the browser paints, so the selection isn't first drawn out of
  // sight.
  useLayoutEffect(() => {
    if (isSelected) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isSelected])

  return (
    <div
      ref={row}
      role="option"
      tabIndex={-1}
      aria-label={candidate.label}
      aria-selected={isSelected}
      className={cn(
        'flex h-5.5 items-center gap-1.5 whitespace-nowrap border-l-2 pr-2 pl-1 [content-visibility:auto]',
        isSelected ? 'border-accent bg-pick' : 'border-transparent hover:bg-hover',
      )}
      onMouseDown={onPick}
      // Not on entering: a list that opens under a resting pointer must keep its first row.
      onMouseMove={isSelected ? undefined : onHover}
    >
      <TypeIcon kind={candidate.kind} rType={candidate.rType} className="w-4" />
      <HighlightedLabel {...candidate} />
      <span className="min-w-0 flex-1 truncate text-right font-sans text-[0.625rem] text-muted">
        {candidate.detail}
      </span>
      <span className="flex-none font-sans text-[0.625rem] text-muted">{candidate.rType}</span>
    </div>
  )
}

function HighlightedLabel({ label, matched }: CompletionCandidate) {
  // Where the plain text after the nth matched letter begins; n = -1 gives 0, the start of the
  // label. For "mean" with matches 0 and 2 the plain pieces are "", "e" and "n". The positions
  // must ascend.
  const after = (n: number) => (matched[n] ?? -1) + 1
  return (
    <span className="truncate">
      {matched.map((position, n) => (
        <Fragment key={position}>
          {label.slice(after(n - 1), position)}
          <b className="text-accent">{label[position]}</b>
        </Fragment>
      ))}
      {label.slice(after(matched.length - 1))}
    </span>
  )
}

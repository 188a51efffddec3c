/*
 * Turns mouse presses in a grid into moves of columns and rows. Both hooks hand the press to
 * `startDrag`, keep the running drag in state so that the caller can show it, and call `onMove`
 * only at release. A column's target is measured from the header boxes on the page, while a row's
 * gap is asked of the grid.
 */
import { type MouseEvent, type RefObject, useRef, useState } from 'react'
import { startDrag } from '@/core/components/drag'
import type { GridHandle } from '../grid/Grid'
import { dropIndex } from '../grid/geometry'
import type { Sheet } from '../grid/sheet'

const DOUBLE_PRESS_MS = 400
const DRAG_THRESHOLD = 5

type Move = (from: number, to: number) => void
type ColumnTarget = { position: number; side: 'left' | 'right' }

/**
 * The side is the half of the header under the pointer: in one from 100 to 200, an `x` of 149 is
 * left and 150 is right. Outside the headers there is no target, and a release there moves
 * nothing.
 */
function columnUnder(x: number, strip: Element | null): ColumnTarget | null {
  for (const header of strip?.querySelectorAll('[aria-colindex]') ?? []) {
    const { left, right } = header.getBoundingClientRect()
    // That index counts from 1, and the row numbers too.
    const position = Number(header.ariaColIndex) - 2
    if (x >= left && x < right) return { position, side: x < (left + right) / 2 ? 'left' : 'right' }
  }
  return null
}

export type ColumnDrag = ReturnType<typeof useColumnDrag>

/** A column is dragged by the second press of a double click. */
export function useColumnDrag(onMove: Move) {
  const lastPress = useRef<{ position: number; time: number } | null>(null)
  const [drag, setDrag] = useState<{ from: number; target: ColumnTarget | null } | null>(null)

  function handleColHeaderMouseDown(press: MouseEvent, from: number) {
    if (press.button !== 0) return
    const last = lastPress.current
    const isSecond = last?.position === from && press.timeStamp - last.time < DOUBLE_PRESS_MS
    // Forgetting the pair makes a third quick press start afresh: of presses at 0, 300 and 600 ms
    // on one header, only the second drags.
    lastPress.current = isSecond ? null : { position: from, time: press.timeStamp }
    if (!isSecond) return

    const strip = press.currentTarget.parentElement
    // Held outside the state too, because `onEnd` is a closure of the render that saw the press
    // and would find an old `drag` there.
    let target: ColumnTarget | null = null
    startDrag(press, {
      cursor: 'grabbing',
      threshold: DRAG_THRESHOLD,
      onMove({ x }) {
        target = columnUnder(x, strip)
        setDrag({ from, target })
      },
      onEnd() {
        setDrag(null)
        if (!target || target.position === from) return
        // Gaps are numbered by the column to their right, so the right half of column 3 means gap
        // 4.
        onMove(from, dropIndex(from, target.position + (target.side === 'right' ? 1 : 0)))
      },
    })
  }

  return { from: drag?.from ?? null, target: drag?.target ?? null, handleColHeaderMouseDown }
}

/** A row is dragged by its number. */
export function useRowDrag(grid: RefObject<GridHandle | null>, sheet: Sheet, onMove: Move) {
  const [drag, setDrag] = useState<{ from: number; gap: number } | null>(null)

  function startRowReorder(press: MouseEvent, from: number) {
    // The drag keeps the focus from moving, and an open editor has to write before its row does.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    const { timesOutdated } = sheet.state
    let gap: number | null = null
    startDrag(press, {
      cursor: 'grabbing',
      threshold: DRAG_THRESHOLD,
      onMove({ y, dy }) {
        // The threshold counts only until a first gap is known. After that small distances matter
        // as well, so that the row can be brought back to where it started.
        if (!grid.current || (gap === null && Math.abs(dy) < DRAG_THRESHOLD)) return
        const next = grid.current.gapAt(y)
        // Renders once for each new gap, not for each mouse event.
        if (next !== gap) setDrag({ from, gap: next })
        gap = next
      },
      onEnd() {
        setDrag(null)
        // What the editor wrote may have been refused, and another row stands there now.
        if (sheet.state.timesOutdated !== timesOutdated) return
        // The gap is still null if the pointer never went far enough, and then nothing moves.
        if (gap !== null && dropIndex(from, gap) !== from) onMove(from, dropIndex(from, gap))
      },
    })
  }

  return { from: drag?.from ?? null, gap: drag?.gap ?? null, startRowReorder }
}

import { type MouseEvent, type RefObject, useRef, useState } from 'react'
import { startDrag } from '@/core/components/drag'
import type { GridHandle } from '../grid/Grid'
import { dropIndex } from '../grid/geometry'

const DOUBLE_PRESS_MS = 400
const DRAG_THRESHOLD = 5

type Move = (from: number, to: number) => void
type ColumnTarget = { position: number; side: 'left' | 'right' }

function columnUnder(x: number, headers: readonly Element[]): ColumnTarget | null {
  for (const [position, header] of headers.entries()) {
    const { left, right } = header.getBoundingClientRect()
    if (x >= left && x < right) return { position, side: x < (left + right) / 2 ? 'left' : 'right' }
  }
  return null
}

export type ColumnDrag = ReturnType<typeof useColumnDrag>

/** A column is dragged by the second press of a double click. */
export function useColumnDrag(onMove: Move) {
  const lastPress = useRef<{ position: number; time: number } | null>(null)
  const [drag, setDrag] = useState<{ from: number; target: ColumnTarget | null } | null>(null)

  function onPress(press: MouseEvent, from: number) {
    if (press.button !== 0) return
    const last = lastPress.current
    const isSecond = last?.position === from && press.timeStamp - last.time < DOUBLE_PRESS_MS
    lastPress.current = isSecond ? null : { position: from, time: press.timeStamp }
    if (!isSecond) return

    // The first and the last cell of the strip are the corner and the "+".
    const headers = [...(press.currentTarget.parentElement?.children ?? [])].slice(1, -1)
    let target: ColumnTarget | null = null
    startDrag(press, {
      cursor: 'grabbing',
      threshold: DRAG_THRESHOLD,
      onMove({ x }) {
        target = columnUnder(x, headers)
        setDrag({ from, target })
      },
      onEnd() {
        setDrag(null)
        if (!target || target.position === from) return
        onMove(from, dropIndex(from, target.position + (target.side === 'right' ? 1 : 0)))
      },
    })
  }

  return { from: drag?.from ?? null, target: drag?.target ?? null, onPress }
}

/** A row is dragged by its number. */
export function useRowDrag(grid: RefObject<GridHandle | null>, onMove: Move) {
  const [drag, setDrag] = useState<{ from: number; gap: number } | null>(null)

  function onPress(press: MouseEvent, from: number) {
    let gap: number | null = null
    startDrag(press, {
      cursor: 'grabbing',
      threshold: DRAG_THRESHOLD,
      onMove({ y, dy }) {
        if (!grid.current || (gap === null && Math.abs(dy) < DRAG_THRESHOLD)) return
        const next = grid.current.gapAt(y)
        if (next !== gap) setDrag({ from, gap: next })
        gap = next
      },
      onEnd() {
        setDrag(null)
        if (gap !== null && dropIndex(from, gap) !== from) onMove(from, dropIndex(from, gap))
      },
    })
  }

  return { from: drag?.from ?? null, gap: drag?.gap ?? null, onPress }
}

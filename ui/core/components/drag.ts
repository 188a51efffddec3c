import type { MouseEvent as ReactMouseEvent } from 'react'

type Drag = {
  /** The cursor for the whole window while the drag lasts. */
  cursor?: string
  /** Pixels the pointer has to travel before the press becomes a drag; until then it can still be a click. */
  threshold?: number
  onMove(move: { x: number; y: number; dx: number; dy: number }): void
  onEnd?(): void
}

/** Follows the pointer from a press of the left button to its release, anywhere in the window. */
export function startDrag(press: ReactMouseEvent, { cursor = '', threshold = 0, onMove, onEnd }: Drag): void {
  if (press.button !== 0) return
  press.preventDefault()

  // Frames would swallow the moves. The cover comes with the first move, so that a plain click stays a click.
  const cover = document.createElement('div')
  cover.style.cssText = `position: fixed; inset: 0; z-index: 100; pointer-events: auto; cursor: ${cursor}`

  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const move = ({ clientX: x, clientY: y }: MouseEvent) => {
    const [dx, dy] = [x - press.clientX, y - press.clientY]
    if (!cover.isConnected && Math.hypot(dx, dy) < threshold) return
    if (!cover.isConnected && (dx !== 0 || dy !== 0)) document.body.append(cover)
    onMove({ x, y, dx, dy })
  }
  const end = () => {
    listening.abort()
    cover.remove()
    onEnd?.()
  }
  window.addEventListener('pointermove', move, options)
  window.addEventListener('pointerup', end, options)
  window.addEventListener('pointercancel', end, options)
}

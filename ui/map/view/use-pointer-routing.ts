/*
 * Decides which tool a mouse event on the map goes to, and runs the lasso. usePointerRouting
 * returns the map's handlers along with the select mode and the lasso's points for drawing. Work
 * that may be overtaken, a lasso under way or an identify that waits, hangs on an abort signal.
 */
import type { MapMouseEvent } from 'maplibre-gl'
import { useEffect, useRef, useState } from 'react'
import { selectActiveSession, useGeometryEditStore } from '@/editing/store'
import type { DrawInteractions } from '@/editing/use-draw-interactions'
import { useSelectionStore } from '@/layers/selection-store'
import type { LngLatPair } from '@/layers/types'
import { dismissIdentify, identifyAt, moveOnFrom, pickAt, pickInLasso } from './gestures'

/** Long enough for the second click of a double-click to arrive. */
const IDENTIFY_DELAY_MS = 250
const MOVES_PER_LASSO_REDRAW = 4
/**
 * One shared array, so that clearing an empty lasso sets the same value and causes no redraw.
 */
const NO_POINTS: LngLatPair[] = []

function useLasso(isArmed: boolean) {
  const [points, setPoints] = useState(NO_POINTS)
  const drawing = useRef<AbortController>(null)
  // Leaving lasso mode or unmounting ends a lasso that is still being drawn.
  useEffect(() => (isArmed ? () => drawing.current?.abort() : undefined), [isArmed])

  const start = ({ target: map, lngLat }: MapMouseEvent) => {
    useSelectionStore.getState().setPending(null)
    const path = [lngLat.toArray()]
    const { left, top } = map.getCanvas().getBoundingClientRect()
    const pixel = ({ clientX, clientY }: MouseEvent) => ({ x: clientX - left, y: clientY - top })
    const extend = (event: MouseEvent) => {
      const { x, y } = pixel(event)
      path.push(map.unproject([x, y]).toArray())
      // The path starts with one point, so it is redrawn at 5, 9, 13 and so on. The copy gives
      // React a new array to notice.
      if (path.length % MOVES_PER_LASSO_REDRAW === 1) setPoints([...path])
    }
    const finish = (event: MouseEvent) => {
      // Aborting removes both listeners and clears the drawn points; the full path lives on in
      // this closure for the pick.
      drawing.current?.abort()
      void pickInLasso(map, path, event.shiftKey, pixel(event))
    }
    // A lasso whose mouseup never arrived would otherwise go on listening beside the new one.
    drawing.current?.abort()
    drawing.current = new AbortController()
    // At the window, so that a lasso may leave the map and end outside it.
    const { signal } = drawing.current
    window.addEventListener('mousemove', extend, { signal })
    window.addEventListener('mouseup', finish, { signal })
    signal.addEventListener('abort', () => setPoints(NO_POINTS))
  }
  return { points, start }
}

/**
 * Read from the store at the moment of the click, so no render has to come first.
 */
function isIdle(): boolean {
  const editing = useGeometryEditStore.getState()
  return !editing.isEditMode && !selectActiveSession(editing)
}

/** Gives the pointer to the select tool when that is on, else to identify while nothing is edited, else to drawing. */
export function usePointerRouting(draw: DrawInteractions) {
  const selectMode = useSelectionStore((selection) => (selection.isSelectActive ? selection.selectMode : null))
  const lasso = useLasso(selectMode === 'lasso')

  const scheduleIdentify = ({ target: map, lngLat }: MapMouseEvent) => {
    const signal = moveOnFrom('identify')
    // The signal is checked after the wait, so an identify that was called off meanwhile never
    // starts.
    setTimeout(() => signal.aborted || identifyAt(map, lngLat, signal), IDENTIFY_DELAY_MS)
  }

  const handlers = {
    onClick(event: MapMouseEvent) {
      const { shiftKey } = event.originalEvent
      if (selectMode === 'point') void pickAt(event.target, event.lngLat, shiftKey)
      if (selectMode) return
      if (!isIdle()) draw.handleClick(event)
      else if (!shiftKey) scheduleIdentify(event)
    },
    onDblClick(event: MapMouseEvent) {
      dismissIdentify()
      draw.handleDblClick(event)
    },
    onMouseDown(event: MapMouseEvent) {
      // Only the main button starts a lasso. Its moves and release are heard at the window, which
      // is why the map's own handlers are unset in that mode.
      if (!selectMode) draw.handleMouseDown(event)
      else if (selectMode === 'lasso' && event.originalEvent.button === 0) lasso.start(event)
    },
    onMouseMove: selectMode === 'lasso' ? undefined : draw.handleMouseMove,
    onMouseUp: selectMode === 'lasso' ? undefined : draw.handleMouseUp,
    onMouseOut: draw.handleMouseLeave,
    onContextMenu: draw.handleContextMenu,
  }
  return { handlers, selectMode, lassoPoints: lasso.points }
}

/*
 * Copies a stretch of an existing feature's outline into the active path of the draft. The first
 * click fixes the feature, the path and the start, moves show the stretch as a ghost line, and the
 * second click appends it. Both tools come from one factory, each with its own `trace`, which is
 * null until a first click hits a feature and again after a restart.
 */
import type { Geometry } from 'geojson'
import type { LngLat } from '../geometry/draft'
import { offsetPath } from '../geometry/offset'
import {
  extractSubPath,
  geometryTracePaths,
  type PathProjection,
  projectOntoPath,
  type TracePath,
} from '../geometry/trace'
import { activeSession, editStore, type ToolId } from '../store'
import { cancelItem, type DrawingTool, preview, showGhostLine } from './tool'

/**
 * `start` stays where the first click put it, while `pointer` follows the moves. Keeping the
 * pointer lets a flip redraw the ghost without a new event.
 */
type Trace = { path: TracePath; start: PathProjection; reversed: boolean; pointer: LngLat }

/** A trace that starts on the line or ring of `geometry` nearest to `at`. */
function startTrace(geometry: Geometry, at: LngLat): Trace | null {
  // A geometry can have several paths. Those that `at` cannot be projected onto are left out, and
  // null is returned if none remains.
  const traces = geometryTracePaths(geometry).flatMap((path) => {
    const start = projectOntoPath(path, at)
    return start ? [{ path, start, reversed: false, pointer: at }] : []
  })
  return traces.sort((a, b) => a.start.distance - b.start.distance)[0] ?? null
}

function createTraceTool(id: ToolId, withOffset: boolean): DrawingTool & { flipDirection: () => void } {
  let trace: Trace | null = null

  const stretchOf = ({ path, start, reversed, pointer }: Trace): LngLat[] => {
    // If the pointer has no projection, the stretch ends where it starts.
    const stretch = extractSubPath(path, start, projectOntoPath(path, pointer) ?? start, reversed)
    return withOffset ? offsetPath(stretch, editStore().offsetDistance) : stretch
  }
  const show = (next: Trace) => {
    trace = next
    showGhostLine(stretchOf(next))
  }
  const restart = () => {
    trace = null
    preview().setGhost(null)
  }

  return {
    id,
    cursor: () => 'crosshair',
    onDeactivate: restart,
    onClick({ point, lngLat }, context) {
      if (!activeSession()) return
      if (!trace) {
        const hit = context.getMap()?.hitTestFeature(point)
        // A click that hits nothing leaves `trace` null, so the next click tries again.
        trace = hit ? startTrace(hit.geometry, lngLat) : null
        return
      }
      // Measured to the click itself, not the last move, and before `restart` drops the trace.
      const stretch = stretchOf({ ...trace, pointer: lngLat })
      restart()
      // A stretch of fewer than two vertices is dropped, but the trace has ended all the same.
      if (stretch.length >= 2) editStore().appendVerticesToActivePath(stretch)
    },
    onMouseMove({ lngLat }) {
      if (trace) show({ ...trace, pointer: lngLat })
    },
    onContextMenu: (_event, context) => [
      ...(trace ? [{ label: 'Restart trace', onClick: restart }] : []),
      cancelItem('Cancel drawing', context),
    ],
    flipDirection() {
      if (trace) show({ ...trace, reversed: !trace.reversed })
    },
  }
}

export const traceTool = createTraceTool('trace', false)
export const offsetTraceTool = createTraceTool('offset-trace', true)

export function flipActiveTraceDirection(activeToolId: ToolId | null) {
  for (const tool of [traceTool, offsetTraceTool]) {
    if (tool.id === activeToolId) tool.flipDirection()
  }
}

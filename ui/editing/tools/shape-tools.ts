/*
 * Tools that produce a complete geometry in one gesture: a point by a click, a rectangle or circle
 * by two clicks, a freehand shape by a drag. Until then the shape exists only as a ghost and in
 * the tool's own variables; the draft is written once, by finishWith, just before the row is
 * finished. Leaving a two-click or freehand tool therefore discards the shape without touching the
 * draft.
 */
import { isPolygonFamily, type LngLat } from '../geometry/draft'
import { type Pixel, type Projection, pixelDistance } from '../geometry/plane'
import { circleVertices, rectangleCorners, simplifyPathPx } from '../geometry/shapes'
import { activeSession, editStore } from '../store'
import {
  type DrawingTool,
  preview,
  showGhostLine,
  showGhostRing,
  type ToolContext,
  type ToolPointerEvent,
} from './tool'

export const addPointTool: DrawingTool = {
  id: 'add-point',
  cursor: () => 'crosshair',
  onClick({ lngLat, isRepeat }, context) {
    // The repeated click of a double-click would commit a second point.
    if (!isRepeat) context.commitPoint(...lngLat)
  },
}

function finishWith(vertices: LngLat[], context: ToolContext) {
  editStore().setActivePathVertices(vertices)
  context.finish()
}

/** A shape of two clicks: the first anchors it, the second completes the row. */
function twoClickTool(
  id: 'rectangle' | 'circle',
  outline: (anchor: LngLat, event: ToolPointerEvent, view: Projection) => LngLat[],
): DrawingTool {
  // Each call of twoClickTool has its own anchor, so the rectangle and the circle do not share
  // one.
  let anchor: LngLat | null = null
  const reset = () => {
    anchor = null
    preview().setGhost(null)
  }
  const outlineAt = (event: ToolPointerEvent, context: ToolContext) => {
    const map = context.getMap()
    return anchor && map ? outline(anchor, event, map) : []
  }
  return {
    id,
    cursor: () => 'crosshair',
    isUnderWay: () => anchor !== null,
    onDeactivate: reset,
    onClick(event, context) {
      if (!activeSession()) return
      // The outline is worked out before the anchor is set, so the first click gets an empty one
      // and stops after anchoring. A second click whose outline is empty also stops, and the
      // anchor stays for another try.
      const vertices = outlineAt(event, context)
      anchor ??= event.lngLat
      if (vertices.length === 0) return
      // Clears the anchor and ghost before finishing, so the next row starts with a fresh first
      // click.
      reset()
      finishWith(vertices, context)
    },
    onMouseMove(event, context) {
      const vertices = outlineAt(event, context)
      if (vertices.length > 0) showGhostRing(vertices)
    },
    onContextMenu(_event, context) {
      const onClick = () => {
        reset()
        context.cancel()
      }
      return [{ label: `Cancel ${id}`, danger: true, onClick }]
    },
  }
}

export const rectangleTool = twoClickTool('rectangle', (corner, event, view) =>
  rectangleCorners(corner, event.lngLat, event.shiftKey, view),
)

export const circleTool = twoClickTool('circle', (center, event, view) => circleVertices(center, event.lngLat, view))

const MIN_SAMPLE_PX = 3

let stroke: { samples: LngLat[]; lastPx: Pixel } | null = null

function endStroke(): LngLat[] {
  const samples = stroke?.samples ?? []
  stroke = null
  preview().setGhost(null)
  return samples
}

export const freehandTool: DrawingTool = {
  id: 'freehand',
  cursor: () => 'crosshair',
  isUnderWay: () => stroke !== null,
  onDeactivate: endStroke,

  onMouseDown({ rawLngLat, point }) {
    if (!activeSession()) return false
    stroke = { samples: [rawLngLat], lastPx: point }
    return true
  },

  onMouseMove({ rawLngLat, point }) {
    const session = activeSession()
    // Moves shorter than MIN_SAMPLE_PX are skipped; the distance counts from the last sample kept,
    // so slow movement still adds up.
    if (!stroke || !session || pixelDistance(point, stroke.lastPx) < MIN_SAMPLE_PX) return
    stroke = { samples: [...stroke.samples, rawLngLat], lastPx: point }
    // A ring needs three samples; until then even a polygon is shown as a line.
    if (isPolygonFamily(session.geometryType) && stroke.samples.length >= 3) showGhostRing(stroke.samples)
    else showGhostLine(stroke.samples)
  },

  onMouseUp(_event, context) {
    // The stroke ends before the checks, so it is gone even when there is no session or map.
    const [samples, session, map] = [endStroke(), activeSession(), context.getMap()]
    if (!session || !map) return
    const vertices = simplifyPathPx(samples, map)
    // The count is taken after simplifying. A stroke left with fewer than 3 vertices for a
    // polygon, or 2 for other types, is dropped and the row stays open.
    if (vertices.length >= (isPolygonFamily(session.geometryType) ? 3 : 2)) finishWith(vertices, context)
  },
}

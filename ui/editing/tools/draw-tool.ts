/*
 * Turns clicks into vertices and curve segments of the open draft, and shows the segment under
 * construction while the mouse moves. The curve type picks a mode, which says how many clicks to
 * hold back, what to add on the last one and what ghost to draw. Clicks held back live in module
 * state outside the draft, so undo does not know them, and they have to be dropped when the tool
 * is left or the drawing ends. A point is finished by a single click; other shapes end by
 * double-click or from the menu.
 */
import { type ArcPlane, arcPlaneOf, densifyArc } from '../geometry/arcs'
import { bezierArcSpline, densifyBezier, incomingTangent, tangentArcVia } from '../geometry/curves'
import { type DraftPath, DUPLICATE_EPS, type LngLat } from '../geometry/draft'
import { activePathOf, canComplete, canStartHole, canStartNextPart } from '../geometry/drawing'
import type { EditSession } from '../session'
import { activeSession, type CurveType, editStore } from '../store'
import { cancelItem, type DrawingTool, finishItem, preview, showGhostLine } from './tool'

/** The segment under construction: it leaves `start`, the end of `path`; `at` is the click or the cursor. */
type Construction = { path: DraftPath; start: LngLat; pending: LngLat[]; at: LngLat; plane: ArcPlane }

type CurveMode = {
  /** How many clicks come before the one that adds the segment. */
  pendingClicks: number
  add: (construction: Construction) => void
  /** Null while a rubber band says it all. */
  ghost: (construction: Construction) => LngLat[] | null
}

/**
 * Builds a mode for the arcs, which differ only in which click is the via point and which the end.
 * If either cannot be worked out, a straight vertex at the click is added and no ghost is shown.
 */
function arcMode(pendingClicks: number, arcOf: (c: Construction) => { via?: LngLat | null; end?: LngLat }): CurveMode {
  return {
    pendingClicks,
    add(construction) {
      const { via, end } = arcOf(construction)
      if (via && end) editStore().addArcVertex(...end, via)
      else editStore().addVertex(...construction.at)
    },
    ghost(construction) {
      const { via, end } = arcOf(construction)
      return via && end ? [construction.start, ...densifyArc(construction.start, via, end, construction.plane)] : null
    },
  }
}

const CURVE_MODES: Record<CurveType, CurveMode> = {
  none: { pendingClicks: 0, add: ({ at }) => editStore().addVertex(...at), ghost: () => null },
  arc: arcMode(1, ({ pending, at }) => ({ via: pending[0], end: at })),
  'endpoint-arc': arcMode(1, ({ pending, at }) => ({ via: at, end: pending[0] })),
  tangent: arcMode(0, ({ path, start, at, plane }) => {
    // The arc continues the direction in which the path arrives. It is computed in plane
    // coordinates and its via point is turned back into degrees; without a direction the segment
    // is straight.
    const direction = incomingTangent(path, plane)
    const via = direction && tangentArcVia(plane.into(start), plane.into(at), direction)
    return { via: via && plane.back(via), end: at }
  }),
  bezier: {
    pendingClicks: 2,
    add: ({ start, at, pending: [c1 = at, c2 = at] }) =>
      editStore().appendArcSegmentsToActivePath(bezierArcSpline(start, c1, c2, at)),
    // After one held click the second control point follows the cursor; before that there is
    // nothing to bend.
    ghost: ({ start, at, pending: [c1, c2 = at] }) => (c1 ? densifyBezier(start, c1, c2, at) : null),
  },
}

/**
 * The array is replaced and never changed in place, so a Construction keeps the clicks it was made
 * with even after they are dropped here.
 */
let pendingCurvePts: LngLat[] = []

function dropCurvePoints() {
  pendingCurvePts = []
  preview().setGhost(null)
}

/**
 * Null while the active path is empty, since a segment needs a vertex to leave from.
 */
function constructionAt(session: EditSession, at: LngLat): Construction | null {
  const path = activePathOf(session)
  const start = path.vertices.at(-1)
  return start ? { path, start, pending: pendingCurvePts, at, plane: arcPlaneOf(session) } : null
}

/**
 * True when the last two vertices differ by less than DUPLICATE_EPS in both longitude and
 * latitude.
 */
function endsInDuplicate(path: DraftPath): boolean {
  const [a, b] = path.vertices.slice(-2)
  return !!a && !!b && Math.abs(a[0] - b[0]) < DUPLICATE_EPS && Math.abs(a[1] - b[1]) < DUPLICATE_EPS
}

export const drawTool: DrawingTool = {
  id: 'draw',
  cursor: () => 'crosshair',

  onDeactivate() {
    dropCurvePoints()
    preview().setCursor(null)
  },

  onClick({ lngLat, isRepeat }, context) {
    const session = activeSession()
    if (!session) return
    if (session.geometryType === 'POINT') {
      // The first click has moved the session on to the next row.
      if (isRepeat) return
      // A picked point already has its vertex; a second one would be ignored and the old place committed.
      editStore().setActivePathVertices([lngLat])
      context.finish()
      return
    }
    const construction = constructionAt(session, lngLat)
    const mode = CURVE_MODES[editStore().curveType]
    if (!construction) {
      // The first click on an empty path sets a plain vertex whatever the curve type is.
      editStore().addVertex(...lngLat)
    } else if (pendingCurvePts.length < mode.pendingClicks) {
      // For a Bézier curve two clicks are held as control points, and the third is the end that
      // adds the segment.
      pendingCurvePts = [...pendingCurvePts, lngLat]
    } else {
      // The held clicks can go before the segment is added because the construction still refers
      // to their old array.
      if (mode.pendingClicks > 0) dropCurvePoints()
      mode.add(construction)
    }
  },

  // Both clicks of the double-click have been here before, and each has added a vertex.
  onDblClick(_event, context) {
    const session = activeSession()
    if (!session || session.geometryType === 'POINT') return
    dropCurvePoints()
    // The second click of the pair usually repeats the first, and that extra vertex is taken back.
    // With a curve type the clicks may have been held instead, hence the check.
    if (endsInDuplicate(activePathOf(session))) editStore().undoVertex()
    // The session is read again because undoVertex may have replaced it; the old one would still
    // count the duplicate.
    if (canComplete(activeSession() ?? session)) context.finish()
  },

  onMouseMove({ lngLat }) {
    const session = activeSession()
    if (!session || session.geometryType === 'POINT') return
    const construction = constructionAt(session, lngLat)
    const ghost = construction && CURVE_MODES[editStore().curveType].ghost(construction)
    showGhostLine(ghost ?? [])
    // The rubber band to the cursor is drawn only when there is a start vertex and no curve ghost
    // to take its place.
    preview().setCursor(construction && !ghost ? lngLat : null)
  },

  onContextMenu(_event, context) {
    const session = activeSession()
    if (!session) return []
    const { undoVertex, startNewHole, startNextPart } = editStore()
    // Items that do not apply come out as false and are filtered at the end.
    return [
      pendingCurvePts.length > 0 && { label: 'Cancel curve point', onClick: dropCurvePoints },
      session.geometryType !== 'POINT' && finishItem('Finish feature', session, context),
      { label: 'Remove last vertex', disabled: activePathOf(session).vertices.length === 0, onClick: undoVertex },
      canStartHole(session) && { label: 'Start hole', onClick: startNewHole },
      canStartNextPart(session) && { label: 'Start next part', onClick: startNextPart },
      cancelItem('Cancel drawing', context),
    ].filter((item) => item !== false)
  },
}

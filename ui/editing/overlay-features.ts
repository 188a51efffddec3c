/*
 * Turns the state of an edit into a flat list of GeoJSON features for the map overlay. Features
 * built here carry a `kind` property that tells them apart, while the session's committed features
 * are passed on unchanged. Nothing is stored or modified: the list is derived afresh from the
 * state at each call, with the draft's shapes ahead of its handles and the snap indicator at the
 * end.
 */
import type { Feature, Geometry, LineString, Polygon } from 'geojson'
import { arcPlaneOf, pathDisplayCoords } from './geometry/arcs'
import {
  allPaths,
  getPath,
  isPointFamily,
  isPolygonFamily,
  isRing,
  type LngLat,
  samePath,
  validRing,
} from './geometry/draft'
import { draftToGeoJSON } from './geometry/draft-geojson'
import { activePathOf, computeMidpointHandles } from './geometry/drawing'
import type { EditSession } from './session'
import type { GeometryEditState } from './store'

export type OverlayKind =
  | `committed-${'point' | 'line' | 'polygon'}`
  | 'draft-polygon'
  | 'draft-line'
  | 'completed-ring'
  | 'rubber-band'
  | 'midpoint-handle'
  | 'vertex'
  | 'close-vertex'
  | 'selected-vertex'
  | 'ghost-polygon'
  | 'ghost-line'
  | 'snap-indicator'

export type OverlayState = Pick<
  GeometryEditState,
  'activeToolId' | 'draggingVertex' | 'selectedVertex' | 'snapTarget'
> & {
  session: EditSession | null
  /** The row's own layer shows the draft's shape. */
  shownOnLayer: boolean
  /**
   * Null leaves out the rubber band.
   */
  cursor: LngLat | null
  ghost: LineString | Polygon | null
}

const feature = (kind: OverlayKind, geometry: Geometry): Feature => ({
  type: 'Feature',
  properties: { kind },
  geometry,
})
const point = (kind: OverlayKind, coordinates: LngLat) => feature(kind, { type: 'Point', coordinates })
const line = (kind: OverlayKind, coordinates: LngLat[]) => feature(kind, { type: 'LineString', coordinates })

/** A ring that is only begun is part of no polygon yet, so not even the layer shows it. */
function draftShapes(session: EditSession, shownOnLayer: boolean): Feature[] {
  const { draft, geometryType, activePath } = session
  const plane = arcPlaneOf(session)
  if (isPointFamily(geometryType)) return []
  const isPolygon = isPolygonFamily(geometryType)
  const polygon = isPolygon && !shownOnLayer && draftToGeoJSON(draft, geometryType, { lenient: true, plane })
  // In a polygon family only rings that aren't valid yet become lines; in a line family every path
  // of two or more vertices does, unless the layer shows it. Paths other than the active one get
  // `completed-ring`, even when they are lines.
  const lines = allPaths(draft)
    .filter(({ path }) => path.vertices.length >= 2 && (isPolygon ? !validRing(path) : !shownOnLayer))
    .map(({ path, ref }) =>
      line(samePath(ref, activePath) ? 'draft-line' : 'completed-ring', pathDisplayCoords(path, plane)),
    )
  return polygon ? [feature('draft-polygon', polygon), ...lines] : lines
}

function rubberBand(session: EditSession, cursor: LngLat | null): Feature[] {
  const { vertices } = activePathOf(session)
  const [first, last] = [vertices[0], vertices.at(-1)]
  if (!cursor || !first || !last || isPointFamily(session.geometryType)) return []
  // With two vertices the cursor makes the third corner, so the closing edge is shown as well:
  // after (0, 0) and (4, 0), a cursor at (4, 3) gives one line from (4, 0) to the cursor and one
  // from there to (0, 0).
  const closes = isRing(session.geometryType, session.activePath.ring) && vertices.length >= 2
  return [line('rubber-band', [last, cursor]), ...(closes ? [line('rubber-band', [cursor, first])] : [])]
}

function vertexHandles({ draft, geometryType, activePath }: EditSession, drawing: boolean): Feature[] {
  return allPaths(draft).flatMap(({ path, ref }) => {
    // Only the first vertex of the ring being drawn can close it, and only once the ring is valid.
    const closable = drawing && samePath(ref, activePath) && isRing(geometryType, ref.ring) && validRing(path)
    return path.vertices.map((vertex, i) => point(closable && i === 0 ? 'close-vertex' : 'vertex', vertex))
  })
}

function sessionFeatures(session: EditSession, state: OverlayState): Feature[] {
  const { activeToolId, draggingVertex, selectedVertex } = state
  const [drawing, editing] = [activeToolId === 'draw', activeToolId === 'edit-vertices']
  // Midpoint handles are left out while a vertex is being dragged.
  const midpoints = editing && !draggingVertex ? computeMidpointHandles(session) : []
  // The selection may point to a path or vertex that the draft doesn't have; then nothing is
  // highlighted.
  const selected = editing && selectedVertex && getPath(session.draft, selectedVertex)?.vertices[selectedVertex.vertex]
  return [
    ...session.committedFeatures,
    ...draftShapes(session, state.shownOnLayer),
    ...(drawing ? rubberBand(session, state.cursor) : []),
    ...midpoints.map(({ lng, lat }) => point('midpoint-handle', [lng, lat])),
    ...vertexHandles(session, drawing),
    ...(selected ? [point('selected-vertex', selected)] : []),
    ...(state.ghost ? [feature(state.ghost.type === 'Polygon' ? 'ghost-polygon' : 'ghost-line', state.ghost)] : []),
  ]
}

export function overlayFeatures(state: OverlayState): Feature[] {
  const { session, snapTarget } = state
  // The snap indicator doesn't depend on a session, so it can appear before a row is being edited.
  return [
    ...(session ? sessionFeatures(session, state) : []),
    ...(snapTarget ? [point('snap-indicator', [snapTarget.lng, snapTarget.lat])] : []),
  ]
}

/*
 * Answers what a drawing session may do next and where its midpoint handles go. The answers are
 * derived from the draft, the family and the active path on each call, without any state of their
 * own.
 */
import type { GeometryFamily } from '@/core/geometry-family'
import {
  allPaths,
  closingVertex,
  consecutivePairs,
  type DraftPath,
  emptyPath,
  type GeometryDraft,
  getPath,
  isPolygonFamily,
  isRing,
  minVerticesFor,
  type PathRef,
  validRing,
} from './draft'
import { completeParts } from './draft-geojson'

/** What the rules of drawing need to know of an editing session. */
export type Drawing = { geometryType: GeometryFamily; draft: GeometryDraft; activePath: PathRef }

export type MidpointHandle = PathRef & { lng: number; lat: number; insertAfterIdx: number }

/**
 * A reference without a path counts as an empty path, so the vertex checks below fail instead of
 * throwing.
 */
export const activePathOf = ({ draft, activePath }: Drawing): DraftPath => getPath(draft, activePath) ?? emptyPath()

export const canComplete = ({ draft, geometryType }: Drawing) => completeParts(draft, geometryType) !== null

export function canStartNextPart(drawing: Drawing): boolean {
  const family = drawing.geometryType
  if (family !== 'MULTILINESTRING' && family !== 'MULTIPOLYGON') return false
  // The exterior's minimum also fits an active hole, as both need three vertices in a polygon.
  return activePathOf(drawing).vertices.length >= minVerticesFor(family, 0)
}

export function canStartHole(drawing: Drawing): boolean {
  const part = drawing.draft.parts[drawing.activePath.part]
  if (!part || !isPolygonFamily(drawing.geometryType)) return false
  // Both must be complete: the exterior that the hole lies in, and the active path, which may be
  // an earlier hole.
  return validRing(part.exterior) && validRing(activePathOf(drawing))
}

export function computeMidpointHandles({ draft, geometryType }: Drawing): MidpointHandle[] {
  return allPaths(draft).flatMap(({ path, ref }) => {
    // Adding the first vertex again gives the closing edge a handle. In a square that is pair 3,
    // whose index is the last vertex, so an insertion after it extends the ring. Handles lie
    // halfway along the chord, even where the segment is an arc.
    const closing = isRing(geometryType, ref.ring) ? closingVertex(path) : null
    return consecutivePairs(closing ? [...path.vertices, closing] : path.vertices).map(([a, b], insertAfterIdx) => ({
      ...ref,
      lng: (a[0] + b[0]) / 2,
      lat: (a[1] + b[1]) / 2,
      insertAfterIdx,
    }))
  })
}

import type { GeometryFamily } from '@/core/geometry-family'

/** Longitude and latitude in degrees. All draft geometry is planar in these units. */
export type LngLat = [lng: number, lat: number]
export type DraftSegment = 'line' | { kind: 'arc'; via: LngLat }
/** Segment k joins vertex k and vertex k + 1. Rings are stored open unless an arc closes them. */
export type DraftPath = { vertices: LngLat[]; segments: DraftSegment[] }
export type DraftPart = { exterior: DraftPath; holes: DraftPath[] }
/** A value: every operation returns a new draft, or the very same one when it refuses. */
export type GeometryDraft = { parts: DraftPart[] }
/** Ring 0 is the part's exterior, ring k its hole k - 1. */
export type PathRef = { part: number; ring: number }
export type VertexRef = PathRef & { vertex: number }

export const EPS = 1e-12
/** Two clicks of a double-click land closer together than this. */
export const DUPLICATE_EPS = 1e-9
export const FIRST_PATH: PathRef = { part: 0, ring: 0 }

export const emptyPath = (): DraftPath => ({ vertices: [], segments: [] })
export const emptyPart = (): DraftPart => ({ exterior: emptyPath(), holes: [] })
export const emptyDraft = (): GeometryDraft => ({ parts: [emptyPart()] })

const lineSegments = (vertexCount: number): DraftSegment[] =>
  Array.from({ length: Math.max(0, vertexCount - 1) }, () => 'line')

export const straightPath = (vertices: LngLat[]): DraftPath => ({ vertices, segments: lineSegments(vertices.length) })

export const isPolygonFamily = (family: GeometryFamily) => family === 'POLYGON' || family === 'MULTIPOLYGON'
export const isPointFamily = (family: GeometryFamily) => family === 'POINT' || family === 'MULTIPOINT'

export const samePos = (a: LngLat, b: LngLat) => Math.abs(a[0] - b[0]) <= EPS && Math.abs(a[1] - b[1]) <= EPS

/** Each item with its successor. */
export function consecutivePairs<T>(items: readonly T[]): [T, T][] {
  const pairs: [T, T][] = []
  items.forEach((item, i) => {
    const next = items[i + 1]
    if (next !== undefined) pairs.push([item, next])
  })
  return pairs
}

export function getPath(draft: GeometryDraft, ref: PathRef): DraftPath | null {
  const part = draft.parts[ref.part]
  return (ref.ring === 0 ? part?.exterior : part?.holes[ref.ring - 1]) ?? null
}

export const partPaths = (part: DraftPart): DraftPath[] => [part.exterior, ...part.holes]

export function allPaths(draft: GeometryDraft): { path: DraftPath; ref: PathRef }[] {
  return draft.parts.flatMap((part, index) =>
    partPaths(part).map((path, ring) => ({ path, ref: { part: index, ring } })),
  )
}

export const samePath = (a: PathRef, b: PathRef) => a.part === b.part && a.ring === b.ring

export const draftIsEmpty = (draft: GeometryDraft) => allPaths(draft).every(({ path }) => path.vertices.length === 0)

export const isRing = (family: GeometryFamily, ring: number) => ring > 0 || isPolygonFamily(family)

export function minVerticesFor(family: GeometryFamily, ring: number): number {
  if (isRing(family, ring)) return 3
  return isPointFamily(family) ? 1 : 2
}

export const validRing = (path: DraftPath) => path.vertices.length >= 3

export function isPathExplicitlyClosed(path: DraftPath): boolean {
  const first = path.vertices[0]
  const last = path.vertices.at(-1)
  return validRing(path) && first !== undefined && last !== undefined && samePos(first, last)
}

/** The vertex that a ring's implicit closing edge leads back to; null when the ring needs no such edge. */
export function closingVertex(path: DraftPath): LngLat | null {
  return validRing(path) && !isPathExplicitlyClosed(path) ? (path.vertices[0] ?? null) : null
}

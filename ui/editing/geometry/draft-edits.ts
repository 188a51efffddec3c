/*
 * Edits a draft by building a new value, so a caller can keep the old draft and compare the two by
 * identity. Edits to a single path go through one helper that swaps that path and passes the other
 * parts on by reference. Vertices and segments change together, because a path of n vertices must
 * keep n - 1 segments, or none when it is empty. Edits that change which path is being drawn
 * return a cursor, whose draft and active reference belong together and should be taken over as a
 * pair.
 */
import type { GeometryFamily } from '@/core/geometry-family'
import {
  type DraftPath,
  type DraftSegment,
  emptyPart,
  emptyPath,
  type GeometryDraft,
  getPath,
  type LngLat,
  minVerticesFor,
  type PathRef,
  straightPath,
  type VertexRef,
} from './draft'

/** A draft with the path that drawing goes on with. */
export type DraftCursor = { draft: GeometryDraft; active: PathRef }

/**
 * Holes are counted from ring 1, so ring 2 updates `holes[1]`. A reference that matches no path
 * leaves the contents as they were, but the result is still a new object. Callers that promise the
 * same draft on refusal must therefore check before they call this.
 */
function withPath(draft: GeometryDraft, ref: PathRef, update: (path: DraftPath) => DraftPath): GeometryDraft {
  const parts = draft.parts.map((part, index) => {
    if (index !== ref.part) return part
    if (ref.ring === 0) return { ...part, exterior: update(part.exterior) }
    return { ...part, holes: part.holes.map((hole, i) => (i === ref.ring - 1 ? update(hole) : hole)) }
  })
  return { parts }
}

export type PathStep = { end: LngLat; segment: DraftSegment }

/** A path's first vertex gets no segment. */
export function appendSteps(draft: GeometryDraft, ref: PathRef, steps: readonly PathStep[]): GeometryDraft {
  // Three steps onto an empty path add three vertices but two segments, as the first step has
  // nothing to join to. Onto a path that has vertices, they add three of each.
  return withPath(draft, ref, ({ vertices, segments }) => ({
    vertices: [...vertices, ...steps.map((step) => step.end)],
    segments: [...segments, ...steps.slice(vertices.length === 0 ? 1 : 0).map((step) => step.segment)],
  }))
}

export function appendVertex(draft: GeometryDraft, ref: PathRef, end: LngLat, segment: DraftSegment = 'line') {
  return appendSteps(draft, ref, [{ end, segment }])
}

/**
 * The segments stay as they are, so an arc beside the moved vertex keeps its via point and takes a
 * new shape through it.
 */
export function moveVertex(draft: GeometryDraft, ref: VertexRef, position: LngLat): GeometryDraft {
  return withPath(draft, ref, (path) => ({
    ...path,
    vertices: path.vertices.map((vertex, i) => (i === ref.vertex ? position : vertex)),
  }))
}

/**
 * Any arcs of the path are lost, since its segments are rebuilt as lines.
 */
export function setPathVertices(draft: GeometryDraft, ref: PathRef, vertices: readonly LngLat[]): GeometryDraft {
  return withPath(draft, ref, () => straightPath([...vertices]))
}

export function insertVertexAfter(draft: GeometryDraft, ref: PathRef, afterIdx: number, position: LngLat) {
  // Splitting gap 1 of the segments line, arc, line gives four lines, as half an arc has no via
  // point of its own. After the last vertex there is no stored segment to split, so one is added;
  // in an open ring this puts the vertex on the implicit closing edge.
  return withPath(draft, ref, ({ vertices, segments }) => ({
    vertices: vertices.toSpliced(afterIdx + 1, 0, position),
    segments: afterIdx < segments.length ? segments.toSpliced(afterIdx, 1, 'line', 'line') : [...segments, 'line'],
  }))
}

export function removeLastVertex(draft: GeometryDraft, ref: PathRef): GeometryDraft {
  if (!getPath(draft, ref)?.vertices.length) return draft
  return withPath(draft, ref, (path) => ({
    vertices: path.vertices.slice(0, -1),
    segments: path.segments.slice(0, -1),
  }))
}

function segmentsWithout({ vertices, segments }: DraftPath, vertex: number): DraftSegment[] {
  // An end vertex takes its one segment with it. An inner vertex k lies between segments k - 1 and
  // k, which merge into a single line.
  if (vertex === 0) return segments.slice(1)
  if (vertex === vertices.length - 1) return segments.slice(0, -1)
  return segments.toSpliced(vertex - 1, 2, 'line')
}

export function removeVertex(draft: GeometryDraft, ref: VertexRef, family: GeometryFamily): GeometryDraft {
  const path = getPath(draft, ref)
  // The minimum depends on the ring: a hole or polygon exterior of three vertices can lose none, a
  // line must keep two.
  if (!path?.vertices[ref.vertex] || path.vertices.length <= minVerticesFor(family, ref.ring)) return draft
  return withPath(draft, ref, () => ({
    vertices: path.vertices.toSpliced(ref.vertex, 1),
    segments: segmentsWithout(path, ref.vertex),
  }))
}

export function startPart(draft: GeometryDraft): DraftCursor {
  // The old number of parts is the index of the new one.
  return { draft: { parts: [...draft.parts, emptyPart()] }, active: { part: draft.parts.length, ring: 0 } }
}

export function startHole(draft: GeometryDraft, index: number): DraftCursor {
  const part = draft.parts[index]
  if (!part) return { draft, active: { part: index, ring: 0 } }
  return {
    draft: { parts: draft.parts.with(index, { ...part, holes: [...part.holes, emptyPath()] }) },
    active: { part: index, ring: part.holes.length + 1 },
  }
}

/** Removes a hole or a later part that has lost its last vertex. The first part always stays. */
export function dropEmptyPath(draft: GeometryDraft, ref: PathRef): DraftCursor {
  const part = draft.parts[ref.part]
  // A path that doesn't exist gives undefined here, which also differs from 0, so it is left alone
  // like one that has vertices.
  if (!part || getPath(draft, ref)?.vertices.length !== 0) return { draft, active: ref }
  if (ref.ring > 0) {
    const holes = part.holes.toSpliced(ref.ring - 1, 1)
    return { draft: { parts: draft.parts.with(ref.part, { ...part, holes }) }, active: { part: ref.part, ring: 0 } }
  }
  if (ref.part === 0) return { draft, active: ref }
  // Removing the part shifts later ones down by one, so drawing goes back to the exterior of the
  // part before it.
  return { draft: { parts: draft.parts.toSpliced(ref.part, 1) }, active: { part: ref.part - 1, ring: 0 } }
}

export function translateDraft(draft: GeometryDraft, dLng: number, dLat: number): GeometryDraft {
  const shift = ([lng, lat]: LngLat): LngLat => [lng + dLng, lat + dLat]
  const shiftPath = (path: DraftPath): DraftPath => ({
    vertices: path.vertices.map(shift),
    segments: path.segments.map((segment) => (segment === 'line' ? segment : { kind: 'arc', via: shift(segment.via) })),
  })
  return {
    parts: draft.parts.map((part) => ({ exterior: shiftPath(part.exterior), holes: part.holes.map(shiftPath) })),
  }
}

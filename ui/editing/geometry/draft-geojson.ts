/*
 * Converts between GeoJSON geometries and drafts. On the way in, polygon rings lose their repeated
 * closing position and all segments become lines, because GeoJSON has no arcs. On the way out, the
 * parts are first filtered by what the family needs, then their paths are turned into coordinates,
 * with rings closed again. The same filter decides elsewhere whether a drawing can be completed,
 * so both answers agree.
 */
import type { Geometry, Position } from 'geojson'
import type { GeometryFamily } from '@/core/geometry-family'
import { DEGREES, pathCoords } from './arcs'
import {
  type DraftPart,
  type DraftPath,
  emptyDraft,
  type GeometryDraft,
  isPolygonFamily,
  type LngLat,
  minVerticesFor,
  partPaths,
  straightPath,
} from './draft'

/**
 * Further coordinates such as a height are dropped. A missing one becomes NaN rather than a
 * plausible position at 0.
 */
const toLngLat = ([lng = Number.NaN, lat = Number.NaN]: Position): LngLat => [lng, lat]

function pathFromCoords(coords: readonly Position[], dropClosing: boolean): DraftPath {
  const vertices = coords.map(toLngLat)
  const [first, last] = [vertices[0], vertices.at(-1)]
  // The comparison is exact, without a tolerance. A lone position is its own first and last, and
  // the length check keeps it from being dropped.
  const closed = vertices.length >= 2 && first?.[0] === last?.[0] && first?.[1] === last?.[1]
  return straightPath(dropClosing && closed ? vertices.slice(0, -1) : vertices)
}

const openPart = (coords: readonly Position[]): DraftPart => ({ exterior: pathFromCoords(coords, false), holes: [] })

const polygonPart = ([exterior = [], ...holes]: Position[][]): DraftPart => ({
  exterior: pathFromCoords(exterior, true),
  holes: holes.map((hole) => pathFromCoords(hole, true)),
})

export function geometryToDraft(geometry: Geometry): GeometryDraft {
  switch (geometry.type) {
    case 'Point':
      return { parts: [openPart([geometry.coordinates])] }
    case 'MultiPoint':
    case 'LineString':
      // The points of a MultiPoint become the vertices of one path in one part, not a part each.
      return { parts: [openPart(geometry.coordinates)] }
    case 'MultiLineString':
      return { parts: geometry.coordinates.map(openPart) }
    case 'Polygon':
      return { parts: [polygonPart(geometry.coordinates)] }
    case 'MultiPolygon':
      return { parts: geometry.coordinates.map(polygonPart) }
    default:
      // A GeometryCollection ends up here and gives a draft with one empty part.
      return emptyDraft()
  }
}

/**
 * The parts that make up the geometry under `family`, without paths that have too few vertices; null when none is
 * left. Unless `lenient`, a path that was begun but not completed makes the whole draft incomplete.
 */
export function completeParts(
  draft: GeometryDraft,
  family: GeometryFamily,
  lenient = false,
): [DraftPart, ...DraftPart[]] | null {
  const least = minVerticesFor(family, 0)
  // A single family looks at the first part alone, and families without polygons ignore holes, so
  // leftovers there can't make the draft incomplete.
  const counted = (family.startsWith('MULTI') ? draft.parts : draft.parts.slice(0, 1)).map((part) =>
    isPolygonFamily(family) ? part : { exterior: part.exterior, holes: [] },
  )
  // The exterior's minimum serves for holes too: holes are still present only for polygon
  // families, where both need three vertices.
  const complete = (path: DraftPath) => path.vertices.length >= least
  // Empty paths don't count as begun. A polygon with an exterior of 3 and a hole of 2 vertices is
  // null when strict, and loses just the hole when lenient.
  if (!lenient && counted.flatMap(partPaths).some((path) => path.vertices.length > 0 && !complete(path))) return null
  // A part whose exterior is too short goes as a whole, along with any complete holes in it.
  const [first, ...rest] = counted
    .filter((part) => complete(part.exterior))
    .map((part) => ({ exterior: part.exterior, holes: part.holes.filter(complete) }))
  return first ? [first, ...rest] : null
}

/** Strict for committing; lenient for showing a feature while it is being drawn. */
export function draftToGeoJSON(
  draft: GeometryDraft,
  family: GeometryFamily,
  { lenient = false, plane = DEGREES } = {},
): Geometry | null {
  const parts = completeParts(draft, family, lenient)
  if (!parts) return null
  // Each position is copied, so the geometry doesn't share arrays with the draft.
  const points = (part: DraftPart) => part.exterior.vertices.map((vertex) => [...vertex])
  const line = (part: DraftPart) => pathCoords(part.exterior, false, plane)
  const rings = (part: DraftPart) => partPaths(part).map((path) => pathCoords(path, true, plane))
  switch (family) {
    case 'POINT':
      return { type: 'Point', coordinates: points(parts[0])[0] ?? [] }
    case 'MULTIPOINT':
      // Points are gathered across parts: parts of 1, 0 and 2 vertices give three points.
      return { type: 'MultiPoint', coordinates: parts.flatMap(points) }
    case 'LINESTRING':
      return { type: 'LineString', coordinates: line(parts[0]) }
    case 'MULTILINESTRING':
      return { type: 'MultiLineString', coordinates: parts.map(line) }
    case 'POLYGON':
      return { type: 'Polygon', coordinates: rings(parts[0]) }
    case 'MULTIPOLYGON':
      return { type: 'MultiPolygon', coordinates: parts.map(rings) }
  }
}

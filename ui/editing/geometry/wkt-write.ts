/*
 * Writes WKT from GeoJSON, or from a draft with its arcs. A draft's path is cut into runs of lines
 * or arcs, the runs become a body, and bodies are nested into polygons and multi-part types. A
 * body shows by its first character whether it is curved, and one curved member is enough to give
 * the enclosing type its curved name.
 */
import type { Geometry, Position } from 'geojson'
import type { GeometryFamily } from '@/core/geometry-family'
import { fmt } from '@/layers/staged-edits'
import { closingVertex, consecutivePairs, type DraftPart, type DraftPath, type GeometryDraft, partPaths } from './draft'
import { completeParts } from './draft-geojson'

export const isCurvedWkt = (wkt: string) =>
  /\b(CIRCULARSTRING|COMPOUNDCURVE|CURVEPOLYGON|MULTICURVE|MULTISURFACE)\b/i.test(wkt)

const list = (members: readonly string[]) => `(${members.join(', ')})`
/**
 * Only x and y are written; further coordinates are dropped.
 */
const pointList = (points: readonly Position[]) => list(points.map(([x = 0, y = 0]) => `${fmt(x)} ${fmt(y)}`))
const pointLists = (lists: readonly Position[][]) => list(lists.map(pointList))
const multiPoint = (points: readonly Position[]) => `MULTIPOINT${pointLists(points.map((point) => [point]))}`

export function geometryToWKT(geometry: Geometry | null | undefined): string | null {
  switch (geometry?.type) {
    case 'Point':
      return `POINT${pointList([geometry.coordinates])}`
    case 'MultiPoint':
      return multiPoint(geometry.coordinates)
    case 'LineString':
      return `LINESTRING${pointList(geometry.coordinates)}`
    case 'MultiLineString':
      return `MULTILINESTRING${pointLists(geometry.coordinates)}`
    case 'Polygon':
      return `POLYGON${pointLists(geometry.coordinates)}`
    case 'MultiPolygon':
      return `MULTIPOLYGON${list(geometry.coordinates.map(pointLists))}`
    // Geometry collections end up here too, as does a missing geometry.
    default:
      return null
  }
}

type Run = { arc: boolean; points: Position[] }

/** The path cut into stretches of one kind of segment. */
function pathRuns(path: DraftPath, asRing: boolean): Run[] {
  const closing = asRing ? closingVertex(path) : null
  const runs: Run[] = []
  consecutivePairs(closing ? [...path.vertices, closing] : path.vertices).forEach(([start, end], i) => {
    // The edge to the appended closing vertex has no stored segment and so counts as a line.
    const segment = path.segments[i] ?? 'line'
    const arc = segment !== 'line'
    const points = arc ? [segment.via, end] : [end]
    const run = runs.at(-1)
    // A continued run already ends at `start`. A new one must repeat it, because the pieces of a
    // compound curve share their joints: a line (0 0, 1 0) followed by an arc via (2, 1) to (3, 0)
    // gives the runs (0 0, 1 0) and (1 0, 2 1, 3 0).
    if (run?.arc === arc) run.points.push(...points)
    else runs.push({ arc, points: [start, ...points] })
  })
  return runs
}

/** A straight body is a bare list in parentheses; a curved one begins with its type. */
const isCurved = (body: string) => !body.startsWith('(')

function runsBody(runs: readonly Run[]): string {
  const bodies = runs.map(({ arc, points }) => (arc ? 'CIRCULARSTRING' : '') + pointList(points))
  // A single run needs no compound around it, so a path of lines alone stays a bare list.
  return bodies.length === 1 ? bodies.join('') : `COMPOUNDCURVE${list(bodies)}`
}

const collect = (bodies: readonly string[], curvedType: string) =>
  (bodies.some(isCurved) ? curvedType : '') + list(bodies)
/**
 * A curved body already carries its type, so the straight name goes only before a bare list: `(0
 * 0, 1 0)` becomes `LINESTRING(0 0, 1 0)`, but `CIRCULARSTRING(...)` is left as it is.
 */
const typed = (straightType: string, body: string) => (isCurved(body) ? body : straightType + body)

const lineBody = (part: DraftPart) => runsBody(pathRuns(part.exterior, false))
const ringBody = (path: DraftPath) => runsBody(pathRuns(path, true))
const polygonBody = (part: DraftPart) => collect(partPaths(part).map(ringBody), 'CURVEPOLYGON')

/** The draft with its arcs kept exact; null while it is incomplete. */
export function draftToWkt(draft: GeometryDraft, family: GeometryFamily): string | null {
  const parts = completeParts(draft, family)
  if (!parts) return null
  switch (family) {
    case 'POINT':
      // A point's draft is written from its first vertex alone.
      return `POINT${pointList(parts[0].exterior.vertices.slice(0, 1))}`
    case 'MULTIPOINT':
      return multiPoint(parts.flatMap((part) => part.exterior.vertices))
    case 'LINESTRING':
      return typed(family, lineBody(parts[0]))
    case 'MULTILINESTRING':
      return typed(family, collect(parts.map(lineBody), 'MULTICURVE'))
    case 'POLYGON':
      return typed(family, polygonBody(parts[0]))
    case 'MULTIPOLYGON':
      return typed(family, collect(parts.map(polygonBody), 'MULTISURFACE'))
  }
}

/*
 * Tests the geometry of drafts from arcs and vertex edits to GeoJSON, WKT and the rules of
 * drawing. Drafts come from two sources: WKT text where the positions or arcs matter, and bare
 * vertex counts where only completeness does. Results are often compared as WKT, which shows
 * vertices and segment kinds in one readable string. Where an operation refuses, the tests check
 * for the very same object and not just an equal one.
 */
import { describe, expect, test } from 'vitest'
import type { GeometryFamily } from '@/core/geometry-family'
import { read } from '../test-support'
import { densifyArc } from './arcs'
import { bezierArcSpline, incomingTangent, tangentArcVia } from './curves'
import { FIRST_PATH, type GeometryDraft, type LngLat, straightPath } from './draft'
import { dropEmptyPath, insertVertexAfter, removeVertex, startHole, translateDraft } from './draft-edits'
import { draftToGeoJSON, geometryToDraft } from './draft-geojson'
import { canStartHole, canStartNextPart, computeMidpointHandles } from './drawing'
import { draftToWkt, geometryToWKT } from './wkt-write'

const near = (position: number[]) => position.map((value) => expect.closeTo(value, 4))

/** Parts as the vertex counts of their exterior and holes. */
function draftOf(...parts: number[][]): GeometryDraft {
  // The vertices lie on a parabola, (0, 0), (1, 1), (2, 4) and so on, so no three of them are on a
  // line and none repeats.
  const path = (count = 0) => straightPath(Array.from({ length: count }, (_, i): LngLat => [i, i * i]))
  return { parts: parts.map(([exterior, ...holes]) => ({ exterior: path(exterior), holes: holes.map(path) })) }
}

describe('arcs', () => {
  // The start isn't among the points, so a chain of segments doesn't repeat its vertices. The
  // count fits steps of at most 4 degrees: 90 / 4 = 22.5, rounded up to 23.
  test('a quarter circle has 23 points and ends exactly on its vertex', () => {
    const points = densifyArc([1, 0], [Math.SQRT1_2, Math.SQRT1_2], [0, 1])
    expect(points).toHaveLength(23)
    expect(points.at(-1)).toEqual([0, 1])
  })

  test('the via point decides between the short and the long way', () => {
    // Through (-1, 0) the arc runs clockwise over 270 degrees, and 270 / 4 = 67.5 rounds up to 68.
    expect(densifyArc([1, 0], [-1, 0], [0, 1])).toHaveLength(68)
  })

  test('three points on a line give a straight segment', () => {
    expect(densifyArc([0, 0], [1, 1], [2, 2])).toEqual([[2, 2]])
    // A via point that coincides with the end doesn't determine a circle either.
    expect(densifyArc([0, 0], [2, 2], [2, 2])).toEqual([[2, 2]])
  })

  test('an arc of one metre stays on its circle far from the origin', () => {
    // At this longitude the squares of the coordinates are near 30,000, where doubles are about
    // 4e-12 apart, while the squared radius is 1e-10. Computing the circle from raw squares would
    // lose nearly all precision and fail here.
    const [cx, cy, r] = [174.7762, -41.2865, 1e-5]
    for (const [x, y] of densifyArc([cx + r, cy], [cx, cy + r], [cx - r, cy])) {
      expect(Math.hypot(x - cx, y - cy) / r).toBeCloseTo(1, 5)
    }
  })

  // Heading east, an end to the left gives a centre at (0, 1), one to the right a centre at (0,
  // -1), both with radius 1. The end (-1, -1) is reached clockwise over three quarters of the
  // circle, so the midpoint lies 135 degrees on. Ends straight ahead or straight behind have no
  // such circle and give null.
  test.each<[LngLat, number[] | null]>([
    [
      [1, 1],
      [Math.SQRT1_2, 1 - Math.SQRT1_2],
    ],
    [
      [1, -1],
      [Math.SQRT1_2, Math.SQRT1_2 - 1],
    ],
    [
      [-1, -1],
      [Math.SQRT1_2, -1 - Math.SQRT1_2],
    ],
    [[2, 0], null],
    [[-2, 0], null],
  ])('a tangent arc heading east to %j', (end, via) => {
    expect(tangentArcVia([0, 0], end, [1, 0])).toEqual(via && near(via))
  })

  test('a path arrives in the direction of its last step', () => {
    const tangentOf = (wkt: string) => read(wkt).draft.parts.map((part) => incomingTangent(part.exterior))[0]
    expect(tangentOf('LINESTRING(5 5, 0 0, 3 4)')).toEqual([0.6, 0.8])
    // The tangent is taken from the last chord of the densified arc, not from the circle itself,
    // hence the tolerance.
    expect(tangentOf('CIRCULARSTRING(0 0, 1 1, 2 0)')?.[1]).toBeCloseTo(-1, 2)
    // A repeated last vertex leaves a step of no length, which has no direction.
    expect(tangentOf('LINESTRING(0 0, 1 1, 1 1)')).toBeNull()
    expect(tangentOf('POINT(1 1)')).toBeNull()
  })

  test('a Bézier curve becomes arcs that end exactly at its end', () => {
    const arcs = (count?: number) => bezierArcSpline([0, 0], [0, 4], [4, 4], [4.1, 0.3], count)
    expect(arcs()).toHaveLength(8)
    expect(arcs().at(-1)?.end).toEqual([4.1, 0.3])
    // A count of 0 is raised to one arc, whose via point is the curve at t = 1/2: x = (3 * 4 +
    // 4.1) / 8 = 2.0125 and y = (3 * 4 + 3 * 4 + 0.3) / 8 = 3.0375.
    expect(arcs(0)).toEqual([{ via: near([2.0125, 3.0375]), end: [4.1, 0.3] }])
  })
})

describe('editing vertices', () => {
  // Four vertices with the segments line, arc, line; (2, 1) is the arc's via point and not a
  // vertex. The tests below can share this draft because edits don't change it.
  const { draft } = read('COMPOUNDCURVE((0 0, 1 0), CIRCULARSTRING(1 0, 2 1, 3 0), (3 0, 4 0))')

  test.each([
    [0, 'COMPOUNDCURVE(CIRCULARSTRING(1 0, 2 1, 3 0), (3 0, 4 0))'],
    [1, 'LINESTRING(0 0, 3 0, 4 0)'],
    [3, 'COMPOUNDCURVE((0 0, 1 0), CIRCULARSTRING(1 0, 2 1, 3 0))'],
  ])('removing vertex %i keeps the other segments on their gaps', (vertex, wkt) => {
    expect(draftToWkt(removeVertex(draft, { ...FIRST_PATH, vertex }, 'LINESTRING'), 'LINESTRING')).toBe(wkt)
  })

  // The first three are at their minimum already; the last two name a vertex and a hole that don't
  // exist.
  test.each<[GeometryFamily, number[], number, number]>([
    ['LINESTRING', [2], 0, 0],
    ['POLYGON', [3], 0, 1],
    ['POLYGON', [5, 3], 1, 0],
    ['POLYGON', [5], 0, 9],
    ['POLYGON', [5], 2, 0],
  ])('a refused removal returns the same draft: %s %j', (family, counts, ring, vertex) => {
    const given = draftOf(counts)
    // Identity matters here: an equal copy would look like a change to a caller that compares
    // drafts.
    expect(removeVertex(given, { part: 0, ring, vertex }, family)).toBe(given)
  })

  test('an inserted vertex straightens its gap, or joins the closing edge', () => {
    expect(draftToWkt(insertVertexAfter(draft, FIRST_PATH, 1, [2, 5]), 'LINESTRING')).toBe(
      'LINESTRING(0 0, 1 0, 2 5, 3 0, 4 0)',
    )
    // The ring is stored open with vertices 0 to 2, so inserting after 2 lands on the edge back to
    // (0, 0).
    const ring = insertVertexAfter(read('POLYGON((0 0, 1 0, 1 1, 0 0))').draft, FIRST_PATH, 2, [0, 1])
    expect(ring).toEqual(read('POLYGON((0 0, 1 0, 1 1, 0 1, 0 0))').draft)
  })

  test('moving a draft moves its arcs along', () => {
    expect(translateDraft(draft, 1, 2)).toEqual(
      read('COMPOUNDCURVE((1 2, 2 2), CIRCULARSTRING(2 2, 3 3, 4 2), (4 2, 5 2))').draft,
    )
  })

  test('an emptied hole or later part goes, the first part never', () => {
    // The part has an exterior and one hole, so the new hole is its second and gets ring 2.
    const withHole = startHole(draftOf([3, 3]), 0)
    expect(withHole.active).toEqual({ part: 0, ring: 2 })
    expect(dropEmptyPath(withHole.draft, withHole.active)).toEqual({ draft: draftOf([3, 3]), active: FIRST_PATH })
    expect(dropEmptyPath(draftOf([3], [0]), { part: 1, ring: 0 })).toEqual({ draft: draftOf([3]), active: FIRST_PATH })
    // The first part stays even when it is empty and a later one has vertices.
    expect(dropEmptyPath(draftOf([0], [3]), FIRST_PATH).draft).toEqual(draftOf([0], [3]))
  })
})

describe('as GeoJSON', () => {
  const triangle = '(0 0, 1 1, 2 4, 0 0)'

  // Numbers are vertex counts per path, one array per part. The strict result is null as soon as
  // one path is begun but too short, while the lenient one leaves that path out. An empty path,
  // such as the hole in [3, 0], spoils neither.
  test.each<[GeometryFamily, number[][], string | null, string | null]>([
    ['POINT', [[0]], null, null],
    ['MULTIPOINT', [[1], [0], [2]], 'MULTIPOINT((0 0), (0 0), (1 1))', 'MULTIPOINT((0 0), (0 0), (1 1))'],
    ['LINESTRING', [[1]], null, null],
    ['POLYGON', [[3, 0]], `POLYGON(${triangle})`, `POLYGON(${triangle})`],
    ['POLYGON', [[3, 2]], null, `POLYGON(${triangle})`],
    ['MULTILINESTRING', [[2], [1], [0]], null, 'MULTILINESTRING((0 0, 1 1))'],
    ['MULTIPOLYGON', [[3, 3], [2]], null, `MULTIPOLYGON((${triangle}, ${triangle}))`],
  ])('%s %j, strict and lenient', (family, parts, strict, lenient) => {
    const draft = draftOf(...parts)
    expect(geometryToWKT(draftToGeoJSON(draft, family))).toBe(strict)
    // WKT written straight from the draft must agree with WKT written by way of GeoJSON.
    expect(draftToWkt(draft, family)).toBe(strict)
    expect(geometryToWKT(draftToGeoJSON(draft, family, { lenient: true }))).toBe(lenient)
  })

  test('a ring that an arc closes is not closed twice', () => {
    const geometry = draftToGeoJSON(read('CURVEPOLYGON(CIRCULARSTRING(0 0, 2 0, 0 0))').draft, 'POLYGON')
    // The two matches are the ring's first and last position; a third would mean that it was
    // closed again. The delimiters keep the pattern from matching inside longer numbers.
    expect(geometryToWKT(geometry)?.match(/[( ]0 0[,)]/g)).toHaveLength(2)
  })

  test('reading drops the closing position and a third coordinate', () => {
    const ring = [
      [0, 0, 7],
      [1, 1, 7],
      [2, 4, 7],
      [0, 0, 7],
    ]
    expect(geometryToDraft({ type: 'MultiPolygon', coordinates: [[ring, ring], [ring]] })).toEqual(draftOf([3, 3], [3]))
  })
})

describe('rules of drawing', () => {
  // The ring is the one being drawn. With [3, 2] in ring 1 the exterior is complete, but the
  // unfinished hole blocks both a further hole and the next part.
  test.each<[GeometryFamily, number[], number, boolean, boolean]>([
    ['POLYGON', [3], 0, true, false],
    ['MULTIPOLYGON', [2], 0, false, false],
    ['MULTIPOLYGON', [3, 2], 1, false, false],
    ['MULTIPOLYGON', [3, 3], 1, true, true],
    ['MULTILINESTRING', [2], 0, false, true],
  ])('%s %j in ring %i: hole %s, next part %s', (geometryType, counts, ring, hole, nextPart) => {
    const drawing = { geometryType, draft: draftOf(counts), activePath: { part: 0, ring } }
    expect([canStartHole(drawing), canStartNextPart(drawing)]).toEqual([hole, nextPart])
  })

  // The square is stored with four vertices, and its gap 3 is the implicit closing edge. The line
  // has no such edge. The circle already ends on its first vertex, so its three stored vertices
  // give two gaps.
  test.each([
    ['POLYGON((0 0, 2 0, 2 2, 0 2, 0 0))', [0, 1, 2, 3]],
    ['LINESTRING(0 0, 2 0, 2 2, 0 2)', [0, 1, 2]],
    ['CURVEPOLYGON(CIRCULARSTRING(0 0, 2 0, 0 0))', [0, 1]],
  ])('midpoint handles of %s', (wkt, gaps) => {
    const { draft, family } = read(wkt)
    const handles = computeMidpointHandles({ geometryType: family, draft, activePath: FIRST_PATH })
    expect(handles.map((handle) => handle.insertAfterIdx)).toEqual(gaps)
    // All three shapes begin with the gap from (0, 0) to (2, 0).
    expect(handles[0]).toMatchObject({ lng: 1, lat: 0 })
  })
})

/*
 * Checks the drawing constructions with small coordinates whose results can be worked out by hand:
 * shapes, tracing along a path, offsetting and typed positions. Most cases write their points as
 * short texts, which a helper turns into coordinates. The offset tests also lean on the tracing
 * code, whose projectOntoPath measures how far a moved line lies from its source, so a fault there
 * can show up in both groups.
 */
import { describe, expect, test } from 'vitest'
import { FLAT_VIEW } from '../test-support'
import { parseCadInput } from './cad-input'
import { consecutivePairs, type LngLat } from './draft'
import { offsetPath } from './offset'
import { circleVertices, rectangleCorners, simplifyPathPx } from './shapes'
import { extractSubPath, geometryTracePaths, projectOntoPath, type TracePath } from './trace'

/**
 * Pairs are split at a comma with one space, and each pair at a single space: '0 0, -3 1' becomes
 * [[0, 0], [-3, 1]].
 */
const points = (text: string) =>
  text.split(', ').map((pair): LngLat => [Number(pair.split(' ')[0]), Number(pair.split(' ')[1])])
const METRES_PER_DEGREE = 111_195.08

describe('shapes', () => {
  test('a square takes the longer side and keeps the direction', () => {
    expect(rectangleCorners([0, 0], [-3, 1], false, FLAT_VIEW)).toEqual(points('0 0, -3 0, -3 1, 0 1'))
    expect(rectangleCorners([0, 0], [-3, 1], true, FLAT_VIEW)).toEqual(points('0 0, -3 0, -3 3, 0 3'))
  })

  test('a circle is round in pixels, not in degrees', () => {
    // One degree of latitude takes two pixels here and one of longitude takes one, with y pointing
    // down.
    const stretched = {
      project: ([x, y]: LngLat) => ({ x, y: -2 * y }),
      unproject: ({ x, y }: { x: number; y: number }): LngLat => [x, -y / 2],
    }
    const vertices = circleVertices([0, 0], [4, 0], stretched)
    expect(vertices).toHaveLength(64)
    // Vertex 16 of 64 is a quarter turn on: 4 pixels down, which are 4 / 2 = 2 degrees of
    // latitude.
    expect(vertices[16]).toEqual([expect.closeTo(0), -2])
    expect(circleVertices([1, 1], [1, 1], stretched)).toEqual([])
  })

  test('simplifying keeps what strays more than two pixels', () => {
    // The points 2 0.2 and 5.1 2 lie only 0.2 and 0.1 off the kept lines, while 5 0 is about 3.5
    // from the diagonal.
    expect(simplifyPathPx(points('0 0, 2 0.2, 5 0, 5.1 2, 5 5'), FLAT_VIEW)).toEqual(points('0 0, 5 0, 5 5'))
    // Start and end coincide here, so the middle point has to be measured from a line without
    // length.
    expect(simplifyPathPx(points('0 0, 3 0, 0 0'), FLAT_VIEW)).toHaveLength(3)
  })
})

describe('tracing', () => {
  const corners = points('0 0, 4 0, 4 4, 0 4')
  const ring: TracePath = { vertices: corners, closed: true }
  const line: TracePath = { vertices: corners, closed: false }

  // Each row gives the path, the two clicks, whether to go backwards, and the stretch. On the
  // ring, going from 3 0 to 1 0 forwards takes 14 of its 16 units round the corners; reversed, it
  // takes the direct 2.
  test.each<[TracePath, string, boolean, string]>([
    [line, '1 -1, 5 2', false, '1 0, 4 0, 4 2'],
    [line, '5 2, 1 -1', true, '4 2, 4 0, 1 0'],
    [line, '1 0, 1 0', false, '1 0'],
    [ring, '1 0, 3 0', false, '1 0, 3 0'],
    [ring, '3 0, 1 0', false, '3 0, 4 0, 4 4, 0 4, 0 0, 1 0'],
    [ring, '3 0, 1 0', true, '3 0, 1 0'],
    [ring, '1 0, 4 2', true, '1 0, 0 0, 0 4, 4 4, 4 2'],
    [ring, '0 2, 4 0', false, '0 2, 0 0, 4 0'],
  ])('stretch %#', (path, clicks, reversed, expected) => {
    // Clicks may miss the path: 1 -1 lands on 1 0, and 5 2 on 4 2.
    const [from, to] = points(clicks).map((click) => projectOntoPath(path, click))
    expect(from && to && extractSubPath(path, from, to, reversed)).toEqual(points(expected))
  })

  test('every ring of a polygon can be traced, a point not', () => {
    // GeoJSON rings repeat their first position at the end; a trace path leaves it out and says
    // closed instead.
    const closed = [...corners, [0, 0]]
    expect(geometryTracePaths({ type: 'MultiPolygon', coordinates: [[closed, closed], [closed]] })).toEqual([
      ring,
      ring,
      ring,
    ])
    expect(geometryTracePaths({ type: 'MultiPoint', coordinates: corners })).toEqual([])
  })
})

describe('offset', () => {
  test('a line running north at 60° moves the full distance east, also with a repeated vertex', () => {
    // At 60° a degree of longitude is half as long as at the equator, hence the factor 0.5. Three
    // vertices go in and two come out, as the repeated one is dropped.
    const moved = offsetPath(points('10 60, 10 60, 10 60.0001'), 10)
    expect(moved.map(([lng]) => (lng - 10) * 0.5 * METRES_PER_DEGREE)).toEqual([
      expect.closeTo(10, 3),
      expect.closeTo(10, 3),
    ])
    // A negative distance moves an eastbound line north, to its left; a positive one moves a line
    // to its right.
    expect(offsetPath(points('10 60, 11 60'), -10)[0]?.[1]).toBeCloseTo(60 + 10 / METRES_PER_DEGREE, 9)
  })

  test('a right angle is mitred and a hairpin bevelled', () => {
    // The distance is a tenth of a degree, so the mitred corner of 1 0 moves by 0.1 both east and
    // south.
    const corner = offsetPath(points('0 0, 1 0, 1 1'), METRES_PER_DEGREE / 10)[1]
    expect(corner).toEqual([expect.closeTo(1.1, 5), expect.closeTo(-0.1, 5)])
    // The sharp turn gets two vertices in place of one. 1000 m are about 0.009 degrees, so the
    // bevel stays below 1.01, where a mitre would shoot far past it.
    const hairpin = offsetPath(points('0 0, 1 0, 0 0.01'), 1000)
    expect(hairpin).toHaveLength(4)
    expect(Math.max(...hairpin.map(([lng]) => lng))).toBeLessThan(1.01)
  })

  // Its course swings by up to 100 degrees to either side, with a ripple on top.
  const river: LngLat[] = [[0, 0]]
  for (let i = 0; i < 300; i++) {
    // The course is in radians and each step is 1/200 of a degree long. The [0, 0] default only
    // satisfies the type, as river is never empty.
    const [[x, y] = [0, 0], course] = [river.at(-1), 1.4 * Math.sin(i / 6) + 0.4 * Math.sin(i * 2)]
    river.push([x + Math.cos(course) / 200, y + Math.sin(course) / 200])
  }
  test.each([
    ['a river', river, 0.01],
    ['its other bank', river, -0.04],
    ['a corner of short sides', points('0 0, 1 0, 1.01 -0.01, 1.01 -1'), 0.1],
    ['a line that ends in a bend', points('0 0, 1 0, 1 -0.05'), 0.1],
    ['the inside of a ring', points('0 0, 0 1, 1 1, 1 0, 0 0'), 0.1],
  ])('%s keeps its distance', (_name, line, reach) => {
    const moved = offsetPath(line, reach * METRES_PER_DEGREE)
    // Both ends of a side can keep their distance while the side itself cuts a corner, so the
    // middles are measured too.
    const middles = consecutivePairs(moved).map(([a, b]): LngLat => [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2])
    const distances = [...moved, ...middles].map(
      (at) => projectOntoPath({ vertices: line, closed: false }, at)?.distance ?? 0,
    )
    // One digit of precision accepts a smallest distance within 5% of the one asked for. Dividing
    // by the absolute reach lets both sides share the check.
    expect(Math.min(...distances) / Math.abs(reach)).toBeCloseTo(1, 1)
  })

  test.each([1000, -1000])('a loop of the line itself stays, at %d m', (metres) => {
    // The line crosses itself at 1 0. All five vertices must survive on both sides, so this loop
    // isn't cut away as one made by offsetting.
    expect(offsetPath(points('0 0, 2 0, 2 1, 1 1, 1 -1'), metres)).toHaveLength(5)
  })
})

describe('typed vertices', () => {
  test.each(['12.5, 45', ' 12.5 45 ', '12.5,,45', '12.5°, 4.5e1°'])('%j is a position', (text) => {
    expect(parseCadInput(text, null)).toEqual({ position: [12.5, 45], relative: false })
  })

  // A last vertex is given, so each refusal comes from the text itself: a negative distance, a
  // missing angle, a value out of range, a third number or no number.
  test.each(['', 'd-5 a0', 'd100', 'd100a45', '180.5, 0', '0, 91', '1 2 3', 'x y'])('%j is refused', (text) => {
    expect(parseCadInput(text, [0, 0])).toBeNull()
  })

  test('distance and angle count from the last vertex', () => {
    expect(parseCadInput('d100 a45', null)).toBeNull()
    // 1000 m east at 60° span 2000 / METRES_PER_DEGREE degrees of longitude, since a degree is
    // half as long there.
    const east = [expect.closeTo(10 + 2000 / METRES_PER_DEGREE, 7), expect.closeTo(60, 5)]
    expect(parseCadInput('d1000 a90', [10, 60])).toEqual({ position: east, relative: true })
    // -270° is the same direction as 90°; the order, the case and a space after the letter make no
    // difference.
    expect(parseCadInput('A-270 d 1000', [10, 60])?.position).toEqual(east)
  })
})

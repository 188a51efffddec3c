/*
 * Checks the WKT reader and writer against each other and against R's sf package. Fixed texts
 * cover exact round trips, looser spellings and refusals. Generated drafts are then written,
 * passed through an R process and read again, and must come back equal. That last test needs
 * `Rscript` on the path and sf installed.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import type { GeometryFamily } from '@/core/geometry-family'
import { read } from '../test-support'
import { type DraftPath, type DraftSegment, isPointFamily, isPolygonFamily, type LngLat } from './draft'
import { type ParsedWkt, parseWktToDraft } from './wkt-read'
import { draftToWkt } from './wkt-write'

function rewritten(wkt: string) {
  const { draft, family } = read(wkt)
  return draftToWkt(draft, family)
}

test.each([
  'POINT(1e-7 0.000001)',
  'MULTIPOINT((1 2), (3 4))',
  'LINESTRING(0 0, 1.5 -2)',
  'CIRCULARSTRING(0 0, 1 1, 2 0, 3 -1, 4 0)',
  'COMPOUNDCURVE((0 0, 1 0), CIRCULARSTRING(1 0, 2 1, 3 0))',
  'MULTICURVE((0 0, 1 1), CIRCULARSTRING(0 0, 1 1, 2 0))',
  'POLYGON((0 0, 9 0, 9 9, 0 0), (5 1, 6 1, 6 2, 5 1))',
  'CURVEPOLYGON(COMPOUNDCURVE(CIRCULARSTRING(0 0, 1 1, 2 0), (2 0, 1 -1, 0 0)))',
  'CURVEPOLYGON(COMPOUNDCURVE((0 0, 1 -1, 2 0), CIRCULARSTRING(2 0, 1 1, 0 0)))',
  'MULTISURFACE(CURVEPOLYGON(CIRCULARSTRING(0 0, 1 1, 2 0, 1 -1, 0 0)), ((5 5, 6 5, 6 6, 5 5)))',
])('%s is written as it was read', (wkt) => {
  expect(rewritten(wkt)).toBe(wkt)
})

// These texts are accepted but come back in another form: `+1.` and `.5E1` are 1 and 5, a full
// circle is split into two arcs, and curved types with only straight members return to the
// straight names.
test.each([
  [' point (\n+1. .5E1 ) ', 'POINT(1 5)'],
  ['MULTIPOINT (1 2, (3 4))', 'MULTIPOINT((1 2), (3 4))'],
  ['CIRCULARSTRING(0 0, 2 0, 0 0)', 'CIRCULARSTRING(0 0, 1 1, 2 0, 1 -1, 0 0)'],
  ['COMPOUNDCURVE (LINESTRING (0 0, 1 0), LINESTRING (1 0, 1 1))', 'LINESTRING(0 0, 1 0, 1 1)'],
  ['MULTISURFACE (POLYGON ((0 0, 1 0, 1 1, 0 0)))', 'MULTIPOLYGON(((0 0, 1 0, 1 1, 0 0)))'],
])('%j reads as %s', (given, plain) => {
  expect(rewritten(given)).toBe(plain)
})

// Among the refusals are an arc without its end (four points), a circle without a radius, a ring
// left open, and compound pieces that miss each other by as little as 1e-9.
test.each([
  '',
  'POINT Z (1 2 3)',
  'POINTZ(1 2 3)',
  'POINT(1 2 3)',
  'POINT EMPTY',
  'POINT(NaN 2)',
  'POINT(1 2) more',
  'SRID=4326;POINT(1 2)',
  'GEOMETRYCOLLECTION(POINT(1 2))',
  'LINESTRING(0 0)',
  'CIRCULARSTRING(0 0, 1 1, 2 0, 3 3)',
  'CIRCULARSTRING(0 0, 0 0, 0 0)',
  'COMPOUNDCURVE((0 0, 1 0), (1 1e-9, 2 0))',
  'COMPOUNDCURVE(COMPOUNDCURVE((0 0, 1 0)))',
  'POLYGON((0 0, 1 0, 1 1))',
  'POLYGON(CIRCULARSTRING(0 0, 2 0, 0 0))',
])('%j is refused', (wkt) => {
  expect(parseWktToDraft(wkt)).toBeNull()
})

function generatedDrafts(count: number): ParsedWkt[] {
  // The fixed seed makes every run test the same drafts. The products stay far below 2^53, so the
  // arithmetic is exact.
  let seed = 42
  const random = () => {
    seed = (seed * 48271) % 2147483647
    return seed / 2147483647
  }
  // Both bounds are included: `some(3, 6, ...)` adds 0 to 3 to the least, as `random()` stays
  // below 1.
  const some = <T>(least: number, most: number, make: () => T) =>
    Array.from({ length: least + Math.floor(random() * (most - least + 1)) }, make)
  const position = (): LngLat => [random() * 360 - 180, random() * 180 - 90]
  const arc = (): DraftSegment => ({ kind: 'arc', via: position() })

  function path(family: GeometryFamily, arcShare: number): DraftPath {
    const vertices = family === 'POINT' ? [position()] : some(3, 6, position)
    const segments = vertices.slice(1).map(() => (random() < arcShare ? arc() : 'line'))
    if (!isPolygonFamily(family) || random() >= arcShare) return { vertices, segments }
    // A ring closed by an arc repeats its first vertex, which is the form the reader keeps; the
    // other rings stay open. Any other form would fail the comparison although the shape were the
    // same.
    return { vertices: [...vertices, ...vertices.slice(0, 1)], segments: [...segments, arc()] }
  }

  const families = ['POINT', 'MULTIPOINT', 'LINESTRING', 'MULTILINESTRING', 'POLYGON', 'MULTIPOLYGON'] as const
  return families.flatMap((family) =>
    some(count, count, () => {
      // The share is 0, 0.5 or 1, which yields straight, mixed and fully curved paths.
      const arcShare = isPointFamily(family) ? 0 : Math.floor(random() * 3) / 2
      const manyParts = family === 'MULTILINESTRING' || family === 'MULTIPOLYGON'
      const parts = some(1, manyParts ? 3 : 1, () => ({
        exterior: path(family, arcShare),
        holes: some(0, isPolygonFamily(family) ? 2 : 0, () => path(family, arcShare)),
      }))
      return { family, draft: { parts } }
    }),
  )
}

test('sf reads what is written, and what sf writes back is the same draft', { timeout: 60_000 }, () => {
  const drafts = generatedDrafts(40)
  // Seventeen significant digits are enough to bring back the same double.
  const script = 'writeLines(sf::st_as_text(sf::st_as_sfc(readLines("stdin")), digits = 17))'
  const input = `${drafts.map(({ draft, family }) => draftToWkt(draft, family)).join('\n')}\n`
  const fromSf = execFileSync('Rscript', ['-e', script], { input, encoding: 'utf8' }).trim().split(/\r?\n/)

  // Six straight and five curved type names; fewer would mean that the generated drafts no longer
  // cover every type.
  expect(new Set(fromSf.map((wkt) => wkt.split(' ')[0])).size).toBe(11)
  expect(fromSf.map(parseWktToDraft)).toEqual(drafts)
})

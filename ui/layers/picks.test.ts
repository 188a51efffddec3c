/*
 * Tests the way from a lasso to changed selections, and the boxes the map is fitted to. Lasso hits
 * become labelled candidates, checked candidates become picks, and picks are applied to a plain
 * selections record, so no store is needed. The rest covers highlight order, labels, bounding
 * boxes and geometry types.
 */
import type { Geometry } from 'geojson'
import { expect, test } from 'vitest'
import { point, pointLayer } from '@/map/test-layers'
import { layerGeometryType } from './features'
import { fitAllBbox } from './fit'
import { highlightCollection } from './highlight'
import { visibleVectorEntries } from './layers'
import { checkedPicks, collectLassoHits, pickCandidates } from './picks'
import { computeBbox, featureInLasso, featuresBbox } from './positions'
import { applyPicksToSelections, candidateLabel } from './selection-store'
import type { LayerFeature, LngLatPair } from './types'

/**
 * Four corners, left open on purpose of the ring test, which joins the last vertex to the first.
 */
const box = (west: number, east: number, half = 1): LngLatPair[] => [
  [west, -half],
  [east, -half],
  [east, half],
  [west, half],
]
const feature = (geometry: Geometry | null): LayerFeature => ({ type: 'Feature', properties: {}, geometry })
const square: Geometry = { type: 'Polygon', coordinates: [box(-9, 9, 9)] }
const collection: Geometry = { type: 'GeometryCollection', geometries: [point(20), square] }

test('only a vertex inside counts for the lasso', () => {
  const inLasso = (geometry: Geometry | null, lasso = box(0, 2)) => featureInLasso(lasso)(feature(geometry))
  expect([inLasso(point(1)), inLasso(collection, box(19, 21))]).toEqual([true, true])
  // The square covers the lasso but has its corners at ±9, outside it. The last case cuts the
  // lasso to two vertices, which can't enclose anything.
  expect([inLasso(point(3)), inLasso(square), inLasso(null), inLasso(point(1), box(0, 2).slice(2))]).not.toContain(true)
})

test('a lasso across the date line finds both sides', () => {
  // The lasso's middle is -180, so each longitude is moved to the copy nearest to it: 179 becomes
  // -181 and 181 becomes -179, both inside, while 0 becomes -360 and stays out.
  expect(collectLassoHits([pointLayer([179, 0, -179, 181])], box(-182, -178))).toMatchObject([{ indices: [0, 2, 3] }])
})

test('applied picks replace the selections of visible layers only, or join them', () => {
  const [a, b] = [pointLayer([1, 2, 3], { name: 'my a' }), pointLayer([1], { name: 'b' })]
  const candidates = pickCandidates(collectLassoHits([a, b], box(0, 5)))
  const pending = { candidates, checked: [true, false, true, true], merge: false, anchor: { x: 0, y: 0 } }
  const before = { '`my a`::.GlobalEnv': [2, 10], 'b::.GlobalEnv': [7], 'c::.GlobalEnv': [1] }
  // Layer b is hidden after the lasso was drawn, so its checked candidate must be dropped and its
  // selection [7] kept. Layer c is visible without a pick, so replacing empties it and merging
  // leaves it alone.
  const layers = [a, { ...b, visible: false }, { ...b, id: 'c', name: 'c' }]
  const applied = (merge: boolean) =>
    applyPicksToSelections(before, checkedPicks(pending, layers), merge, visibleVectorEntries(layers))
  expect(Object.values(applied(false))).toEqual([[0, 2], [7], []])
  expect(Object.values(applied(true))).toEqual([[0, 2, 10], [7], [1]])

  // Row 10 of `my a` and row 1 of c have no feature and b is hidden, so only row 2 of `my a` is
  // drawn as selected.
  const kinds = highlightCollection({ layers, selections: before, pending, identify: null, lassoPoints: box(0, 5) })
  expect(kinds.features.map(({ properties }) => properties?.kind)).toEqual([
    'pending-point',
    'pending-point',
    'lasso',
    'sel-point',
  ])
})

test.each([
  [{ GEOM_TYPE: 'x', _tvik_rowid: 3, name: 'A' }, 'name: A'],
  [{ count: 0 }, 'count: 0'],
  [{ a: null, b: [1] }, 'Feature 5'],
  [{ a: 'x'.repeat(41) }, `a: ${'x'.repeat(40)}…`],
])('the label of %j is %s', (attributes, label) => expect(candidateLabel(attributes, 4)).toBe(label))

test('boxes', () => {
  expect(computeBbox([undefined, feature(null), feature(collection)])).toEqual([-9, -9, 20, 9])
  expect(featuresBbox([feature({ type: 'LineString', coordinates: [] })])).toBeNull()
  // The points span 1 degree across but 0 in height, so only the height is padded, by half of
  // 0.005 on either side.
  expect(featuresBbox([feature(point(0)), feature(point(1))])).toEqual([0, -0.0025, 1, 0.0025])

  const layers = [pointLayer([1, 5, 90], { name: 'a' }), pointLayer([3, 4]), pointLayer([-90], { visible: false })]
  expect(fitAllBbox(layers, {})).toEqual([1, 0, 90, 0])
  // A selection narrows only its own layer: a gives x = 5, as row 99 doesn't exist, and the other
  // visible layer still gives 3 to 4.
  expect(fitAllBbox(layers, { 'a::.GlobalEnv': [1, 99] })).toEqual([3, 0, 5, 0])
})

test('a database layer is fitted whole, whichever of its features are loaded', () => {
  const source = { handle: 'h', name: 'pts', geometryColumn: 'geometry', pkColumn: 'key', crs: null }
  const layer = pointLayer([2, 11], { envName: '', tileSource: { ...source, fullBbox: [0, -5, 10, 5] } })
  // The declared box ends at 10, but the loaded point at 11 widens it.
  expect(fitAllBbox([layer], {})).toEqual([0, -5, 11, 5])
  expect(fitAllBbox([layer], { 'pts::': [0] })).toEqual([2, 0, 2, 0])
})

test.each([
  ['COMPOUNDCURVE', [square], 'COMPOUNDCURVE'],
  ['GEOMETRY', [null, square, collection], 'POLYGON,POINT'],
  [undefined, [null], 'GEOMETRY'],
])('a column listed as %s takes its type', (listed, geometries, type) => {
  // A specific listed type wins. Otherwise the types come from the features, each once in order of
  // appearance, with a collection counted by its members.
  expect(layerGeometryType(listed, geometries.map(feature))).toBe(type)
})

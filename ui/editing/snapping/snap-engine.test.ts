/*
 * Runs the snap engine on small layers and drafts parsed from WKT and checks which target a cursor
 * position gets. The helpers turn WKT into a layer or a draft, query a fresh engine and flatten
 * the answer to text, so one string covers kind and coordinates. The last test keeps a single
 * engine across updates, because its subject is what the engine remembers.
 */
import { expect, test } from 'vitest'
import { DEFAULT_SNAP_SETTINGS, type SnapKind } from '@/core/stores/spatial-settings'
import { FIRST_PATH, type LngLat } from '../geometry/draft'
import { draftToGeoJSON } from '../geometry/draft-geojson'
import { FLAT_VIEW, read } from '../test-support'
import { type SnapDraft, SnapEngine } from './snap-engine'

function layerOf(wkts: string[]) {
  // The id is the position in the list, which is what `replaces.featureId` is matched against.
  const features = wkts.map(read).map(({ draft, family }, id) => ({
    type: 'Feature' as const,
    id,
    properties: {},
    geometry: draftToGeoJSON(draft, family),
  }))
  return { id: 'layer', visible: true, geojson: { type: 'FeatureCollection' as const, features } }
}

function snap(
  wkts: string[],
  at: LngLat,
  { off = [], draft = null }: { off?: SnapKind[]; draft?: SnapDraft | null } = {},
) {
  const engine = new SnapEngine()
  engine.updateLayers([layerOf(wkts)])
  // Later keys win, so each kind in `off` overrides its default.
  const kinds = { ...DEFAULT_SNAP_SETTINGS.kinds, ...Object.fromEntries(off.map((kind) => [kind, false])) }
  const target = engine.query(FLAT_VIEW.project(at), FLAT_VIEW, { kinds, tolerancePx: 15 }, draft)
  // A miss stays null. Numbers print in full, so even a last-digit drift in a vertex fails the
  // comparison.
  return target && `${target.type} ${target.lng} ${target.lat}`
}

function draftOf(wkt: string, draggedVertex?: number): SnapDraft {
  const { draft, family } = read(wkt)
  // Compared with undefined because vertex 0 can be dragged too.
  const dragged = draggedVertex === undefined ? null : { ...FIRST_PATH, vertex: draggedVertex }
  return { drawing: { draft, geometryType: family, activePath: FIRST_PATH }, dragged, replaces: null }
}

const ROAD = 'LINESTRING(0 0, 20 0)'

// Kind outranks distance: with the cursor at 10 0, the midpoint lies right under it, yet the
// crossing 1.25 degrees away wins.
test.each<[string, string[], LngLat, SnapKind[], string | null]>([
  ['a far vertex beats a near edge', [ROAD], [1.4, 0.1], [], 'vertex 0 0'],
  ['an edge when vertices are off', [ROAD], [1.25, 0.1], ['vertex'], 'edge 1.25 0'],
  ['a midpoint beats an edge', [ROAD], [11, 0], [], 'midpoint 10 0'],
  ['a crossing beats a midpoint', [ROAD, 'LINESTRING(11.25 -5, 11.25 15)'], [10, 0], [], 'intersection 11.25 0'],
  ['lines that meet do not cross', [ROAD, 'LINESTRING(20 0, 20 9)'], [20, 0.5], ['vertex'], 'edge 20 0.5'],
  ['a point is only a vertex', ['POINT(3 3)'], [3, 3], ['vertex'], null],
  ['a ring has its closing edge', ['POLYGON((0 0, 20 0, 0 20, 0 0))'], [1, 5], [], 'edge 0 5'],
  [
    'a vertex keeps its stored degrees',
    ['POINT(0.30000000000000004 0.7)'],
    [0, 0],
    [],
    'vertex 0.30000000000000004 0.7',
  ],
  ['nothing beyond the tolerance', [ROAD], [5, 1.6], [], null],
  ['nothing in an empty layer', [], [0, 0], [], null],
])('%s', (_name, wkts, at, off, expected) => {
  expect(snap(wkts, at, { off })).toBe(expected)
})

test('the draft attracts, but not the vertex that is dragged', () => {
  const line = 'LINESTRING(0 0, 10 10, 20 0)'
  expect(snap([], [10.5, 10], { draft: draftOf(line) })).toBe('vertex 10 10')
  // Both segments touch vertex 1, so leaving them out empties the draft.
  expect(snap([], [10.5, 10], { draft: draftOf(line, 1) })).toBeNull()
  // Another vertex at the very same place is not the dragged one.
  expect(snap([], [0.5, 0], { draft: draftOf('LINESTRING(0 0, 10 10, 20 0, 0 0)', 0) })).toBe('vertex 0 0')
})

test('the feature that the draft replaces on screen does not attract, its neighbour does', () => {
  const draft = { ...draftOf(ROAD, 0), replaces: { layerId: 'layer', featureId: 0 } }
  // The draft's only segment hangs on the dragged vertex, so any target here would come from the
  // replaced feature.
  expect(snap([ROAD], [0.5, 0], { draft })).toBeNull()
  expect(snap([ROAD, 'LINESTRING(0 0, 0 9)'], [0.5, 0], { draft })).toBe('vertex 0 0')
})

test('the index follows new features and hidden layers', () => {
  const engine = new SnapEngine()
  const atOrigin = () => engine.query({ x: 0, y: 0 }, FLAT_VIEW, DEFAULT_SNAP_SETTINGS, null)?.lng
  engine.updateLayers([layerOf(['POINT(1 0)'])])
  // Same layer id but a new collection object, which forces a new index; a stale one would still
  // answer 1.
  engine.updateLayers([layerOf(['POINT(0.5 0)'])])
  expect(atOrigin()).toBe(0.5)
  engine.updateLayers([{ ...layerOf(['POINT(1 0)']), visible: false }])
  expect(atOrigin()).toBeUndefined()
})

/*
 * Tests the layer store together with the helpers around it, running real store actions and
 * reading back features, staged edits and their metadata. Layers are added as rows of points whose
 * x values tell them apart, so a list of x values shows which feature sits where. The later tests
 * cover layer lookup, session filtering, ordering and the texts used for saving.
 */
import type { Point } from 'geojson'
import { beforeEach, expect, test } from 'vitest'
import { afterDeletion, afterMove } from '@/core/row-changes'
import { addPoints, point, pointFeatures } from '@/map/test-layers'
import { featureFor, findMatchingLayer, moveLayerId } from './layers'
import { displayedLayers, listedLayers } from './session-layers'
import { getLayer, useSpatialStore } from './spatial-store'
import { buildDeleteRowsRCode, fmt, pendingGroupKey, wktToCellDisplay } from './staged-edits'
import type { PendingEditMeta } from './types'

/**
 * Called anew for each read, because a state object kept from before an action would not show its
 * result.
 */
const store = () => useSpatialStore.getState()
// The store is shared by the whole module, so layers and edits would otherwise leak from one test
// into the next.
beforeEach(() => useSpatialStore.setState(useSpatialStore.getInitialState()))

const xs = (id: string) =>
  getLayer(id)?.geojson.features.map(({ geometry }) => (geometry?.type === 'Point' ? geometry.coordinates[0] : null))
const ids = (id: string) => getLayer(id)?.geojson.features.map((feature) => feature.id)

function metaOf(layerId?: string): PendingEditMeta {
  return { source: 'memory', layerId, accessPath: 'pts', envName: '.GlobalEnv', columnName: 'geometry', colLib: 'sf' }
}

/**
 * Stages a new point for one row. `originalGeometry` is what a discard should bring back, and null
 * is a real value there: a row without geometry.
 */
function commit(layerId: string, rowId: number, x: number, originalGeometry: Point | null) {
  store().commitGeometryEdit(metaOf(layerId), rowId, { rowId, geometry: point(x), originalGeometry })
}

test('a new layer gets its own id, colour, opacity and feature ids, whatever it came with', () => {
  const geojson = pointFeatures([1, 2])
  // Ids that don't match the positions, to show that the store numbers the features itself.
  for (const feature of geojson.features) feature.id = 10
  const copy = { id: 'mine', color: '#000000', opacity: 0.1, visible: false, geojson }
  const added = Array.from({ length: 9 }, () => addPoints([], copy))
  expect(new Set(added).size).toBe(9)
  // There are eight colours, so the ninth layer starts again with the first.
  expect(store().layers.at(-1)).toMatchObject({ color: '#4493f8', opacity: 0.7, visible: true })
  expect(ids(added[0] ?? '')).toEqual([0, 1])
  expect(getLayer(addPoints([], { kind: 'raster' }))?.opacity).toBe(1)
})

test('style, visibility and order leave the features the same object', () => {
  const [first, second] = [addPoints([1]), addPoints([2])]
  const geojson = getLayer(first)?.geojson
  store().setLayerOpacity(first, 0.2)
  store().toggleLayerVisibility(first)
  // An id without a layer is passed over.
  store().reorderLayers([second, 'gone', first])
  expect(store().layers.map(({ id }) => id)).toEqual([second, first])
  expect(getLayer(first)?.geojson).toBe(geojson)
})

test.each([[point(1)], [null]])('a discard restores the first original, %j', (original) => {
  const id = addPoints([1, 2])
  commit(id, 0, 5, original)
  // The second edit names the first one's result, 5, as its original. The entry must keep the
  // original from the first edit, or a discard would stop at 5.
  commit(id, 0, 6, point(5))
  expect(xs(id)).toEqual([6, 2])
  expect(store().pendingGeometryEdits[id]).toHaveLength(1)
  store().discardPendingGeometryEdits(id)
  // With a null original this expects null, so the row loses its geometry again.
  expect(xs(id)).toEqual([original && 1, 2])
  expect(store()).toMatchObject({ pendingGeometryEdits: {}, pendingEditMeta: {}, tileCacheVersion: {} })
})

test('a group lasts as long as it has an entry, and goes with its layer', () => {
  const id = addPoints([1])
  // Keys of both records together, so [id, id] means that edits and metadata each hold one group.
  const groups = () => [...Object.keys(store().pendingGeometryEdits), ...Object.keys(store().pendingEditMeta)]
  // The layer has only position 0, so adding at position 2 fills position 1 too.
  store().appendLayerFeature(id, null, 2)
  expect(ids(id)).toEqual([0, 1, 2])
  store().addPendingGeometryEdit(metaOf(id), { rowId: 2, kind: 'row-add', originalGeometry: null })
  commit(id, 2, 7, null)
  // Undoes the geometry but not the added row, so the group must survive until `unstageRow`.
  store().restoreStagedEdit(id, 2, null, null)
  expect([xs(id), groups()]).toEqual([
    [1, null, null],
    [id, id],
  ])
  store().unstageRow(id, 2)
  expect(groups()).toEqual([])

  commit(id, 0, 3, point(1))
  store().setSelectedLayerId(id)
  store().removeLayer(id)
  expect([groups(), store().selectedLayerId]).toEqual([[], null])
})

test('features and staged edits follow moved and deleted rows, of that object only', () => {
  // The twin shows the same object and must follow its rows; the namesake lives in another
  // environment and must not change.
  const [id, twin, namesake] = [addPoints([1, 2, 3]), addPoints([1, 2, 3]), addPoints([1, 2, 3], { envName: 'e' })]
  const object = { accessPath: 'pts', envName: '.GlobalEnv' }
  commit(id, 0, 10, point(1))
  commit(id, 2, 30, point(3))
  // Row 0 moves to 2 and the others step up, taking [10, 2, 30] to [2, 30, 10]. The staged edits
  // move along, from rows 0 and 2 to rows 2 and 1.
  store().remapRows({ ...object, mapRow: afterMove(0, 2) })
  expect([xs(id), xs(twin), xs(namesake)]).toEqual([
    [2, 30, 10],
    [2, 3, 1],
    [1, 2, 3],
  ])
  // Deletes the row holding 30 together with its edit. The edit that put 10 in place steps from
  // row 2 to row 1, and the discard below brings back its original 1 there.
  store().remapRows({ ...object, mapRow: afterDeletion([1]) })
  expect(ids(id)).toEqual([0, 1])
  expect(store().pendingGeometryEdits[id]).toMatchObject([{ rowId: 1, geometry: point(10) }])
  store().discardPendingGeometryEdits(id)
  expect(xs(id)).toEqual([2, 1])
})

test('tile features are known by their keys and keep staged geometries', () => {
  const tileSource = { handle: 'h', name: 'pts', geometryColumn: 'geometry', pkColumn: 'key', crs: null }
  const id = addPoints([], { tileSource, geometryType: 'GEOMETRY' })
  // A key counts when it is a number or decimal text, so "12" becomes 12. Values such as null and
  // "0x1f" don't, and those features take their position as id.
  const tile = pointFeatures([1, 2, 3, 4, 5], (i) => ({ key: ['12', 40, '', null, '0x1f'][i] }))
  // Staged before the tile arrives, so the tile's own geometry for key 12 has to give way to it.
  store().addPendingGeometryEdit(metaOf(id), { rowId: 12, geometry: point(9), originalGeometry: point(1) })
  store().setLayerTileGeoJSON(id, tile, true)
  expect(getLayer(id)?.geometryType).toBe('POINT')
  expect([ids(id), xs(id)]).toEqual([
    [12, 40, 2, 3, 4],
    [9, 2, 3, 4, 5],
  ])
  // Looked up by key: 40 finds the second feature, and 0 finds none although there is a first
  // feature.
  expect(store().layers.map((layer) => [featureFor(layer, 40)?.geometry, featureFor(layer, 0)])).toEqual([
    [point(2), undefined],
  ])
  store().discardPendingGeometryEdits(id)
  // The discard restores the geometry and raises the layer's tile cache version, which stays unset
  // for a memory layer.
  expect([xs(id)?.[0], store().tileCacheVersion[id], getLayer(id)?.tileSource?.truncated]).toEqual([1, 1, true])
})

// The `$` inside the backticks belongs to the name, while the one after `pts` starts a path into
// the object. `pts2` merely begins with the same letters.
test.each([
  ['`my $data`', '.GlobalEnv', 'geometry', 'my $data'],
  ['pts$geometry', '.GlobalEnv', 'geometry', 'pts'],
  ['pts2', '.GlobalEnv', 'geometry', undefined],
  ['pts', 'e', 'geometry', undefined],
  ['pts', '.GlobalEnv', 'centre', undefined],
])('the layer for %s in %s, column %s, is %s', (accessPath, envName, columnName, name) => {
  addPoints([])
  addPoints([], { name: 'my $data' })
  expect(findMatchingLayer(store().layers, { accessPath, envName, columnName })?.name).toBe(name)
})

test('a session hides only the layers of other sessions: from the list while idle, from the map while editing', () => {
  const [mine, theirs, nobodys] = [addPoints([]), addPoints([]), addPoints([])]
  const shown = (session: object | null) => {
    const namedSessions = [
      { id: 'a', layerIds: [mine], session },
      { id: 'b', layerIds: [theirs], session: null },
    ]
    const pick = (choose: typeof listedLayers) =>
      choose(store().layers, { namedSessions, activeSessionId: 'a' }).map(({ id }) => id)
    return { listed: pick(listedLayers), displayed: pick(displayedLayers) }
  }
  // The unclaimed layer shows in both lists, whatever the session does.
  expect(shown(null)).toEqual({ listed: [mine, nobodys], displayed: [mine, theirs, nobodys] })
  expect(shown({})).toEqual({ listed: [mine, theirs, nobodys], displayed: [mine, nobodys] })
})

// The target's index is taken before the dragged id is removed: a dropped on c goes to index 2 of
// "bc", hence behind c.
test.each([
  ['a', 'c', 'bca'],
  ['c', 'a', 'cab'],
  ['a', 'gone', 'abc'],
])('dropping %s on %s gives %s', (dragged, target, order) => {
  expect(moveLayerId(['a', 'b', 'c'], dragged, target).join('')).toBe(order)
})

test('texts for saving', () => {
  // Rows count from 0 here and from 1 in R, and they come out ascending.
  expect(buildDeleteRowsRCode('nc', [10, 4, 0])).toBe('nc <- nc[-c(1L, 5L, 11L), , drop = FALSE]')
  expect(pendingGroupKey({ ...metaOf(), envName: '' })).toBe('mem::pts::')
  // Numbers that aren't finite are written as 0.
  expect([0.1, 1e-7, Number.NaN, Infinity].map(fmt)).toEqual(['0.1', '1e-7', '0', '0'])
  expect(['POINT(1 2)', 'POINT   (1 2)', 'POINT EMPTY'].map(wktToCellDisplay)).toEqual([
    'POINT (1 2)',
    'POINT (1 2)',
    'POINT EMPTY',
  ])
})

/*
 * These tests drive the editing store through its own actions and check the outcome with the
 * selectors or as WKT. One group covers the named sessions: how they get their names, layers and
 * view, and what is left when one is switched, left or deleted. The other covers undo and redo
 * inside a draft and the removals that are refused or that step back out of a hole. All of them
 * share one store that lives as long as the module, so each test starts from a reset.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { useSpatialStore } from '@/layers/spatial-store'
import { EMPTY_FEATURE_COLLECTION } from '@/layers/types'
import { emptyDraft, FIRST_PATH } from './geometry/draft'
import { resetEditing } from './leave-guard'
import { computeInitialViewState, computeOrphanedLayerIds } from './named-sessions'
import { activeSession, editStore, selectActiveNamed } from './store'
import { begin, drawnWkt } from './test-support'

// Both stores outlive a test. A layer left behind would make the next session take over the map's
// view instead of the initial one.
beforeEach(() => {
  resetEditing()
  useSpatialStore.setState({ layers: [] })
})

const names = () => editStore().namedSessions.map(({ name }) => name)
const activeName = () => selectActiveNamed(editStore())?.name

describe('named sessions', () => {
  test('the first object edited names a session, unless the user has', () => {
    editStore().createNamedSession()
    expect(names()).toEqual(['Session 1'])
    // This begin turns "Session 1" into "lst — LINESTRING" and ends the automatic naming, so the
    // POINT after it leaves the name alone.
    begin('LINESTRING', { accessPath: 'lst$roads' })
    begin('POINT')
    editStore().createNamedSession()
    editStore().renameNamedSession(editStore().activeSessionId ?? '', 'Mine')
    begin('POINT')
    expect(names()).toEqual(['lst — LINESTRING', 'Mine'])
  })

  test('editing without a session keeps the layer and the view on the map', () => {
    const viewState = { longitude: 7, latitude: 46, zoom: 9 }
    const draft = { name: 'x', envName: '.GlobalEnv', columnName: 'geometry', geometryType: 'POINT' }
    // The layer has the object name, environment and geometry column that begin uses, so the
    // session can find it.
    const id = useSpatialStore.getState().addLayer({ ...draft, colLib: 'sf', geojson: EMPTY_FEATURE_COLLECTION })
    useSpatialStore.setState({ viewState })
    begin('POINT')
    expect(selectActiveNamed(editStore())).toMatchObject({ layerIds: [id], viewState })
  })

  test('deleting the active session activates the one before it, or else the first', () => {
    for (const name of ['A', 'B', 'C']) editStore().createNamedSession(name)
    const [a = '', b = '', c = ''] = editStore().namedSessions.map(({ id }) => id)
    editStore().switchNamedSession(b)
    const activeAfterDeleting = (id: string) => {
      editStore().deleteNamedSession(id)
      return activeName()
    }
    // Deleting B activates A at the index before it. Deleting A, now the first, falls to C at
    // index 0, and deleting C leaves no session to activate.
    expect([b, a, c].map(activeAfterDeleting)).toEqual(['A', 'C', undefined])
  })

  test('deleting the active session does not draw in the row that is open in the next', () => {
    begin('POINT')
    editStore().createNamedSession()
    begin('LINESTRING')
    // Both begins chose the draw tool, so the expected 'select' can come only from the deletion.
    editStore().deleteNamedSession(editStore().activeSessionId ?? '')
    expect([activeSession()?.geometryType, editStore().activeToolId]).toEqual(['POINT', 'select'])
  })

  test('a layer is free once no session holds it', () => {
    editStore().createNamedSession()
    editStore().addLayerToActiveSession('shared')
    editStore().createNamedSession()
    for (const id of ['shared', 'own']) editStore().addLayerToActiveSession(id)
    expect(computeOrphanedLayerIds(editStore().namedSessions, editStore().activeSessionId ?? '')).toEqual(['own'])
    // The action is handed to map without its object, which works because it reads the store
    // through a closure and not through this.
    expect(['shared', 'own'].map(editStore().removeLayerFromActiveSession)).toEqual([false, true])
  })

  test('a draft survives switching away and back', () => {
    begin('LINESTRING', { wkt: 'LINESTRING(0 0, 1 1)' })
    const first = editStore().activeSessionId ?? ''
    editStore().createNamedSession()
    expect(activeSession()).toBeNull()
    editStore().switchNamedSession(first)
    expect(drawnWkt()).toBe('LINESTRING(0 0, 1 1)')
  })

  test('leaving one that asks for another row ends its editing', () => {
    // Actions taken out once stay usable, since they fetch the current state on each call; only
    // the first session's id has to be looked up late.
    const { createNamedSession, switchNamedSession } = editStore()
    const switchToFirst = () => switchNamedSession(editStore().namedSessions[0]?.id ?? '')
    for (const leave of [createNamedSession, switchToFirst]) {
      begin('LINESTRING')
      editStore().requestRowAdd()
      leave()
    }
    expect(editStore().namedSessions.map(({ session }) => session)).toEqual([null, null])
  })

  // The extents are all centred on 0, 0, so only the zoom differs. Swapped bounds give the same
  // zoom as ordered ones, and an extent without size still gets a finite zoom, 18.
  test.each([
    [[-10, 10, -5, 5], 4],
    [[10, -10, 5, -5], 4],
    [[-180, 180, -90, 90], 0],
    [[0, 0, 0, 0], 18],
  ])('the extent %j starts at zoom %i', ([minLng = 0, maxLng = 0, minLat = 0, maxLat = 0], zoom) => {
    expect(computeInitialViewState('user', { minLng, maxLng, minLat, maxLat })).toEqual({
      longitude: 0,
      latitude: 0,
      zoom,
    })
  })
})

describe('undo within a draft', () => {
  test('steps go back and forth, and a new one ends redo', () => {
    begin('LINESTRING')
    const { addVertex, undoDraft, redoDraft } = editStore()
    for (const n of [1, 2, 3]) addVertex(n, n)
    // There is one undo more than there are steps; the fourth must leave the empty draft as it is.
    for (const _ of [1, 2, 3, 4]) undoDraft()
    expect(activeSession()?.draft).toEqual(emptyDraft())
    redoDraft()
    redoDraft()
    // Two redos have brought back 1 1 and 2 2. The new vertex discards the waiting 3 3, so the
    // redo after it has nothing to do.
    addVertex(9, 9)
    redoDraft()
    expect(drawnWkt()).toBe('LINESTRING(1 1, 2 2, 9 9)')
  })

  test('only the last hundred steps are kept', () => {
    begin('MULTIPOINT')
    // This makes 101 steps, one more than the history holds. The step that added 0 0 has dropped
    // out, so 101 undos still leave that vertex.
    for (let n = 0; n <= 100; n++) editStore().addVertex(n, 0)
    for (let n = 0; n <= 100; n++) editStore().undoDraft()
    expect(drawnWkt()).toBe('MULTIPOINT((0 0))')
  })

  test('a refused removal is no step', () => {
    begin('POLYGON', { wkt: 'POLYGON((0 0, 4 0, 4 4, 0 0))' })
    editStore().startNewHole()
    // The new hole is empty, so there is no vertex to take back, and the exterior has too few
    // corners to lose one. Comparing with toBe demands the very same session object, which a
    // recorded step would have replaced.
    const before = activeSession()
    editStore().undoVertex()
    editStore().removeVertexAt({ ...FIRST_PATH, vertex: 0 })
    expect(activeSession()).toBe(before)
  })

  test('taking back the only vertex of a hole returns to the exterior', () => {
    begin('POLYGON', { wkt: 'POLYGON((0 0, 4 0, 4 4, 0 0))' })
    editStore().startNewHole()
    // An arc needs a vertex to start from. In an empty hole the via point 9 9 is dropped and only
    // the end 3 1 is stored, without a segment.
    editStore().addArcVertex(3, 1, [9, 9])
    expect(activeSession()?.draft.parts[0]?.holes).toEqual([{ vertices: [[3, 1]], segments: [] }])
    editStore().undoVertex()
    expect(activeSession()).toMatchObject({ activePath: FIRST_PATH, draft: { parts: [{ holes: [] }] } })
  })
})

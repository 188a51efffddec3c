/*
 * Runs the drawing tools and the editing keys from end to end, with made-up pointer and key events
 * in place of a browser. Places are written as text such as "0 0, 4 0", turned into pointer
 * events, and sent through a real ToolManager to whichever tool the store names. Results are read
 * back as the draft's WKT, from the preview store, or from `finished`. Each test starts from reset
 * stores and a new manager, and must call `begin` before it can draw.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { LngLat } from '../geometry/draft'
import { geometryToWKT } from '../geometry/wkt-write'
import { pressHotkey } from '../hotkeys'
import { resetEditing } from '../leave-guard'
import { activeSession, type CurveType, editStore, type ToolId } from '../store'
import { begin, drawnWkt, FLAT_VIEW } from '../test-support'
import { type FeatureHit, preview, type ToolPointerEvent } from './tool'
import { ToolManager } from './tool-manager'

const SQUARE = 'POLYGON((0 0, 8 0, 8 8, 0 8, 0 0))'
/**
 * The map stub returns this for any point, so a trace finds this ring wherever the click falls.
 */
const NEIGHBOUR: FeatureHit = {
  layerId: 'layer',
  featureId: 0,
  geometry: {
    type: 'Polygon',
    coordinates: [
      [
        [0, 0],
        [4, 0],
        [4, 4],
        [0, 4],
        [0, 0],
      ],
    ],
  },
}

let manager: ToolManager
/**
 * Holds the draft's WKT at each call of `finish`. An empty list shows that a tool did not finish.
 */
let finished: (string | null)[]

// The reset comes first because the manager notes the active tool when it is built and reacts to
// later changes. The `finish` stub only records, so the session stays open and a test can go on
// drawing.
beforeEach(() => {
  resetEditing()
  finished = []
  manager = new ToolManager({
    getMap: () => ({ ...FLAT_VIEW, hitTestFeature: () => NEIGHBOUR }),
    finish: () => finished.push(drawnWkt()),
    cancel: editStore().stopEditing,
    commitPoint: () => {},
    pickFeature: () => {},
  })
})
// Without this the old manager would stay subscribed to the store and answer the next test's tool
// switches too.
afterEach(() => manager.dispose())

function at(...lngLat: LngLat): ToolPointerEvent {
  return { lngLat, rawLngLat: lngLat, point: FLAT_VIEW.project(lngLat), snap: null, shiftKey: false, ctrlKey: false }
}

/**
 * The separator must be a comma and one space, and a single space must part the two numbers.
 */
const events = (places: string) =>
  places.split(', ').map((place) => at(Number(place.split(' ')[0]), Number(place.split(' ')[1])))

function click(places: string) {
  for (const event of events(places)) manager.handleClick(event)
}

/**
 * Follows the browser's order: two clicks, then the double-click event.
 */
function doubleClick(place: string) {
  click(`${place}, ${place}`)
  for (const event of events(place)) manager.handleDblClick(event)
}

/** Presses at the first place and releases at the last; tells whether the tool took the gesture. */
function drag(places: string): boolean {
  const [first, ...rest] = events(places)
  const captured = first !== undefined && manager.handleMouseDown(first)
  for (const event of rest) manager.handleMouseMove(event)
  // The release is at 0 0 whatever the places, so the expected shapes rest on the moves: a vertex
  // moved to 10 9 stays there.
  manager.handleMouseUp(at(0, 0))
  return captured
}

/**
 * Closes any earlier menu first, since a tool without items opens none and the old one would be
 * read instead. Disabled items come back in parentheses.
 */
function menuAt(lng: number, lat: number): string[] {
  preview().closeContextMenu()
  manager.handleContextMenu(at(lng, lat), { x: 0, y: 0 })
  return preview().contextMenu?.items.map(({ label, disabled }) => (disabled ? `(${label})` : label)) ?? []
}

const use = (tool: ToolId) => editStore().setActiveTool(tool)
const press = (key: string, held = {}) =>
  pressHotkey({ key, ctrlKey: false, metaKey: false, altKey: false, shiftKey: false, ...held })

describe('draw', () => {
  // An arc takes its middle point before its end, an endpoint-arc the other way round. The tangent
  // arc leaves 1 0 heading right and ends at 1 2, so its centre is 1 1 and it passes 2 1. The
  // Bezier curve is at 2 3 halfway, and its 17 points make eight arcs that share their ends.
  test.each<[CurveType, string, string | RegExp]>([
    ['none', '2 1, 3 0', 'LINESTRING(0 0, 2 1, 3 0)'],
    ['arc', '1 1, 2 0', 'CIRCULARSTRING(0 0, 1 1, 2 0)'],
    ['endpoint-arc', '2 0, 1 1', 'CIRCULARSTRING(0 0, 1 1, 2 0)'],
    ['tangent', '1 0, 1 2', /^COMPOUNDCURVE\(\(0 0, 1 0\), CIRCULARSTRING\(1 0, 2 1, 1 2\)\)$/],
    ['bezier', '0 4, 4 4, 4 0', /^CIRCULARSTRING\(0 0, ([^,]+, ){7}2 3, ([^,]+, ){7}4 0\)$/],
  ])('%s segments', (mode, clicks, wkt) => {
    begin('LINESTRING')
    editStore().setCurveType(mode)
    click(`0 0, ${clicks}`)
    expect(drawnWkt()).toMatch(wkt)
  })

  // After 4 0 the polygon has two vertices, too few to finish. The vertex at 4 4 is the third and
  // completes it.
  test('a double-click drops its second vertex, and finishes only what is complete', () => {
    begin('POLYGON')
    click('0 0')
    doubleClick('4 0')
    expect(finished).toEqual([])
    doubleClick('4 4')
    expect(finished).toEqual(['POLYGON((0 0, 4 0, 4 4, 0 0))'])
  })

  test('a click puts a picked point in a new place', () => {
    begin('POINT', { wkt: 'POINT(1 1)' })
    click('5 5')
    expect(finished).toEqual(['POINT(5 5)'])
  })

  // The click at 1 1 is held as a curve point, so the draft has one vertex and "Finish feature" is
  // disabled. Switching to select drops the held point, and back in draw the next move shows the
  // plain cursor again.
  test('a curve point shows a ghost in place of the rubber band, and goes with the tool', () => {
    begin('MULTIPOLYGON')
    editStore().setCurveType('arc')
    click('0 0, 1 1')
    manager.handleMouseMove(at(2, 0))
    expect(preview()).toMatchObject({ cursor: null, ghost: { type: 'LineString' } })
    expect(menuAt(2, 0)).toEqual(['Cancel curve point', '(Finish feature)', 'Remove last vertex', 'Cancel drawing'])
    use('select')
    expect(preview()).toMatchObject({ ghost: null, contextMenu: null })
    use('draw')
    manager.handleMouseMove(at(2, 0))
    expect(preview()).toMatchObject({ cursor: [2, 0], ghost: null })
  })

  test('nothing reaches a tool while "add another?" is asked', () => {
    begin('MULTIPOINT')
    editStore().requestRowAdd()
    click('1 1')
    expect([drawnWkt(), menuAt(1, 1), manager.cursor()]).toEqual([null, [], null])
  })
})

describe('modify', () => {
  // The first press is half a unit beside the corner 8 8 and still grabs it. The second is in the
  // middle of the closing edge and inserts a vertex there. The third is far from the square, which
  // moves by the pointer's travel, 1 2.
  test.each<[ToolId, string, string]>([
    ['edit-vertices', '8.5 8, 9 9, 10 9', 'POLYGON((0 0, 8 0, 10 9, 0 8, 0 0))'],
    ['edit-vertices', '0 4, -1 4, -2 4', 'POLYGON((0 0, 8 0, 8 8, 0 8, -2 4, 0 0))'],
    ['move-feature', '20 20, 21 20, 21 22', 'POLYGON((1 2, 9 2, 9 10, 1 10, 1 2))'],
  ])('a drag with %s along %s is one undo step', (tool, places, wkt) => {
    begin('POLYGON', { wkt: SQUARE })
    use(tool)
    expect(drag(places)).toBe(true)
    // A move after the release must change nothing.
    manager.handleMouseMove(at(30, 30))
    expect(drawnWkt()).toBe(wkt)
    editStore().undoDraft()
    expect([drawnWkt(), activeSession()?.undoStack]).toEqual([SQUARE, []])
  })

  test('a press beside the handles is left to the map', () => {
    begin('POLYGON', { wkt: SQUARE })
    use('edit-vertices')
    expect(drag('2 2, 3 3')).toBe(false)
  })

  test('Delete removes the selected vertex, down to a triangle', () => {
    begin('POLYGON', { wkt: SQUARE })
    use('edit-vertices')
    expect(menuAt(8, 8)).toEqual(['Delete vertex', 'Finish editing', 'Cancel changes'])
    // One place means a press and release without a move, which selects the vertex. The first
    // Delete leaves three vertices, so the second is refused.
    for (const vertex of ['8 8', '8 0']) {
      drag(vertex)
      press('Delete')
    }
    expect([drawnWkt(), editStore().selectedVertex]).toEqual(['POLYGON((0 0, 8 0, 0 8, 0 0))', null])
  })
})

describe('shapes', () => {
  // The new hole is the active path, so the outer ring stays as it was.
  test('a rectangle replaces only the active path', () => {
    begin('POLYGON', { wkt: SQUARE })
    editStore().startNewHole()
    use('rectangle')
    click('1 1, 3 2')
    expect(finished).toEqual(['POLYGON((0 0, 8 0, 8 8, 0 8, 0 0), (1 1, 3 1, 3 2, 1 2, 1 1))'])
  })

  // The second click on the centre would give radius zero and is ignored. The third gives radius 2
  // and a ring of 64 vertices, with the first repeated to close it.
  test('a circle waits for a click beside its centre', () => {
    begin('POLYGON')
    use('circle')
    click('1 1, 1 1, 3 1')
    expect(finished).toEqual([expect.stringMatching(/^POLYGON\(\(3 1, ([^,]+, ){63}3 1\)\)$/)])
  })

  // A press without a move finishes nothing. The longer stroke is reduced to its two ends, enough
  // for a line but not for a ring.
  test('a straight stroke makes a line, but no polygon', () => {
    for (const family of ['POLYGON', 'LINESTRING'] as const) {
      begin(family)
      use('freehand')
      drag('0 0')
      drag('0 0, 2 0.1, 5 0')
    }
    expect(finished).toEqual(['LINESTRING(0 0, 5 0)'])
  })

  // The pointer at 5 2 falls on the ring at 4 2. From 1 0 that is 5 units one way round and 11 the
  // other.
  test('Tab turns a trace the other way round', () => {
    begin('LINESTRING')
    use('trace')
    click('1 0')
    manager.handleMouseMove(at(5, 2))
    expect(geometryToWKT(preview().ghost)).toBe('LINESTRING(1 0, 4 0, 4 2)')
    press('Tab')
    click('5 2')
    expect([drawnWkt(), preview().ghost]).toEqual(['LINESTRING(1 0, 0 0, 0 4, 4 4, 4 2)', null])
  })
})

describe('keys', () => {
  test('a letter picks a tool only where the family has it', () => {
    begin('LINESTRING')
    const toolAfter = (key: string, held = {}) => {
      press(key, held)
      return editStore().activeToolId
    }
    // The calls run in order, each starting from the tool the one before left active, so a refused
    // key shows as no change.
    expect([
      toolAfter('r'),
      toolAfter('o'),
      toolAfter('d', { ctrlKey: true }),
      toolAfter('D', { shiftKey: true }),
    ]).toEqual(['draw', 'offset-trace', 'offset-trace', 'draw'])
  })

  test('while points are added, D does not draw over those that are there', () => {
    begin('POINT', { addsPoints: true })
    const toolAfter = (...keys: string[]) => {
      for (const key of keys) press(key)
      return editStore().activeToolId
    }
    expect([toolAfter('s', 'd'), toolAfter('e', 'd'), toolAfter('m', 'd')]).toEqual(Array(3).fill('add-point'))
    begin('POINT')
    expect(toolAfter('s', 'd')).toBe('draw')
  })

  // With the session gone, undo is no longer taken and the key is left to the browser.
  test('Escape closes the menu before it ends the session', () => {
    begin('LINESTRING')
    menuAt(0, 0)
    press('Escape')
    expect([preview().contextMenu, activeSession() !== null]).toEqual([null, true])
    press('Escape')
    expect(activeSession()).toBeNull()
    expect(press('z', { ctrlKey: true })).toBe(false)
  })

  // Starts from edit-vertices so that the return to select shows.
  test('the prompt takes only its two answers', () => {
    editStore().setEditMode(true)
    begin('LINESTRING')
    use('edit-vertices')
    editStore().requestRowAdd()
    expect([press('d'), press('z', { ctrlKey: true }), press('Escape')]).toEqual([false, false, true])
    expect([activeSession(), editStore().activeToolId]).toEqual([null, 'select'])
  })
})

/*
 * Checks the choice of world copy for the pointer, and the shift of finished drawings back into
 * the usual range.
 */
import { expect, test } from 'vitest'
import { draftToGeoJSON } from './geometry/draft-geojson'
import { draftToWkt } from './geometry/wkt-write'
import { read } from './test-support'
import { WorldCopy, withinWorld } from './world-copy'

// The offset becomes -360, then 0 once the centre has jumped from -170 to 175.
test('the pointer finds a draft in any copy, and keeps to it when the map jumps a turn', () => {
  const world = new WorldCopy()
  world.choose(-170, -161, read('LINESTRING(30 0, 200 0)').draft)
  expect(-161 - world.offset).toBe(199)
  world.stay(175)
  expect(199 - world.offset).toBe(199)
})

// The shift needs an original within 180 degrees, and a line that crosses 180 stays whole.
test.each([
  ['POINT(185 1)', 'POINT(179 1)', 'POINT(-175 1)'],
  ['POINT(185 1)', 'POINT(190 1)', 'POINT(185 1)'],
  ['LINESTRING(179 1, 185 1)', 'POINT(0 0)', 'LINESTRING(179 1, 185 1)'],
])('%s, which was %s, is stored as %s', (drawn, was, stored) => {
  const [{ draft, family }, original] = [read(drawn), read(was)]
  expect(draftToWkt(withinWorld(draft, draftToGeoJSON(original.draft, original.family)), family)).toBe(stored)
})

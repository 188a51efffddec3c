/*
 * Checks where labelPlace puts the one label of a multipolygon, and that a shape without an area
 * comes back unchanged.
 */
import type { Position } from 'geojson'
import { expect, test } from 'vitest'
import { labelPlace } from './label-points'

/**
 * A closed ring, counterclockwise, with its first corner repeated.
 */
const box = (west: number, south: number, east: number, north: number): Position[] => [
  [west, south],
  [east, south],
  [east, north],
  [west, north],
  [west, south],
]

// The hole ends at 6 and the box at 10, hence a label at 8. The house needs six decimals, being
// only 0.0001 degrees wide.
test.each<[string, Position[][][], Position]>([
  ['its largest part', [[box(0, 0, 1, 1)], [box(10, -8, 14, -2).toReversed()], []], [12, -5]],
  ['the wider side of a hole', [[box(0, 0, 10, 10), box(1, 1, 6, 9)]], [8, 5]],
  ['a house', [[box(170, 80, 170.0001, 80.0001)]], [170.00005, 80.00005]],
])('a polygon is labelled once, in %s', (_, coordinates, place) => {
  expect(labelPlace({ type: 'MultiPolygon', coordinates })).toEqual({
    type: 'Point',
    coordinates: place.map((degrees) => expect.closeTo(degrees, 6)),
  })
})

test.each([[[]], [[[box(1, 1, 1, 1)]]]])('a polygon without an area is left to the renderer', (coordinates) => {
  expect(labelPlace({ type: 'MultiPolygon', coordinates })).toEqual({ type: 'MultiPolygon', coordinates })
})

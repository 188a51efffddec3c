/*
 * Pins down which geoms get recommended for a pair of mapped columns, which slots accept a date,
 * and which layers clash over y. The availability cases run through the real type lookup, so a
 * change to the R class patterns can fail them too.
 */
import { expect, test } from 'vitest'
import { DEFAULT_AES, isCompatible } from './aesthetics'
import { GEOMS, type GeomType, geomAvailability, getConflictingLayerIds } from './geoms'
import { getVarType } from './var-types'

/**
 * Each column is named after its own R class, so a row below reads as a pair of types. The name
 * "gone" matches no column.
 */
const COLUMNS = ['numeric', 'integer', 'ordered', 'POSIXct', 'list'].map((type) => ({ name: type, type }))

// Both lists must follow the order of GEOMS, since filtering keeps it. A geom in neither list is
// rated dim.
test.for([
  ['', 'numeric', '', 'bar'],
  ['numeric', '', 'bar histogram density', ''],
  ['ordered', '', 'bar', 'histogram'],
  ['ordered', 'integer', 'col boxplot violin', 'point line bar area smooth'],
  ['POSIXct', 'numeric', 'point line area smooth', 'bar col boxplot violin'],
  ['numeric', 'list', 'line area', 'point bar col boxplot violin smooth'],
  ['gone', 'numeric', '', 'point line bar col boxplot violin area smooth'],
] as const)('x "%s" and y "%s" recommend "%s"', ([x, y, recommended, available]) => {
  const levels = geomAvailability({ ...DEFAULT_AES, x, y }, COLUMNS)
  const rated = (level: string) => GEOMS.filter((geom) => levels[geom] === level).join(' ')
  expect([rated('recommended'), rated('available')]).toEqual([recommended, available])
})

test('a date is no number for a slot', () => {
  const slots = ['x', 'y', 'size', 'facetRow'] as const
  expect(slots.filter((slot) => isCompatible(slot, getVarType('Date')))).toEqual(['x'])
})

test('layers that count conflict with a y, and with visible layers that need one', () => {
  const layer = (geomType: GeomType, visible = true) => ({ id: geomType, geomType, visible })
  expect([...getConflictingLayerIds([layer('bar', false)], 'mpg')]).toEqual(['bar'])
  expect([...getConflictingLayerIds([layer('point'), layer('density')], '')]).toEqual(['density'])
  // The hidden point needs no y here, so nothing is left for the counting layers to clash with.
  expect([...getConflictingLayerIds([layer('point', false), layer('bar'), layer('histogram')], '')]).toEqual([])
})

/*
 * Feeds raw stored objects to `readSpatialSettings` and checks only the fields that each row
 * names.
 */
import { expect, test } from 'vitest'
import { readSpatialSettings } from './settings-file'

// One text bound rejects the whole extent. A tolerance of 80 is cut to 50, but one without `kinds`
// gives the default 15.
test.each([
  [{}, { mode: 'world', showAttributePopup: true, calcCrs: 'auto', defaultCrs: '4326' }],
  [{ userExtent: { minLng: 1, maxLng: 2, minLat: 3, maxLat: '4' } }, { userExtent: { minLng: -180, maxLat: 90 } }],
  [
    { snapSettings: { tolerancePx: 80, kinds: { edge: false } } },
    { snapSettings: { tolerancePx: 50, kinds: { edge: false, vertex: true } } },
  ],
  [{ snapSettings: { tolerancePx: 1 } }, { snapSettings: { tolerancePx: 15 } }],
  [
    { calcCrs: ' 32610 ', defaultCrs: ' ' },
    { calcCrs: '32610', defaultCrs: '4326' },
  ],
  [{ showAttributePopup: true, newFeatureAttributeMode: 'grid' }, { showAttributePopup: false }],
])('stored settings %j', (stored, read) => expect(readSpatialSettings(stored)).toMatchObject(read))

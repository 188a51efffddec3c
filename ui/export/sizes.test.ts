/*
 * Pins down the arithmetic behind an export's size: growing a map's box to a ratio, deriving a
 * file's height from a preset or from the map, converting units and fitting file names to formats.
 * Most cases chain the same pure functions that a user's steps would call, starting from the
 * initial settings or size. The expected numbers therefore depend on those starting values, and
 * changing a default can break tests here.
 */
import { expect, test } from 'vitest'
import type { ExportUnit } from '@/core/export-units'
import { useSpatialStore } from '@/layers/spatial-store'
import { adjustBboxForAspectRatio, toRatioString } from './aspect-ratio'
import {
  atOpening,
  INITIAL_SETTINGS,
  renderedName,
  withAspect,
  withSide as withFileSide,
  withFormat,
  withUnits,
} from './code-settings'
import { INITIAL_SIZE, toPx, withExtension, withLockFlipped, withSide, withSides, withUnit } from './image/size'

test('a box grows in one direction to the ratio', () => {
  // 40 wide and 20 high needs 20 more in height for 1:1, so 10 goes on each side and the centre
  // stays put.
  expect(adjustBboxForAspectRatio([0, -10, 40, 10], 1, 1)).toEqual([0, -20, 40, 20])
  // Degrees of longitude shrink with latitude: at the middle, 45°, a height of 10 needs 10 ×
  // 297/210 ÷ cos 45° ≈ 20.001 in width.
  expect(adjustBboxForAspectRatio([0, 40, 10, 50], 297, 210).map((edge) => edge.toFixed(3))).toEqual([
    '-5.001',
    '40.000',
    '15.001',
    '50.000',
  ])
})

// Small terms are reduced, as 110:85 is divided by 5. 210:297 would still be 70:99, so it reads as
// a decimal.
test.each([
  [9, 16, '9 : 16'],
  [110, 85, '22 : 17'],
  [841, 594, '1.42 : 1'],
  [210, 297, '0.71 : 1'],
])('%d by %d reads %s', (w, h, text) => expect(toRatioString(w, h)).toBe(text))

test('an opening takes height, zoom, legend and arrow from the map and keeps the rest', () => {
  const { annotations, file } = INITIAL_SETTINGS
  const used = {
    ...INITIAL_SETTINGS,
    annotations: { ...annotations, titleText: 'Mine', legendExportTitle: 'Old' },
    file: { ...file, width: 50 },
  }
  // The zoom lies above the tile zoom of 18 expected below, so the case covers the upper limit.
  const map = {
    ...useSpatialStore.getState(),
    showNorthArrow: true,
    viewState: { longitude: 0, latitude: 0, zoom: 20.4 },
  }
  // The height of 720 is 1200 × 600/1000; the kept width of 50 plays no part in it.
  expect(atOpening(used, map, [1000, 600])).toMatchObject({
    annotations: { titleText: 'Mine', legendExportTitle: 'Legend', showCompassExport: true, northArrowExportSize: 2.2 },
    aspect: { tileZoom: 18 },
    file: { width: 50, height: 720 },
  })
  // The same sum would give 30 here, so 100 is the least height. Without a map size the height is
  // 900.
  expect(atOpening(used, map, [4000, 100]).file.height).toBe(100)
  expect(atOpening(used, map, null).file.height).toBe(900)
})

test('only another preset or orientation changes the height of the file', () => {
  const wide = withAspect(INITIAL_SETTINGS, { arPreset: '16-9' }, null)
  // 1200 × 9/16 = 675; turned to portrait, 1200 × 16/9 gives 2133.
  expect(wide.file.height).toBe(675)
  expect(withAspect(wide, { arOrientation: 'portrait' }, null).file.height).toBe(2133)
  // No ratio here would yield a height of 5, so any recalculation would show.
  const typed = { ...wide, file: { ...wide.file, height: 5 } }
  for (const change of [{ arPreset: 'custom' }, { arPreset: 'none' }, { arPreset: '16-9', tileZoom: 4 }] as const) {
    expect(withAspect(typed, change, [1, 1]).file.height).toBe(5)
  }
})

test('a page in centimetres keeps its fractions, and converts like an image', () => {
  const width = (units: ExportUnit, typed: number) => {
    const file = withFileSide(withUnits(INITIAL_SETTINGS.file, units), 'width', typed)
    return withAspect({ ...INITIAL_SETTINGS, file }, { arPreset: 'a4', arOrientation: 'portrait' }, null)
  }
  const a4 = width('cm', 21)
  expect(a4.file).toMatchObject({ width: 21, height: 29.7 })
  // Unlike the pixel file above, a page in centimetres is not resized to the map at an opening.
  expect(atOpening(a4, useSpatialStore.getState(), [1000, 600]).file).toEqual(a4.file)
  expect(withUnits(a4.file, 'in')).toMatchObject({ width: 8.268, height: 11.693 })
  // 21 cm ÷ 2.54 × 150 dots per inch = 1240.2, rounded to 1240.
  expect(withUnits(a4.file, 'px')).toMatchObject({ width: 1240, height: 1754 })
  expect(width('in', 0.4).file).toMatchObject({ width: 0.4, height: 0.566 })
  // Typed pixels are cut down, not rounded: 1000.7 becomes 1000.
  expect(width('px', 1000.7).file).toMatchObject({ width: 1000, height: 1414 })
  expect([width('cm', 0).file.width, width('px', 0.7).file.width]).toEqual([1, 1])
})

test('the lock keeps the ratio of an image, and fractions last until the export', () => {
  const size = withSides(INITIAL_SIZE, 1920, 1080, 'px')
  expect(withSide(size, 'width', 1000).height).toBe(562.5)
  expect(toPx(562.5, 'px', 96)).toBe(563)
  // A side of 0 counts as 1, and the locked 16:9 ratio makes the width 1.778.
  expect(withSide(size, 'height', 0)).toMatchObject({ width: 1.778, height: 1 })
  // Locking again takes up the ratio of that moment, here 1920 by 1920, not the earlier one.
  const square = withLockFlipped(withSide(withLockFlipped(size), 'height', 1920))
  expect(withSide(square, 'width', 10).height).toBe(10)
  // At 96 dots per inch 1920 is 20 in, hence 50.8 cm.
  expect(withUnit(withUnit(size, 'in', 96), 'cm', 96)).toMatchObject({ width: 50.8, height: 28.575 })
  expect([toPx(10, 'cm', 96), toPx(0.4, 'px', 96)]).toEqual([378, 1])
})

test('a format replaces any ending of a rendered file, but only a format in the name of an image', () => {
  expect(withFormat({ ...INITIAL_SETTINGS.file, fileName: 'a.tif' }, 'pdf').fileName).toBe('a.pdf')
  // "tif" is not an image format here, so it stays as part of the name; "JPEG" is recognised
  // despite its capitals.
  expect([withExtension('a.tif', 'png'), withExtension('a.JPEG', 'pdf')]).toEqual(['a.tif.png', 'a.pdf'])
})

test('a rendered file without an ending gets that of its format', () => {
  const names = ['report', 'Figure 1.2', 'a.JPEG'].map((fileName) =>
    renderedName({ ...INITIAL_SETTINGS.file, fileName }),
  )
  // The ".2" does not count as an ending, while "JPEG" does and stays, though the format is png.
  expect(names).toEqual(['report.png', 'Figure 1.2.png', 'a.JPEG'])
})

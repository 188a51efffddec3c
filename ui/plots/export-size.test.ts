/*
 * Checks the export dialog's size rules as plain functions: each takes a size and returns the next
 * one, starting from 7 × 5 inches at 300 dpi.
 */
import { expect, test } from 'vitest'
import { withCustomDpi } from '@/core/export-units'
import {
  INITIAL_SIZE,
  pixelSize,
  withCurrentRatio,
  withExtension,
  withPreset,
  withUnit,
  withWidth,
} from './export-size'

test('a change of unit keeps the size in pixels', () => {
  const inCm = withUnit(INITIAL_SIZE, 'cm')
  expect(inCm).toMatchObject({ width: 17.78, height: 12.7 })
  // 7 in is 17.78 cm, and both come to 2100 pixels at 300 dpi.
  expect(pixelSize(inCm)).toEqual({ widthPx: 2100, heightPx: 1500, dpi: 300 })
  expect(withUnit(inCm, 'in')).toEqual(INITIAL_SIZE)
})

test('the lock keeps the ratio, also through an emptied field', () => {
  const emptied = withCurrentRatio(withWidth(INITIAL_SIZE, 0))
  expect(emptied.height).toBe(5)
  // The ratio 1.4 outlived the zero width, so 10 / 1.4 gives 7.14 after rounding.
  expect(withWidth(emptied, 10).height).toBe(7.14)
  expect(withWidth({ ...INITIAL_SIZE, locked: false }, 10).height).toBe(5)
})

// Starting from a typed 450 dpi, a pixel preset keeps that resolution but clears the typed text,
// A4 brings its own 300, and Custom leaves both alone.
test.each([
  ['16:9 — 1920 × 1080 px', { unit: 'px', width: 1920, dpi: 450, customDpi: '', ratio: 1920 / 1080 }],
  ['A4 Portrait', { unit: 'in', width: 8.27, height: 11.69, dpi: 300, customDpi: '' }],
  ['Custom', { unit: 'in', width: 7, height: 5, dpi: 450, customDpi: '450' }],
])('the preset %s', (label, expected) => {
  expect(withPreset(withCustomDpi(INITIAL_SIZE, '450'), label)).toMatchObject(expected)
})

test.each(['', '0', '-3', 'fine'])('the resolution stays when %j is typed', (text) => {
  expect(withCustomDpi(INITIAL_SIZE, text).dpi).toBe(300)
})

test('a format replaces only the last extension', () => {
  expect(['my.plot.png', 'chart'].map((name) => withExtension(name, 'pdf'))).toEqual(['my.plot.pdf', 'chart'])
})

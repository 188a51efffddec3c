/** The shape of an exported R map, and the box that fills it. */
import { clamp } from '@/core/clamp'
import type { ExportUnit } from '@/core/export-units'
import type { Bbox } from '@/core/r/protocol'
import { roundLength } from './image/size'

/** The longer side first; 0 where the preset has no ratio of its own. */
export const AR_PRESETS = [
  { id: 'editor', label: 'Editor', rw: 0, rh: 0 },
  { id: 'none', label: 'None', rw: 0, rh: 0 },
  { id: 'square', label: '1:1', rw: 1, rh: 1 },
  { id: '4-3', label: '4:3', rw: 4, rh: 3 },
  { id: '16-9', label: '16:9', rw: 16, rh: 9 },
  { id: 'a4', label: 'A4', rw: 297, rh: 210 },
  { id: 'a3', label: 'A3', rw: 420, rh: 297 },
  { id: 'a2', label: 'A2', rw: 594, rh: 420 },
  { id: 'a1', label: 'A1', rw: 841, rh: 594 },
  { id: 'letter', label: 'Letter', rw: 110, rh: 85 },
  { id: 'legal', label: 'Legal', rw: 140, rh: 85 },
  { id: 'custom', label: 'Custom', rw: 0, rh: 0 },
] as const

/**
 * The orientation matters only for presets with a ratio of their own, and the custom sides only
 * for "custom". `tileZoom` has no part in the shape.
 */
export type AspectSettings = {
  arPreset: (typeof AR_PRESETS)[number]['id']
  arOrientation: 'landscape' | 'portrait'
  arCustomW: number
  arCustomH: number
  tileZoom: number
}

export const INITIAL_ASPECT: AspectSettings = {
  arPreset: 'editor',
  arOrientation: 'landscape',
  arCustomW: 16,
  arCustomH: 9,
  tileZoom: 2,
}

export type Sides = readonly [width: number, height: number]

/**
 * Null for a missing element and for one without width or height, so no ratio is ever taken from a
 * zero side.
 */
export const sidesOf = (element: HTMLElement | null): Sides | null =>
  element?.clientWidth && element.clientHeight ? [element.clientWidth, element.clientHeight] : null

export function presetSides({ arPreset, arOrientation }: AspectSettings): Sides | null {
  const preset = AR_PRESETS.find(({ id }) => id === arPreset)
  // "editor", "none" and "custom" have a zero here, and an unknown id finds no preset: all give
  // null.
  if (!preset?.rw) return null
  return arOrientation === 'landscape' ? [preset.rw, preset.rh] : [preset.rh, preset.rw]
}

export function targetSides(aspect: AspectSettings, editor: Sides | null): Sides | null {
  if (aspect.arPreset === 'editor') return editor
  // Custom sides are used as typed, whatever the orientation. "none" ends in `presetSides` as
  // null, which leaves the box as it is.
  return aspect.arPreset === 'custom' ? [aspect.arCustomW, aspect.arCustomH] : presetSides(aspect)
}

export function heightFor(width: number, [w, h]: Sides, unit: ExportUnit): number {
  // A width of 1200 at 4:3 gives 900.
  const height = roundLength((width * h) / w, unit)
  // Only pixels are limited, so an extreme shape loses its ratio: 1200 wide at 1:10 would be 12000
  // high and becomes 8000.
  return unit === 'px' ? clamp(height, 100, 8000) : height
}

/** Grows the box about its centre, in one direction, until it has that ratio at its middle latitude. */
export function adjustBboxForAspectRatio([west, south, east, north]: Bbox, arW: number, arH: number): Bbox {
  const [lng, lat] = [(west + east) / 2, (south + north) / 2]
  // A degree of longitude is shorter than one of latitude by this factor: at 60° it is half as
  // long.
  const shrink = Math.cos((lat * Math.PI) / 180)
  const [width, height, target] = [(east - west) * shrink, north - south, arW / arH]
  // The box is too narrow, so it grows sideways. [0, 50, 20, 70] has its middle at 60° and counts
  // as 10 by 20; for 1:1 `half` is 20, and the box becomes [-10, 50, 30, 70].
  if (target > width / height) {
    const half = (height * target) / shrink / 2
    return [lng - half, south, lng + half, north]
  }
  const half = width / target / 2
  return [west, lat - half, east, lat + half]
}

/**
 * Euclid's method. It needs whole numbers, which the rounding to hundredths below provides.
 */
const gcd = (a: number, b: number): number => (b === 0 ? a : gcd(b, a % b))

export function toRatioString(w: number, h: number): string {
  const [a, b] = [Math.round(w * 100), Math.round(h * 100)]
  const divisor = gcd(a, b)
  // Small whole numbers are shown as such: 110 by 85 gives "22 : 17". 297 by 210 would give 99 :
  // 70, so it is written "1.41 : 1".
  return Math.max(a, b) / divisor <= 32 ? `${a / divisor} : ${b / divisor}` : `${(w / h).toFixed(2)} : 1`
}

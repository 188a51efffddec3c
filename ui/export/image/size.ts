/** The size of an exported picture of the map, and what each control does to it. */
import { type ExportUnit, lengthToPixels, pixelsToLength } from '@/core/export-units'
import type { PlotFormat } from '@/core/r/protocol'

/**
 * Labels serve as React keys in the menu, so they must differ. Each entry carries its own unit,
 * which replaces the selected one.
 */
export const PRESETS = [
  { label: '16:9 — 1920×1080', w: 1920, h: 1080, unit: 'px' },
  { label: '4:3 — 1600×1200', w: 1600, h: 1200, unit: 'px' },
  { label: '1:1 — 1024×1024', w: 1024, h: 1024, unit: 'px' },
  { label: 'A4 Portrait', w: 8.27, h: 11.69, unit: 'in' },
  { label: 'A4 Landscape', w: 11.69, h: 8.27, unit: 'in' },
  { label: 'Letter Portrait', w: 8.5, h: 11, unit: 'in' },
  { label: 'Letter Landscape', w: 11, h: 8.5, unit: 'in' },
] as const

/** Fractions of pixels are settled only at export. `ratio` is what the lock keeps. */
export type ImageSize = { width: number; height: number; unit: ExportUnit; lockRatio: boolean; ratio: number | null }

/**
 * With a null ratio the lock has nothing to keep yet; `withSides` or locking anew supplies one.
 */
export const INITIAL_SIZE: ImageSize = { width: 1920, height: 1080, unit: 'px', lockRatio: true, ratio: null }

/**
 * Going through a string and back drops trailing zeros: 2.5 stays 2.5 and doesn't become 2.500.
 */
const round3 = (value: number) => Number(value.toFixed(3))

export const roundLength = (length: number, unit: ExportUnit) => (unit === 'px' ? Math.round(length) : round3(length))

/**
 * Pixels are the common step between two units, and rounding happens once, at the end, by the rule
 * of the target unit.
 */
export const convertUnit = (value: number, from: ExportUnit, to: ExportUnit, dpi: number) =>
  roundLength(pixelsToLength(lengthToPixels(value, from, dpi), to, dpi), to)

/**
 * A length that rounds to 0 pixels still gives 1, since a picture needs at least one in each
 * direction.
 */
export const toPx = (value: number, unit: ExportUnit, dpi: number) => Math.max(1, convertUnit(value, unit, 'px', dpi))

/**
 * Records the ratio even while the lock is open. With the lock closed, the next typed side follows
 * the new shape and not the former one.
 */
export function withSides(size: ImageSize, width: number, height: number, unit: ExportUnit): ImageSize {
  return { ...size, width, height, unit, ratio: width / height }
}

export function withSide(size: ImageSize, side: 'width' | 'height', typed: number): ImageSize {
  // An entry of 0 or NaN counts as 1, which keeps zero out of the sides and of later ratios.
  const [length, { ratio }] = [typed || 1, size]
  if (!size.lockRatio || !ratio) return { ...size, [side]: length }
  // At 1920 × 1080 the ratio is 1.777…, so a typed width of 1000 gives a height of 562.5. Three
  // decimals are kept even for pixels.
  return side === 'width'
    ? { ...size, width: length, height: round3(length / ratio) }
    : { ...size, width: round3(length * ratio), height: length }
}

/**
 * `ratio` is carried over and not derived from the converted lengths, whose rounding would let it
 * drift with each change of unit.
 */
export function withUnit(size: ImageSize, unit: ExportUnit, dpi: number): ImageSize {
  const convert = (length: number) => convertUnit(length, size.unit, unit, dpi)
  return { ...size, unit, width: convert(size.width), height: convert(size.height) }
}

export function withLockFlipped(size: ImageSize): ImageSize {
  const { width, height, lockRatio } = size
  // Closing the lock takes the ratio from the present sides, if both are positive. Opening it
  // leaves the old ratio in place, which `withSide` ignores until the lock is closed again.
  return { ...size, lockRatio: !lockRatio, ratio: !lockRatio && width > 0 && height > 0 ? width / height : size.ratio }
}

/** Any other ending is part of the name. */
export const withExtension = (fileName: string, format: PlotFormat) =>
  `${fileName.replace(/\.(png|jpe?g|pdf)$/i, '')}.${format}`

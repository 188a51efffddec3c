/** The size of an exported plot, and what each control of the export dialog does to it. */
import { type ExportUnit, lengthToPixels, pixelsToLength } from '@/core/export-units'
import type { PlotFormat } from '@/core/r/protocol'

/**
 * Width and height are in `unit`. The functions below return a size and never change the one they
 * are given.
 */
export type ExportSize = {
  unit: ExportUnit
  width: number
  height: number
  dpi: number
  customDpi: string
  locked: boolean
  /** Width divided by height: what the lock keeps. */
  ratio: number
  preset: string
}

/**
 * Labels serve as keys in withPreset, so they must be unique. A row without dpi keeps the current
 * resolution, and the zero width of Custom marks it as having no size to apply.
 */
export const SIZE_PRESETS: { label: string; width: number; height: number; unit: ExportUnit; dpi?: number }[] = [
  { label: '16:9 — 1920 × 1080 px', width: 1920, height: 1080, unit: 'px' },
  { label: '4:3 — 1600 × 1200 px', width: 1600, height: 1200, unit: 'px' },
  { label: '1:1 — 1024 × 1024 px', width: 1024, height: 1024, unit: 'px' },
  { label: 'A4 Portrait', width: 8.27, height: 11.69, unit: 'in', dpi: 300 },
  { label: 'A4 Landscape', width: 11.69, height: 8.27, unit: 'in', dpi: 300 },
  { label: 'Letter Portrait', width: 8.5, height: 11, unit: 'in', dpi: 300 },
  { label: 'Letter Landscape', width: 11, height: 8.5, unit: 'in', dpi: 300 },
  { label: 'Custom', width: 0, height: 0, unit: 'in' },
]

export const INITIAL_SIZE: ExportSize = {
  unit: 'in',
  width: 7,
  height: 5,
  dpi: 300,
  customDpi: '',
  locked: true,
  ratio: 7 / 5,
  preset: '',
}

const round2 = (value: number) => Number(value.toFixed(2))

export function toPx(value: number, unit: ExportUnit, dpi: number): number {
  return Math.round(lengthToPixels(value, unit, dpi))
}

/**
 * Pixels are returned as they are, while other units are cut to two decimals for the fields.
 */
function fromPx(pixels: number, unit: ExportUnit, dpi: number): number {
  return unit === 'px' ? pixels : round2(pixelsToLength(pixels, unit, dpi))
}

export function pixelSize({ width, height, unit, dpi }: ExportSize) {
  return { widthPx: toPx(width, unit, dpi), heightPx: toPx(height, unit, dpi), dpi }
}

/**
 * An emptied field arrives as 0. The height then stays, so the lock has something to go on with
 * when a new width is typed.
 */
export function withWidth(size: ExportSize, width: number): ExportSize {
  return { ...size, width, height: size.locked && width > 0 ? round2(width / size.ratio) : size.height }
}

export function withHeight(size: ExportSize, height: number): ExportSize {
  return { ...size, height, width: size.locked && height > 0 ? round2(height * size.ratio) : size.width }
}

/**
 * With a zero side the old ratio survives, which avoids a division by zero and a ratio of 0.
 */
export function withCurrentRatio(size: ExportSize): ExportSize {
  return size.width > 0 && size.height > 0 ? { ...size, ratio: size.width / size.height } : size
}

/**
 * Goes by way of whole pixels at the current dpi: 7 in at 300 dpi is 2100 px, hence 17.78 cm. The
 * stored ratio is untouched, so rounding doesn't wear it down.
 */
export function withUnit(size: ExportSize, unit: ExportUnit): ExportSize {
  const { widthPx, heightPx, dpi } = pixelSize(size)
  return { ...size, unit, width: fromPx(widthPx, unit, dpi), height: fromPx(heightPx, unit, dpi) }
}

export function withPreset(size: ExportSize, preset: string): ExportSize {
  const row = SIZE_PRESETS.find(({ label }) => label === preset)
  // Custom and an unknown label both end here: only the selected name changes.
  if (!row?.width) return { ...size, preset }
  const { unit, width, height, dpi = size.dpi } = row
  // The ratio is renewed even when unlocked, so locking later starts from the preset's shape.
  return withCurrentRatio({ ...size, preset, unit, width, height, dpi, customDpi: '' })
}

/** A name without an extension stays as it is. */
export function withExtension(fileName: string, format: PlotFormat): string {
  // The pattern allows no further dot before the end, so "my.plot.png" loses only ".png".
  return fileName.replace(/\.[^.]+$/, `.${format}`)
}

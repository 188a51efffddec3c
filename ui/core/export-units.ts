/** What every export of a picture offers. How lengths are rounded is each export's own matter. */

export const UNITS = ['px', 'in', 'cm'] as const
export type ExportUnit = (typeof UNITS)[number]

const CM_PER_INCH = 2.54

export function lengthToPixels(length: number, unit: ExportUnit, dpi: number): number {
  return unit === 'px' ? length : (unit === 'in' ? length : length / CM_PER_INCH) * dpi
}

export function pixelsToLength(pixels: number, unit: ExportUnit, dpi: number): number {
  return unit === 'px' ? pixels : (pixels / dpi) * (unit === 'in' ? 1 : CM_PER_INCH)
}

export const DPI_PRESETS = [72, 96, 150, 300, 600]

/** The whole number that a custom entry starts with, if it can be a resolution. */
export function typedDpi(text: string): number | null {
  const dpi = Number.parseInt(text, 10)
  return dpi > 0 ? dpi : null
}

/** `customDpi` is the text of the entry for other values than the presets. */
export type Resolution = { dpi: number; customDpi: string }

export function withCustomDpi<Settings extends Resolution>(settings: Settings, customDpi: string): Settings {
  return { ...settings, customDpi, dpi: typedDpi(customDpi) ?? settings.dpi }
}

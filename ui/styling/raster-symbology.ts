import type {
  RasterBandStats,
  RasterInfo,
  RasterStretch,
  RasterSymbology,
  RasterSymbologyPayload,
} from '@/core/r/protocol'
import type { RasterLayerInfo } from '@/layers/styles'
import { rampColors } from './colors'

export const DEFAULT_RASTER_SYMBOLOGY: RasterSymbology = {
  mode: 'singleband',
  bands: [1],
  stretch: { type: 'percent', pLow: 2, pHigh: 98, nStd: 2 },
  ramp: 'viridis',
  invertRamp: false,
  resampling: 'nearest',
  nodataTransparent: true,
}

/** Any other stretch would change the colours of a picture. */
const AS_PAINTED: RasterStretch = { ...DEFAULT_RASTER_SYMBOLOGY.stretch, type: 'custom', min: [0], max: [255] }

export function defaultRasterSymbology({ bands, nbands }: Pick<RasterInfo, 'bands' | 'nbands'>): RasterSymbology {
  if (bands[0]?.categorical) return { ...DEFAULT_RASTER_SYMBOLOGY, mode: 'categorical' }
  const colors = [1, 2, 3].flatMap((color) => bands.find(({ channel }) => channel === color)?.index ?? [])
  if (colors.length === 3) return { ...DEFAULT_RASTER_SYMBOLOGY, mode: 'rgb', bands: colors, stretch: AS_PAINTED }
  if (nbands >= 3) return { ...DEFAULT_RASTER_SYMBOLOGY, mode: 'rgb', bands: [1, 2, 3] }
  return DEFAULT_RASTER_SYMBOLOGY
}

function rampToColormap(ramp: string, invert: boolean) {
  const colors = rampColors(ramp, invert)
  return colors.map((color, i) => ({ position: i / Math.max(1, colors.length - 1), color }))
}

export function toSymbologyPayload(symbology: RasterSymbology): RasterSymbologyPayload {
  const { ramp, invertRamp, categories, ...shared } = symbology
  if (shared.mode === 'singleband') return { ...shared, colormap: rampToColormap(ramp, invertRamp) }
  return shared.mode === 'categorical' ? { ...shared, categories } : shared
}

/** The statistics of the band that is drawn, or of the red one. */
export const activeBand = ({ meta, symbology }: RasterLayerInfo) => meta.bands[(symbology.bands[0] ?? 1) - 1]

export const rasterCategories = (info: RasterLayerInfo) => info.symbology.categories ?? activeBand(info)?.levels ?? []

export const hasLevels = (band: RasterBandStats | undefined) => !!band?.levels?.length

/** Whether a symbology can still draw a raster that was replaced: its bands may be gone, or their levels. */
export function suitsRaster({ mode, bands, categories }: RasterSymbology, info: Pick<RasterInfo, 'bands'>): boolean {
  const needsLevels = mode === 'categorical' && !categories
  return bands.map((band) => info.bands[band - 1]).every((band) => (needsLevels ? hasLevels(band) : band))
}

/** The symbology in another mode, on bands that suit it. */
export function withMode(
  symbology: RasterSymbology,
  mode: RasterSymbology['mode'],
  bands: readonly RasterBandStats[],
): RasterSymbology {
  if (mode === 'rgb') return { ...symbology, mode, bands: bands.length >= 3 ? [1, 2, 3] : [1, 1, 1] }
  const first = symbology.bands[0] ?? 1
  // As categories, a band without levels would draw nothing.
  const isUnfit = mode === 'categorical' && !hasLevels(bands[first - 1])
  return { ...symbology, mode, bands: [isUnfit ? (bands.find(hasLevels)?.index ?? first) : first] }
}

/** The stretch of another type. The first custom range starts at what is rendered now. */
export function withStretchType(info: RasterLayerInfo, type: RasterStretch['type']): RasterStretch {
  const { stretch } = info.symbology
  const band = activeBand(info)
  if (type !== 'custom' || !band) return { ...stretch, type }
  const { lo, hi } = info.stretchRange
  return { ...stretch, type, min: stretch.min ?? [lo[0] ?? band.min], max: stretch.max ?? [hi[0] ?? band.max] }
}

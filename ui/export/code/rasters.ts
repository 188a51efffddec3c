/** A raster layer's symbology as R values. */
import { rStrings, rVector } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { RasterLayerInfo } from '@/map/model/styles'
import { rampColors } from '@/styling/colors'
import { activeBand, hasLevels, rasterCategories } from '@/styling/raster-symbology'
import { rEnds, rNum } from './r-text'

const shownBand = ({ symbology }: RasterLayerInfo) => symbology.bands[0] ?? 1

export const rasterBandName = (info: RasterLayerInfo) => activeBand(info)?.name || `band_${shownBand(info)}`

export const rasterRampVector = ({ symbology }: RasterLayerInfo) =>
  rStrings(rampColors(symbology.ramp, symbology.invertRamp))

/** The range of a continuous scale as R code; null when it is unknown or has no length. */
export function rasterLimits(info: RasterLayerInfo): string | null {
  const [[lo], [hi]] = [info.stretchRange.lo, info.stretchRange.hi]
  const range = lo !== undefined && hi !== undefined ? { min: lo, max: hi } : activeBand(info)
  return range && range.max > range.min ? rVector([range.min, range.max].map(rEnds(range.max - range.min))) : null
}

/** The categories' colours, named as R names the cells' levels; null when there are none. */
export function categoryColors(info: RasterLayerInfo): string | null {
  const colors = rasterCategories(info).map(
    ({ value, label, color }) => `${rStr(label || String(value))} = ${rStr(color)}`,
  )
  return colors.length > 0 ? rVector(colors) : null
}

function rasterRgbExpr(path: string, { symbology: { bands, stretch }, stretchRange }: RasterLayerInfo): string {
  const subset = `${path}[[${rVector((bands.length >= 3 ? bands.slice(0, 3) : [1, 1, 1]).map(String))}]]`
  if (stretch.type === 'percent') {
    return `terra::stretch(${subset}, minq = ${rNum(stretch.pLow / 100, 4)}, maxq = ${rNum(stretch.pHigh / 100, 4)})`
  }
  const [lo, hi] = [Math.min(...stretchRange.lo), Math.max(...stretchRange.hi)]
  if (stretch.type === 'minmax' || hi <= lo) return `terra::stretch(${subset})`
  const end = rEnds(hi - lo)
  return `terra::stretch(${subset}, smin = ${end(lo)}, smax = ${end(hi)})`
}

/** The bands that are drawn. */
export function rasterExpr(path: string, info: RasterLayerInfo): string {
  if (info.symbology.mode === 'rgb') return rasterRgbExpr(path, info)
  const band = `${path}[[${shownBand(info)}]]`
  // On a band that has levels, as.factor would drop their labels.
  return info.symbology.mode === 'categorical' && !hasLevels(activeBand(info)) ? `as.factor(${band})` : band
}

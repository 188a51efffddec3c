/** A raster layer's symbology as R values. */
import { rStrings, rVector } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { RasterCategory } from '@/core/r/protocol'
import type { RasterLayerInfo } from '@/layers/styles'
import { rampColors } from '@/styling/colors'
import { activeBand, hasLevels, rasterCategories } from '@/styling/raster-symbology'
import { call, rEnds, rNum } from './r-text'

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

/** R's packages tell classes apart by label, so one without a label of its own goes by its value. */
function classNames(categories: readonly RasterCategory[]): string[] {
  const firstByLabel = new Map(categories.toReversed().map((category) => [category.label, category]))
  return categories.map((category) => {
    const { label, value } = category
    return label && firstByLabel.get(label) === category ? label : String(value)
  })
}

/** Such a band comes from a file that lists up to 256 classes, and uses few. */
export function hasNamelessClasses(info: RasterLayerInfo): boolean {
  const levels = activeBand(info)?.levels ?? []
  return classNames(levels).some((name, i) => name !== levels[i]?.label)
}

/** The categories' colours, named as R names the cells' levels; null when there are none. */
export function categoryColors(info: RasterLayerInfo): string | null {
  const categories = rasterCategories(info)
  const names = classNames(categories)
  const colors = categories.map(({ color }, i) => `${rStr(names[i] ?? '')} = ${rStr(color)}`)
  return colors.length > 0 ? rVector(colors) : null
}

function rasterRgbExpr(path: string, { meta, symbology: { bands, stretch }, stretchRange }: RasterLayerInfo): string {
  const drawn = bands.length >= 3 ? bands.slice(0, 3) : [1, 1, 1]
  const picked = `${path}[[${rVector(drawn.map(String))}]]`
  // tmap picks them by name once more, which some versions of terra refuse where two share one.
  const areNamesakes = new Set(drawn.map((band) => meta.bands[band - 1]?.name ?? band)).size < drawn.length
  const subset = areNamesakes ? `setNames(${picked}, c("red", "green", "blue"))` : picked
  if (stretch.type === 'percent') {
    return `terra::stretch(${subset}, minq = ${rNum(stretch.pLow / 100, 4)}, maxq = ${rNum(stretch.pHigh / 100, 4)})`
  }
  const [lo, hi] = [Math.min(...stretchRange.lo), Math.max(...stretchRange.hi)]
  if (stretch.type === 'minmax' || hi <= lo) return `terra::stretch(${subset})`
  const end = rEnds(hi - lo)
  return `terra::stretch(${subset}, smin = ${end(lo)}, smax = ${end(hi)})`
}

/** A categorical band with a label for each class. */
function labelledClasses(band: string): string {
  const classes = call('within', [
    `setNames(terra::levels(${band})[[1]], c("value", "label"))`,
    'label <- ifelse(label %in% c("", NA) | duplicated(label), value, label)',
  ])
  return call('terra::categories', [band, `value = ${classes}`])
}

/** The bands that are drawn. */
export function rasterExpr(path: string, info: RasterLayerInfo): string {
  const [{ mode }, shown] = [info.symbology, activeBand(info)]
  if (mode === 'rgb') return rasterRgbExpr(path, info)
  const band = `${path}[[${shownBand(info)}]]`
  // On a band that has levels, as.factor would drop their labels.
  if (mode === 'categorical' && hasLevels(shown)) return hasNamelessClasses(info) ? labelledClasses(band) : band
  const numbers = shown?.coded ? `${band} * 1` : band
  return mode === 'categorical' ? `as.factor(${numbers})` : numbers
}

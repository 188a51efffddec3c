/** The kinds of layer, and how well each suits what is mapped. */
import type { ChartAes } from './aesthetics'
import { type Columns, isCatType, isNumericType, typeOfColumn } from './var-types'

/**
 * GeomType is derived from this list, so a new geom also needs a label and a rating before the
 * records keyed by it compile.
 */
export const GEOMS = [
  'point',
  'line',
  'bar',
  'col',
  'histogram',
  'boxplot',
  'density',
  'violin',
  'area',
  'smooth',
] as const
export type GeomType = (typeof GEOMS)[number]

export const GEOM_LABELS: Record<GeomType, string> = {
  point: 'Scatter',
  line: 'Line',
  bar: 'Bar',
  col: 'Column',
  histogram: 'Histogram',
  boxplot: 'Box Plot',
  density: 'Density',
  violin: 'Violin',
  area: 'Area',
  smooth: 'Smooth',
}

/** These work out their own y. */
const COUNT_STAT_GEOMS: readonly GeomType[] = ['bar', 'histogram', 'density']

export type AvailabilityLevel = 'recommended' | 'available' | 'dim'

/**
 * A recommendation wins over mere availability, so callers need not make the two conditions
 * exclusive.
 */
function rating(isRecommended: boolean, isAvailable: boolean): AvailabilityLevel {
  if (isRecommended) return 'recommended'
  return isAvailable ? 'available' : 'dim'
}

/**
 * A name that matches no column has no type, so it counts as neither numeric nor categorical. With
 * both axes mapped, such an x leaves the geoms that need a y at "available".
 */
export function geomAvailability({ x, y }: ChartAes, columns: Columns): Record<GeomType, AvailabilityLevel> {
  const both = x !== '' && y !== ''
  const xOnly = x !== '' && y === ''
  const xType = typeOfColumn(columns, x)
  const xNum = isNumericType(xType)
  const yNum = isNumericType(typeOfColumn(columns, y))

  // Dates pass as numbers here: POSIXct against numeric recommends point and smooth.
  const twoNumbers = rating(both && xNum && yNum, both)
  // Only x has to be numeric, so a list column as y still recommends line and area.
  const series = rating(both && xNum, both)
  const byCategory = rating(both && isCatType(xType) && yNum, both)
  return {
    point: twoNumbers,
    smooth: twoNumbers,
    line: series,
    area: series,
    col: byCategory,
    boxplot: byCategory,
    violin: byCategory,
    bar: rating(xOnly, true),
    histogram: rating(xOnly && xNum, xOnly),
    density: rating(xOnly && xNum, false),
  }
}

type Layer = { id: string; geomType: GeomType; visible: boolean }

/** The layers that count, while the chart has a y or needs one. */
export function getConflictingLayerIds(layers: readonly Layer[], y: string): Set<string> {
  const counts = (layer: Layer) => COUNT_STAT_GEOMS.includes(layer.geomType)
  // A hidden layer never starts a conflict by needing a y, yet the result below includes hidden
  // counting layers: a hidden bar with y "mpg" is returned.
  const conflicts = y !== '' || layers.some((layer) => layer.visible && !counts(layer))
  return new Set(conflicts ? layers.filter(counts).map(({ id }) => id) : [])
}

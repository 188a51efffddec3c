/*
 * Turns a layer's stored styling and its loaded features into what the map draws and the panels
 * list. Stored symbology is completed with defaults that depend on the geometry family. For a
 * colour bound to a column, the present values are collected first, then either spread over a
 * numeric ramp or grouped into categories, and the result is a renderer expression or one plain
 * colour. The column summaries use the same value helpers, so their ranges and category texts
 * agree with the colours.
 */
import type { ExpressionSpecification } from 'maplibre-gl'
import { drawnFamily } from '@/layers/families'
import { userAttributes } from '@/layers/features'
import type { ColorBinding, ColumnType, LayerSymbology, LineDash } from '@/layers/styles'
import type { LayerFeature, SpatialLayer } from '@/layers/types'
import { colorAt, paletteColors, scaleColors } from './colors'
import { columnValue } from './drawn-columns'

export const LINE_DASHES: readonly { dash: LineDash; title: string; text: string }[] = [
  { dash: 'solid', title: 'Solid', text: '——————' },
  { dash: 'dashed', title: 'Dashed', text: '- - - -' },
  { dash: 'dotted', title: 'Dotted', text: '· · · ·' },
]

type Styled = Pick<SpatialLayer, 'geometryType' | 'color' | 'opacity' | 'symbology'>

/**
 * Lines get no border by default. Keys are the families that drawnFamily returns.
 */
const DEFAULT_BORDER_WIDTHS = { polygon: 1.5, line: 0, point: 1 }

/** The stored symbology, completed with the defaults of the layer's geometry family. A stored 0 stays 0. */
export function getEffectiveSym({ geometryType, color, opacity, symbology }: Styled): LayerSymbology {
  const family = drawnFamily(geometryType)
  // The stored values are spread first, so properties without a default pass through. Each default
  // uses ??, which replaces null and undefined but keeps 0: a stored borderWidth of 0 means no
  // border, while a stored fillColor of null takes the layer colour.
  return {
    ...symbology,
    fillColor: symbology?.fillColor ?? color,
    fillOpacity: symbology?.fillOpacity ?? (family === 'polygon' ? 0.3 : opacity),
    borderColor: symbology?.borderColor ?? (family === 'point' ? '#ffffff' : color),
    borderWidth: symbology?.borderWidth ?? DEFAULT_BORDER_WIDTHS[family],
    haloColor: symbology?.haloColor ?? color,
    haloStrength: symbology?.haloStrength ?? 0,
    pointSize: symbology?.pointSize ?? 4,
    pointShape: symbology?.pointShape ?? 'circle',
    lineWidth: symbology?.lineWidth ?? 2,
    lineDash: symbology?.lineDash ?? 'solid',
  }
}

type Features = readonly LayerFeature[]

const isPresent = (value: unknown) => value !== null && value !== undefined

/**
 * Absent values are dropped, so positions in the result don't match positions in the features.
 */
const columnValues = (features: Features, column: string): unknown[] =>
  features.map((feature) => feature.properties?.[column]).filter(isPresent)

function numericRange(values: readonly unknown[]): { min: number; max: number } | null {
  // The inverted start makes the final test fail when no number was seen, which gives null. A NaN
  // among the values also fails it, since comparisons with NaN are false.
  let [min, max] = [Infinity, -Infinity]
  for (const value of values) {
    if (typeof value !== 'number') continue
    min = Math.min(min, value)
    max = Math.max(max, value)
  }
  return min <= max ? { min, max } : null
}

/** The text that the renderer's "to-string" gives for a value. */
const categoryText = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value))

/**
 * Keeps the order of first appearance, which decides the colour of a category. The number 2 and
 * the text "2" become one entry.
 */
const distinctTexts = (values: readonly unknown[]) => [...new Set(values.map(categoryText))]

export type MapColor = string | ExpressionSpecification

function numericColor({ column, scale }: ColorBinding, values: readonly unknown[], fallback: string): MapColor {
  const range = numericRange(values)
  if (!range) return fallback
  const colors = scaleColors(scale)
  // Stops are spaced evenly from min to max. Where neighbours are equal, the filter keeps the
  // first at the low end and the last at the high end: for 1 and 1 + EPSILON the five stops round
  // to 1, 1, 1, max, max, and the first and fifth colours remain.
  const stops = colors
    .map((color, i) => ({ color, value: range.min + ((range.max - range.min) * i) / (colors.length - 1) }))
    // Values a rounding error apart give equal stops, which the renderer refuses.
    .filter(({ value }, i, all) => value !== all[value === range.max ? i + 1 : i - 1]?.value)
  // When min equals max, one stop is left, and the middle colour is used: index 2 of five.
  if (stops.length === 1) return colorAt(colors, Math.floor(colors.length / 2))
  // Huge numbers arrive as text; any other text takes the stand-in.
  const number = (standIn: number): ExpressionSpecification => ['to-number', columnValue(column), standIn]
  return [
    'case',
    ['any', ['==', columnValue(column), null], ['!=', number(0), number(1)]],
    fallback,
    ['interpolate', ['linear'], number(0), ...stops.flatMap(({ value, color }) => [value, color])],
  ]
}

function categoryColor({ column, scale }: ColorBinding, values: readonly unknown[], fallback: string): MapColor {
  const categories = distinctTexts(values)
  const colors = paletteColors(scale)
  // Categories that share a colour are gathered into one branch. With eight colours, the
  // categories at positions 0 and 8 both land in the first. The slice leaves out colours that no
  // category reaches, as "match" refuses an empty label list.
  const [first, ...others] = colors
    .slice(0, categories.length)
    .map((color, i) => ({ color, texts: categories.filter((_, k) => k % colors.length === i) }))
  // No categories means no branch, and "match" needs at least one.
  if (!first) return fallback
  const branches = others.flatMap(({ texts, color }) => [texts, color])
  // A missing value reads as the empty text, which may be a category of its own.
  return [
    'case',
    ['==', columnValue(column), null],
    fallback,
    ['match', ['to-string', columnValue(column)], first.texts, first.color, ...branches, fallback],
  ]
}

/** The renderer's colour for a binding over the features loaded now; those without a value take `fallback`. */
export function buildColorExpression(binding: ColorBinding, features: Features, fallback: string): MapColor {
  const build = binding.type === 'numeric' ? numericColor : categoryColor
  return build(binding, columnValues(features, binding.column), fallback)
}

/**
 * The first present value decides, and a column with no values at all counts as categorical.
 */
export function inferColType(features: Features, column: string): ColumnType {
  const first = features.find((feature) => isPresent(feature.properties?.[column]))
  return typeof first?.properties?.[column] === 'number' ? 'numeric' : 'categorical'
}

export type LayerDataColumn = { name: string; type: ColumnType }

export function getLayerDataColumns({ geojson: { features } }: SpatialLayer): LayerDataColumn[] {
  // The names come from the first feature alone, while the type may be settled by a later one.
  return userAttributes(features[0]).map(([name]) => ({ name, type: inferColType(features, name) }))
}

export type ColumnInfo =
  { type: 'numeric'; min: number; max: number } | { type: 'categorical'; categories: string[]; count: number }

const MAX_SUMMARY_CATEGORIES = 20

export function getColumnInfo(features: Features, column: string): ColumnInfo {
  const values = columnValues(features, column)
  // Mixed columns follow their first value: null, 1, "x", 3 is numeric from 1 to 3, with the text
  // ignored.
  const range = typeof values[0] === 'number' ? numericRange(values) : null
  if (range) return { type: 'numeric', ...range }
  const distinct = distinctTexts(values)
  // The count is taken before the cut, so 30 names give 20 categories and a count of 30.
  return { type: 'categorical', categories: distinct.slice(0, MAX_SUMMARY_CATEGORIES), count: distinct.length }
}

/** The map's layers as both dialects need them: their data as R code, and the style that is drawn. */
import { rVector } from '@/core/r/calls'
import { qualifiedPath, rName, rStr } from '@/core/r/code'
import type { Bbox } from '@/core/r/protocol'
import { type DrawnFamily, drawnFamilies, drawnFamily } from '@/layers/families'
import { layerAccessPath } from '@/layers/layers'
import type { ColorBinding, LabelSettings, LayerSymbology, PointShape, RasterLayerInfo } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { drawnLabels, drawnSymbology } from '@/styling/drawn-colors'
import { templatePieces } from '@/styling/labels'
import { rasterCategories } from '@/styling/raster-symbology'
import { getColumnInfo, inferColType } from '@/styling/symbology'
import type { FontFace } from '../annotations'
import { type LayerFacts, type MapCodeParams, mapBox } from './params'
import { boxEdges } from './r-text'
import { rasterExpr } from './rasters'

export const POINT_SHAPE_PCH: Record<PointShape, number> = {
  circle: 21,
  square: 22,
  triangle: 24,
  cross: 3,
  diamond: 23,
}

type Common = {
  name: string
  data: string
  opacity: number
  isEmpty: boolean
  /** Whether a legend has room for its classes. */
  isListed: boolean
}

export type ScriptRaster = Common & { raster: RasterLayerInfo }

export type ScriptVector = Common & {
  /** The highest of `families`, which are all the kinds of features that it holds. */
  family: DrawnFamily
  families: DrawnFamily[]
  /** Whether it holds single geometries beside multiple ones, and all of one kind. */
  hasSinglesAndMultis: boolean
  sym: LayerSymbology
  binding: ColorBinding | undefined
  /** How many the binding's column has; 0 for numbers. */
  classes: number
  /** The R function that makes of the binding's column what tmap has a scale for. */
  recast: 'as.character' | 'as.numeric' | undefined
  /** `text` is R code over the columns of `table`. */
  labels: (LabelSettings & { text: string; table: string }) | null
}

export type ScriptLayer = ScriptRaster | ScriptVector

/** Lines have no fill, and neither has R's cross: their colour is that of the stroke. */
export const isStroke = ({ family, sym }: ScriptVector) =>
  family === 'line' || (family === 'point' && sym.pointShape === 'cross')

export function fontface(bold: boolean, italic: boolean): FontFace {
  if (bold) return italic ? 'bold.italic' : 'bold'
  return italic ? 'italic' : 'plain'
}

const objectPath = (layer: SpatialLayer, facts?: LayerFacts) =>
  qualifiedPath(layerAccessPath(layer), facts?.envName ?? layer.envName)

/** A name for a variable of the script that overwrites no layer's object, nor the environment that holds it. */
export function freeName(wanted: string, { layers, facts }: MapCodeParams): string {
  const taken = new Set(layers.map((layer) => objectPath(layer, facts[layer.id]).split(/[$[]/)[0]))
  let name = wanted
  for (let n = 2; taken.has(name); n++) name = `${wanted}_${n}`
  return name
}

/** A vector layer's features in a form that tmap and ggplot2 can draw. */
function layerRef(layer: SpatialLayer, box: Bbox | null, facts?: LayerFacts): string {
  let data = objectPath(layer, facts)
  if (layer.tileSource) data = `tvik_materialize(${data}${box ? `, bbox = ${rVector(boxEdges(box))}` : ''})`
  if (!facts) return data
  if (facts.class === 'geos_geometry') data = `sf::st_as_sf(${data})`
  if (facts.class === 'sfg') data = `sf::st_sfc(${data})`
  if (!facts.hasCrs) data = `sf::st_set_crs(${data}, 4326)`
  return facts.hasCurves ? `tervik_linearize(${data})` : data
}

/** tmap can't draw a geometry collection, such as an intersection leaves: each of its members gets a row. */
function withoutCollections(data: string, { geojson }: SpatialLayer): string {
  const hasCollections = geojson.features.some(({ geometry }) => geometry?.type === 'GeometryCollection')
  // One empty geometry would keep st_cast from splitting any.
  const filled = `${data}[!sf::st_is_empty(${data}), ]`
  return hasCollections ? `sf::st_cast(sf::st_cast(${filled}, "GEOMETRYCOLLECTION"), warn = FALSE)` : data
}

/** Undefined while the layer holds no feature to tell by. */
function hasColumn({ geojson }: SpatialLayer, column: string): boolean | undefined {
  const [first] = geojson.features
  return first && Object.hasOwn(first.properties ?? {}, column)
}

/** Dates and times reach the map as text. */
function holdsDates({ geojson }: SpatialLayer, column: string): boolean {
  const first = geojson.features.find(({ properties }) => properties?.[column])
  return /^\d{4}-\d\d-\d\d/.test(first?.properties?.[column])
}

/** A longer legend is a mere line in tmap, and leaves no room for the map in ggplot2. */
const MAX_LISTED_CLASSES = 50

const fitsLegend = (raster: RasterLayerInfo) =>
  raster.symbology.mode !== 'categorical' ||
  rasterCategories(raster).filter(({ label }) => label).length <= MAX_LISTED_CLASSES

function classCount({ geojson }: SpatialLayer, binding?: ColorBinding): number {
  const info = binding && getColumnInfo(geojson.features, binding.column)
  return info?.type === 'categorical' ? info.count : 0
}

const HAS_NUMERIC_SCALE = /^(numeric|integer|units)$/

function recastFor(layer: SpatialLayer, binding: ColorBinding | undefined, facts?: LayerFacts): ScriptVector['recast'] {
  if (binding?.type === 'categorical') return holdsDates(layer, binding.column) ? 'as.character' : undefined
  return facts?.boundClass && !HAS_NUMERIC_SCALE.test(facts.boundClass) ? 'as.numeric' : undefined
}

/** As on the map, a missing value and a missing column give no text, and 100000 isn't written 1e+05. */
function columnText(layer: SpatialLayer, column: string): string {
  if (hasColumn(layer, column) === false) return '""'
  const name = rName(column)
  const isNumber = inferColType(layer.geojson.features, column) === 'numeric'
  return `ifelse(is.na(${name}), "", ${isNumber ? `sprintf("%.15g", as.numeric(${name}))` : `as.character(${name})`})`
}

function labelText(layer: SpatialLayer, template: string): string {
  const pieces = hasColumn(layer, template) ? [{ column: template }] : templatePieces(template)
  const texts = pieces.map((piece) => ('column' in piece ? columnText(layer, piece.column) : rStr(piece.text)))
  return texts.length > 1 ? `paste0(${texts.join(', ')})` : texts.join()
}

function scriptVector(layer: SpatialLayer, box: Bbox | null, facts?: LayerFacts): Omit<ScriptVector, 'name'> {
  const [family, sym, labels] = [drawnFamily(layer.geometryType), drawnSymbology(layer), drawnLabels(layer)]
  const families = drawnFamilies(layer.geometryType)
  const data = withoutCollections(layerRef(layer, box, facts), layer)
  const table = facts?.class === 'sfc' || facts?.class === 'sfg' ? `sf::st_as_sf(${data})` : data
  const bound = sym.fillColorBinding
  const binding = bound && hasColumn(layer, bound.column) !== false ? bound : undefined
  const recast = recastFor(layer, binding, facts)
  const classes = classCount(layer, binding)
  return {
    data,
    opacity: layer.opacity,
    isEmpty: layer.tileSource ? !!facts?.isEmpty : !layer.geojson.features.some(({ geometry }) => geometry),
    family,
    families,
    hasSinglesAndMultis: families.length === 1 && layer.geometryType.includes(','),
    sym,
    binding,
    classes,
    recast,
    isListed: !!recast || classes <= MAX_LISTED_CLASSES,
    labels: labels?.enabled && labels.field.trim() ? { ...labels, table, text: labelText(layer, labels.field) } : null,
  }
}

/** The visible layers, the lowest first. Namesakes are numbered, since a legend tells layers apart by name. */
export function scriptLayers(params: MapCodeParams): ScriptLayer[] {
  const visible = params.layers.filter((layer) => layer.visible)
  return visible.map((layer, i) => {
    const namesakes = visible.slice(0, i).filter(({ name }) => name === layer.name).length
    const name = namesakes > 0 ? `${layer.name} (${namesakes + 1})` : layer.name
    const { raster, opacity } = layer
    if (raster) {
      const path = raster.meta.isOld ? `terra::rast(${objectPath(layer)})` : objectPath(layer)
      const data = rasterExpr(path, raster)
      return { name, raster, opacity, isEmpty: false, isListed: fitsLegend(raster), data }
    }
    return { name, ...scriptVector(layer, mapBox(params), params.facts[layer.id]) }
  })
}

export const isRaster = (layer: ScriptLayer) => 'raster' in layer

/** Layers as tmap components, and the legends of those that have one colour. */
import { rBool, rStrings, rVector } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import type { MapAnnotations } from '../annotations'
import {
  fontface,
  isRaster,
  isStroke,
  POINT_SHAPE_PCH,
  type ScriptLayer,
  type ScriptRaster,
  type ScriptVector,
} from './layers'
import { call, named, type Omitted, rNum, written } from './r-text'
import { categoryColors, hasNamelessClasses, rasterBandName, rasterLimits, rasterRampVector } from './rasters'
import { legendArguments } from './tmap-annotations'

export const shape = (data: string, ...args: (string | Omitted)[]) =>
  `tm_shape(${written([data, ...args]).join(',\n  ')})`

/** Holds what `recast` makes of a column. */
const RECAST_COLUMN = '.color'

/** Unasked, R would rename the other columns, and so lose a geometry called "_ogr_geometry_". */
const withColumn = (data: string, column: string, value: string) =>
  `transform(${data}, ${column} = ${value}, check.names = FALSE)`

/** The features, with the column that colours them. */
const boundData = ({ data, binding, recast }: ScriptVector) =>
  binding && recast ? withColumn(data, RECAST_COLUMN, `${recast}(${rName(binding.column)})`) : data

/** The legend's title where the script gives the data another name. */
const ownTitle = (layer: ScriptLayer) =>
  isRaster(layer)
    ? hasNamelessClasses(layer.raster) && rasterBandName(layer.raster)
    : layer.recast && layer.binding?.column

function emitLegend(name: 'fill' | 'col', a: MapAnnotations, layer: ScriptLayer): string {
  if (!a.showLegendExport || !layer.isListed) return `${name}.legend = tm_legend(show = FALSE)`
  const vector = isRaster(layer) ? null : layer
  // tmap can't draw translucent polygons in a landscape legend.
  const opaque =
    vector?.family === 'polygon' && vector.sym.fillOpacity < 1 && a.legendExportOrientation === 'landscape' && '1'
  return `${name}.legend = ${call('tm_legend', named({ ...legendArguments(a, ownTitle(layer)), fill_alpha: opaque }))}`
}

function rasterComponent(layer: ScriptRaster, a: MapAnnotations): string {
  const { raster, opacity } = layer
  if (raster.symbology.mode === 'rgb') return `tm_rgb(col_alpha = ${rNum(opacity)})`
  const limits = rasterLimits(raster)
  const cut = limits ? `, limits = ${limits}, outliers.trunc = c(TRUE, TRUE)` : ''
  const drop = hasNamelessClasses(raster) ? 'levels.drop = TRUE, ' : ''
  const scale =
    raster.symbology.mode === 'categorical'
      ? `tm_scale_categorical(n.max = Inf, ${drop}values = ${categoryColors(raster) ?? '"brewer.set3"'})`
      : `tm_scale_continuous(values = ${rasterRampVector(raster)}${cut})`
  return call('tm_raster', [...named({ 'col.scale': scale, col_alpha: rNum(opacity) }), emitLegend('col', a, layer)])
}

/** Where a mix lacks their kind, as a database layer's box may, these would draw outlines or centroids of the rest. */
const OWN_KIND_ONLY = {
  polygon: 'opt_tm_polygons(polygons.only = "yes")',
  line: 'opt_tm_lines(lines.only = "yes")',
  point: 'opt_tm_symbols(points_only = "yes")',
}

/** By itself, tmap joins classes beyond the 30th and repeats its colours after the seventh. */
const CLASS_SCALE = 'tm_scale_categorical(n.max = Inf, values.repeat = FALSE)'
/** Mixed from seven colours, more classes look alike. */
const MANY_CLASSES_SCALE = 'tm_scale_categorical(n.max = Inf, values.repeat = FALSE, values = "tableau.20")'
const DATE_SCALE = 'tm_scale_ordinal(n.max = 8, values = "viridis")'

function vectorComponent(layer: ScriptVector, a: MapAnnotations): string {
  const { family, sym, binding, families, recast } = layer
  const color = rStr(recast ? RECAST_COLUMN : (binding?.column ?? sym.fillColor))
  const alpha = rNum(layer.opacity)
  const variable = isStroke(layer) ? 'col' : 'fill'
  const classScale = layer.classes > 7 ? MANY_CLASSES_SCALE : CLASS_SCALE
  const scale = binding?.type === 'categorical' && `${variable}.scale = ${recast ? DATE_SCALE : classScale}`
  const legend = binding && emitLegend(variable, a, layer)
  const options = families.length > 1 && `options = ${OWN_KIND_ONLY[family]}`
  const component = (name: string, args: Record<string, string>) => call(name, [...named(args), scale, options, legend])
  if (family === 'polygon') {
    const border = { col: rStr(sym.borderColor), lwd: rNum(sym.borderWidth) }
    return component('tm_polygons', { fill: color, fill_alpha: rNum(sym.fillOpacity), ...border })
  }
  const stroke = { col: color, col_alpha: alpha }
  if (family === 'line') return component('tm_lines', { ...stroke, lwd: rNum(sym.lineWidth), lty: rStr(sym.lineDash) })
  const symbol = { size: rNum(sym.pointSize / 8), shape: String(POINT_SHAPE_PCH[sym.pointShape]) }
  return component('tm_symbols', { ...(isStroke(layer) ? stroke : { fill: color, fill_alpha: alpha }), ...symbol })
}

/** A component draws one kind of feature. Each keeps its legend, since tmap's colours differ by kind. */
const vectorComponents = (layer: ScriptVector, a: MapAnnotations) =>
  layer.families.map((family) => vectorComponent({ ...layer, family }, a))

function labelComponents({ labels, family, families }: ScriptVector): string[] {
  if (!labels) return []
  // tmap's own centroids stop at one invalid polygon, and of a mix it would label only the points.
  const places = family === 'polygon' || families.length > 1 ? `sf::st_point_on_surface(${labels.table})` : labels.table
  const args = named({
    text: '".label"',
    col: rStr(labels.color),
    col_alpha: rNum(labels.opacity),
    size: rNum(labels.fontSize / 14),
    fontface: rStr(fontface(labels.bold, labels.italic)),
    options: `opt_tm_text(halo = ${rBool(labels.haloWidth > 0)}, halo.col = ${rStr(labels.haloColor)})`,
  })
  return [shape(withColumn(places, '.label', labels.text)), call('tm_text', args)]
}

/** `frame` holds the arguments that count for the whole map, and only in its first shape. */
export function layerComponents(layer: ScriptLayer, frame: readonly (string | Omitted)[], a: MapAnnotations): string[] {
  const drawn = isRaster(layer)
    ? [rasterComponent(layer, a)]
    : [...vectorComponents(layer, a), ...labelComponents(layer)]
  return [shape(isRaster(layer) ? layer.data : boundData(layer), ...frame), ...drawn]
}

export function fixedLegends(layers: readonly ScriptLayer[], a: MapAnnotations): (string | Omitted)[] {
  const plain = layers.flatMap((layer) => (isRaster(layer) || layer.binding || !a.showLegendExport ? [] : layer))
  const [lines, fills] = [
    plain.filter(({ family }) => family === 'line'),
    plain.filter(({ family }) => family !== 'line'),
  ]
  const colors = (entries: ScriptVector[]) => rStrings(entries.map(({ sym }) => sym.fillColor))
  const labels = (entries: ScriptVector[]) => rStrings(entries.map(({ name }) => name))

  const { 'title.color': _color, 'title.fontface': _face, 'text.color': _text, ...box } = legendArguments(a)
  const { orientation, position } = box
  const lwd = rVector(lines.map(({ sym }) => rNum(sym.lineWidth)))
  return [
    fills.length > 0 &&
      call('tm_add_legend', named({ type: '"polygons"', fill: colors(fills), labels: labels(fills), ...box })),
    lines.length > 0 &&
      call(
        'tm_add_legend',
        named({ type: '"lines"', col: colors(lines), lwd, labels: labels(lines), orientation, position }),
      ),
  ]
}

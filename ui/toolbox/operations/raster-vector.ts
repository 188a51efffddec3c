/*
 * Builds the R code that carries data between rasters and sf layers. Going to a raster,
 * `shapesAndGrid` prepares the shapes and the cells once, and both the burning code and its
 * statistic check are written from that pair, so they judge the same input. Going the other way,
 * terra's vector result is turned into sf, or the extracted values are bound to the user's own
 * layer. Nothing is computed here: the functions return R text made from the form values and what
 * is known of the datasets.
 */
import { isFactorColumn } from '@/core/column-types'
import type { ColumnDescriptor } from '@/core/pickers/columns'
import { call } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import { conversion } from '@/core/r/conversion'
import type { MetaByField, ToolOperation, ToolValues } from '../model'
import { checkbox, column, dataset, number, output, select, when } from './fields'
import { localBlock, num } from './r-text'
import {
  besides,
  funArgument,
  matched,
  matchedLayer,
  R_FIELD,
  raster,
  rr,
  STATS_WITH_SD,
  sfRef,
  yielding,
} from './raster-parts'

/**
 * terra returns its own vector class, which sf and dplyr verbs don't take, so results pass through
 * this before they leave a tool.
 */
const asLayer = (vector: string) => `sf::st_as_sf(${vector})`

/** The user's own features, in their own CRS, with what the raster holds under them. */
function withExtracted(values: ToolValues, meta: MetaByField, field: string, variable: string, how: string): string {
  // This is the layer that comes out. `matchedLayer` below serves for the lookup alone, so
  // whatever it does to the shapes doesn't reach the result.
  const layer = sfRef(values, meta, field)
  // The same name is written twice below, once where the values are assigned and once where they
  // are bound, so it has to be made once and kept.
  const name = besides(layer, variable)
  // `bind_cols` pairs rows by position, so the extraction must give one row per feature in the
  // layer's order. `ID = FALSE` keeps terra's row number from turning up as an extra column.
  return localBlock(
    `${name} <- terra::extract(${rr(values, meta)}, ${matchedLayer(values, meta, field)}, ${how}, ID = FALSE)`,
    `dplyr::bind_cols(${layer}, ${name})`,
  )
}

/** Types that terra takes as they are. Of any other, such as units, it would burn codes. */
const BURNABLE = ['numeric', 'integer', 'logical', 'character', 'factor', 'ordered', 'unknown']

/**
 * With no field chosen, or one the metadata doesn't list, the type is "unknown". That is in
 * `BURNABLE` and holds no labels, so the layer goes in unconverted and a statistic is still
 * written.
 */
const burntColumn = (v: ToolValues, meta: MetaByField) =>
  meta.v?.columns?.find(({ name }) => name === v.field) ?? { name: '', type: 'unknown' }

/** A statistic of labels would be one of their codes. */
const holdsLabels = ({ type }: ColumnDescriptor) => type === 'character' || isFactorColumn(type)

/** The features and the grid, as terra wants them. */
function shapesAndGrid(v: ToolValues, meta: MetaByField): string[] {
  // The returned order matters: shapes first, grid second. Both callers spread the pair straight
  // into the argument list of an R call.
  const layer = sfRef(v, meta, 'v')
  const column = burntColumn(v, meta)
  const field = rName(column.name)
  // A units column, for instance, is overwritten under its own name with plain numbers, so the
  // `field` argument written later still finds it.
  const burnt = BURNABLE.includes(column.type)
    ? layer
    : `dplyr::mutate(${layer}, ${field} = ${conversion(field, column, 'numeric')})`
  // terra has too few values for points of several parts.
  const hasParts = meta.v?.columns?.some(({ type }) => type === 'sfc_MULTIPOINT')
  // Splitting gives one shape per point with its attributes repeated. Where the columns aren't
  // known, nothing is split.
  const single = (shapes: string) => (hasParts ? call('terra::disagg', shapes) : shapes)
  const template = rr(v, meta, 'template', 'template')
  // `matched` gets the metadata of both sides here, since layer and template may differ. A grid
  // made from the layer itself needs no such step.
  if (v.by === 'template') return [single(matched(burnt, template, [meta.v, meta.template])), template]
  // A grid made from a cell size may end before the last feature.
  const ownGrid = `terra::extend(terra::rast(terra::vect(${layer}), resolution = ${num(v.res, 100)}), 1)`
  // `vect()` has to come before `disagg`, which works on terra's vectors and not on sf layers.
  return [single(`terra::vect(${burnt})`), ownGrid]
}

const rasterize: ToolOperation = {
  id: 'raster-rasterize',
  label: 'Rasterize Vector',
  description: 'Burn vector features into raster cells, onto a template grid or a new cell size.',
  output: 'raster',
  fields: [
    dataset('v', 'Vector Layer (sf)', 'sf'),
    column('field', 'Value Column (blank = presence 1)', 'v'),
    select('by', 'Grid From', { res: 'New cell size', template: 'Template raster' }),
    when('by', 'res', number('res', 'Cell Size (CRS units)', '', 0)),
    when('by', 'template', raster('template', 'Template Raster')),
    select('fun', 'Overlap Statistic', STATS_WITH_SD),
    output('_raster', 'v'),
  ],
  expression(v, meta) {
    // False stands for no argument: labels are burnt without a statistic, and numbers get the
    // chosen one with NA left out.
    const statistic = !holdsLabels(burntColumn(v, meta)) && `${funArgument(v)}, na.rm = TRUE`
    // With a blank field no `field` is written, and terra burns the presence value 1.
    return call('terra::rasterize', ...shapesAndGrid(v, meta), v.field && `field = ${rStr(v.field)}`, statistic)
  },
  // Gives R code that tests the statistic on the very shapes and grid that `expression` burns, or
  // undefined where there is nothing to test.
  check(v, meta) {
    const fun = v.fun || 'mean'
    // Without a column each feature counts as 1, which is also the mean of several.
    const isAnyRight = v.field ? holdsLabels(burntColumn(v, meta)) : !['sum', 'sd'].includes(fun)
    // Without a field, "max" of several ones is still 1, so no check is made; "sum" of three
    // overlapping features would be 3, so it is checked. A numeric field is checked for whichever
    // statistic is chosen.
    return isAnyRight ? undefined : call('.check_statistic', rStr(fun), ...shapesAndGrid(v, meta))
  },
}

/**
 * `rasterize` states its own output kind and so stands outside the group that shares "spatial".
 */
export const rasterVectorOps = [
  rasterize,
  ...yielding('spatial', [
    {
      id: 'raster-to-points',
      label: 'Raster to Points',
      description: 'One point per non-NA cell, with the cell values as attributes.',
      fields: [R_FIELD, output('_pts', 'r')],
      expression: (v, meta) => asLayer(`terra::as.points(${rr(v, meta)}, na.rm = TRUE)`),
    },
    {
      id: 'raster-to-polygons',
      label: 'Raster to Polygons',
      description: 'Polygonize cells; Dissolve merges adjacent cells with equal values into single polygons.',
      fields: [R_FIELD, checkbox('dissolve', 'Dissolve equal-valued neighbors', true), output('_polys', 'r')],
      // The unnamed FALSE keeps the decimals: old terra calls it `trunc`, current terra `round`.
      expression: (v, meta) =>
        asLayer(
          `terra::as.polygons(${rr(v, meta)}, FALSE, dissolve = ${v.dissolve === 'false' ? 'FALSE' : 'TRUE'}, na.rm = TRUE)`,
        ),
    },
    {
      id: 'raster-contours',
      label: 'Contours from Raster',
      description: 'Generate contour lines from a continuous raster (e.g. elevation).',
      fields: [R_FIELD, number('nlevels', 'Number of Contour Levels', '10', 2, 1), output('_contours', 'r')],
      // R's contouring takes `nlevels` as a wish and picks round levels near that number, so 10
      // may give a few more or fewer lines.
      expression: (v, meta) => asLayer(`terra::as.contour(${rr(v, meta)}, nlevels = ${num(v.nlevels, 10)})`),
    },
    {
      id: 'raster-extract-points',
      label: 'Extract Values to Points',
      description: 'Sample the raster at each point — the points gain one attribute column per band.',
      fields: [
        R_FIELD,
        dataset('pts', 'Point Layer (sf)', 'sf'),
        select('method', 'Sampling', { simple: 'Cell value (simple)', bilinear: 'Interpolated (bilinear)' }),
        output('_values', 'pts'),
      ],
      expression: (v, meta) => withExtracted(v, meta, 'pts', 'cells', `method = ${rStr(v.method || 'simple')}`),
    },
    {
      id: 'raster-zonal-stats',
      label: 'Zonal Statistics',
      description:
        'Summarize raster values inside each polygon (e.g. mean elevation per district) — the summary joins onto the polygons as new columns.',
      fields: [
        R_FIELD,
        dataset('zones', 'Zone Polygons (sf)', 'sf'),
        select('fun', 'Statistic', STATS_WITH_SD),
        output('_zonal', 'zones'),
      ],
      // `fun` goes in as a bare R name, not as a string. It also reduces the cells of a zone to
      // one row; without it there would be a row per cell, and binding to the polygons would fail.
      expression: (v, meta) => withExtracted(v, meta, 'zones', 'zonal', `fun = ${v.fun || 'mean'}, na.rm = TRUE`),
    },
    {
      id: 'raster-sample',
      label: 'Sample Raster to Points',
      description: 'Draw random or regular sample points across the raster, carrying the cell values.',
      fields: [
        R_FIELD,
        number('size', 'Number of Points', '1000', 1, 100),
        select('method', 'Method', { random: 'Random', regular: 'Regular grid' }),
        output('_sample', 'r'),
      ],
      expression(v, meta) {
        const how = `size = ${num(v.size, 1000)}, method = ${rStr(v.method || 'random')}`
        // `as.points = TRUE` is needed because `spatSample` otherwise returns a plain table
        // without geometry. Cells that are NA are left out, so fewer points than asked for may
        // come back.
        return asLayer(`terra::spatSample(${rr(v, meta)}, ${how}, as.points = TRUE, na.rm = TRUE)`)
      },
    },
  ]),
]

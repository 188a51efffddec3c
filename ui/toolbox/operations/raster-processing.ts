/*
 * Builds the R code for tools that make a new raster from one or two others, with or without a
 * vector layer. The main raster comes from the field `r` through `rr`. Most second inputs pass
 * through `matched` or `matchedLayer`, which see to the CRS, and typed numbers mostly pass through
 * `num`, which puts a default in place of text that isn't a number. Two tools also have a
 * `plainly`, which gives another expression along with an R condition for it. `yielding` marks the
 * whole table as giving rasters.
 */
import { call } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { DatasetMeta, MetaByField, ToolValues } from '../model'
import { checkbox, dataset, number, output, select, text, when } from './fields'
import { cols, localBlock, num } from './r-text'
import {
  BASIC_STATS,
  besides,
  funArgument,
  matched,
  matchedLayer,
  R_FIELD,
  raster,
  rr,
  STAT_OPTIONS,
  terraCrs,
  yielding,
} from './raster-parts'

/**
 * The first option is also the fallback of `methodArgument`. Categories need `near`, since the
 * other methods compute values between the classes.
 */
const METHOD_FIELD = select('method', 'Resampling Method', {
  bilinear: 'Bilinear (continuous)',
  near: 'Nearest neighbor (categorical)',
  cubic: 'Cubic',
  cubicspline: 'Cubic spline',
})
/**
 * The id stays `r`, so `rr` and the output field find the elevation raster as they would any
 * other.
 */
const DEM_FIELD = raster('r', 'Elevation Raster (DEM)')
const STAT_FIELD = select('fun', 'Statistic', STAT_OPTIONS)
const windowField = (size: string) => number('w', 'Window Size (odd number of cells)', size, 3, 2)

/**
 * The keys make the form fields and the values are the fallbacks. Their order is a rule: the
 * bounds reach `terra::ext` by position, as xmin, xmax, ymin, ymax.
 */
const BOUNDS = { xmin: 0, xmax: 1, ymin: 0, ymax: 1 }
/**
 * The measures that have a unit. The form shows the unit field by this list, and the expression
 * writes the argument by it.
 */
const ANGLES = ['slope', 'aspect']

const methodArgument = (values: ToolValues, fallback = 'bilinear') => `method = ${rStr(values.method || fallback)}`

/** terra would make numbers of the missing cells. */
const keepingGaps = (raster: DatasetMeta | undefined) => raster?.isUint32 && 'datatype = "FLT8S"'

/**
 * Takes the function's name first and gives back a builder, so that `expression` and `plainly`
 * differ in the function called but not in its arguments. A blank CRS becomes `EPSG:4326`.
 */
const projecting = (transform: string) => (v: ToolValues, meta: MetaByField) =>
  call(transform, rr(v, meta), terraCrs(v.crs), methodArgument(v))

/**
 * The first raster stays as it is and sets the CRS; the second is matched to it. Keep this order,
 * since a merge lets the first one win.
 */
const rastersToMerge = (v: ToolValues, meta: MetaByField): [string, string] => [
  rr(v, meta),
  matched(rr(v, meta, 'r2', 'raster2'), rr(v, meta), [meta.r2, meta.r]),
]

/** Rules of another length than three are left out. */
function reclassRules(typed = ''): string {
  // Whole rules of three keep the matrix of three columns aligned: `0,50,1; 50,100` gives `0, 50,
  // 1`, where a leftover pair would shift the numbers. Pieces aren't checked as numbers, so `Inf`
  // or `NA` may stand in a rule. If no rule is left, `0, 1, 1` is used.
  const rules = typed.split(';').map((rule) => cols(rule))
  return (
    rules
      .filter((rule) => rule.length === 3)
      .flat()
      .join(', ') || '0, 1, 1'
  )
}

export const processingOps = yielding('raster', [
  {
    id: 'raster-project',
    label: 'Reproject Raster',
    description: 'Warp a raster to a different coordinate reference system.',
    fields: [
      R_FIELD,
      text('crs', 'Target CRS (EPSG code or CRS string)', 'e.g. 32610 or EPSG:3857'),
      METHOD_FIELD,
      output('_proj', 'r'),
    ],
    expression: projecting('tervik_project_raster'),
    // Pairs plain `terra::project` with an R condition that holds when PROJ's network is off and
    // the raster has no uint32 values by `.tervik_raster_has_uint32`.
    plainly: (v, meta) => ({
      expression: projecting('terra::project')(v, meta),
      // The user may have let PROJ download datum grids.
      condition: `!sf::sf_proj_network() && !.tervik_raster_has_uint32(${rr(v, meta)})`,
    }),
  },
  {
    id: 'raster-crop',
    label: 'Clip (Crop) Raster',
    description:
      'Cut a raster down to a polygon layer or a manual extent; masking also blanks cells outside the polygons.',
    fields: [
      R_FIELD,
      select('by', 'Clip By', { vector: 'Vector layer', extent: 'Manual extent' }),
      when('by', 'vector', dataset('v', 'Clip Layer (sf)', 'sf')),
      when('by', 'vector', checkbox('mask', 'Mask cells outside the polygons (not just the bounding box)', true)),
      ...Object.keys(BOUNDS).map((bound) => when('by', 'extent', number(bound, bound))),
      output('_clip', 'r'),
    ],
    // Without a choice, the vector layer is used and masking is on, as only the text `'false'`
    // turns it off. `if_far = stop` goes to `tervik_match_crs`; where the two are known to share a
    // CRS, `matched` writes `terra::vect` and leaves it out.
    expression(v, meta) {
      if (v.by !== 'extent') {
        const layer = matchedLayer(v, meta, 'v', 'if_far = stop')
        const cropped = call('terra::crop', rr(v, meta), layer)
        // Asked for both at once, terra 1.8-29 spoils the raster where the layer reaches beyond it.
        return v.mask === 'false' ? cropped : call('terra::mask', cropped, layer)
      }
      // A blank bound takes its own fallback: xmin 10 and xmax 20 alone give `terra::ext(10, 20,
      // 0, 1)`.
      const bounds = Object.entries(BOUNDS).map(([bound, fallback]) => num(v[bound], fallback))
      return call('terra::crop', rr(v, meta), call('terra::ext', ...bounds))
    },
  },
  {
    id: 'raster-mask',
    label: 'Mask Raster',
    description: 'Set cells to NA where a mask layer (vector or raster) is absent — or present, with Inverse.',
    fields: [
      R_FIELD,
      select('by', 'Mask With', { vector: 'Vector layer', raster: 'Another raster' }),
      when('by', 'vector', dataset('v', 'Mask Layer (sf)', 'sf')),
      when('by', 'raster', raster('mr', 'Mask Raster')),
      checkbox('inverse', 'Inverse (mask where the layer IS present)'),
      output('_mask', 'r'),
    ],
    expression(v, meta) {
      // Both branches bring the mask to the CRS of `r`. A mask raster known to share that CRS goes
      // in unchanged, so its grid isn't fitted here.
      const mask =
        v.by === 'raster'
          ? matched(rr(v, meta, 'mr', 'mask_raster'), rr(v, meta), [meta.mr, meta.r])
          : matchedLayer(v, meta, 'v')
      return call('terra::mask', rr(v, meta), mask, v.inverse === 'true' && 'inverse = TRUE')
    },
  },
  {
    id: 'raster-resample',
    label: 'Resample Raster',
    description: 'Transfer values onto the grid of a template raster, or onto a new cell size.',
    fields: [
      R_FIELD,
      select('by', 'Resample To', { template: 'Template raster grid', res: 'New cell size' }),
      when('by', 'template', raster('template', 'Template Raster')),
      when('by', 'res', number('res', 'Cell Size (CRS units)', '', 0)),
      METHOD_FIELD,
      output('_resampled', 'r'),
    ],
    expression(v, meta) {
      const r = rr(v, meta)
      // A new cell size keeps the extent and CRS of the raster, so nothing has to be matched. An
      // extent of 1000 by 500 units at size 100 gives 10 columns and 5 rows. The template instead
      // brings its own grid and may need its CRS matched first.
      const grid =
        v.by === 'res'
          ? `terra::rast(terra::ext(${r}), resolution = ${num(v.res, 100)}, crs = terra::crs(${r}))`
          : matched(rr(v, meta, 'template', 'template'), r, [meta.template, meta.r])
      return call('terra::resample', r, grid, methodArgument(v), keepingGaps(meta.r))
    },
  },
  {
    id: 'raster-aggregate',
    label: 'Aggregate (Coarsen)',
    description: 'Reduce resolution by combining blocks of cells with a statistic.',
    fields: [R_FIELD, number('fact', 'Factor (cells per block side)', '2', 2, 1), STAT_FIELD, output('_agg', 'r')],
    // A factor of 2 turns blocks of 2 by 2 cells into one. With `na.rm = TRUE` a block that has
    // some values still gets a result.
    expression: (v, meta) =>
      `terra::aggregate(${rr(v, meta)}, fact = ${num(v.fact, 2)}, ${funArgument(v)}, na.rm = TRUE)`,
  },
  {
    id: 'raster-disagg',
    label: 'Disaggregate (Refine)',
    description: 'Increase resolution by splitting each cell into smaller cells.',
    fields: [
      R_FIELD,
      number('fact', 'Factor (subdivisions per cell side)', '2', 2, 1),
      select('method', 'Method', { near: 'Nearest (duplicate values)', bilinear: 'Bilinear (smooth)' }),
      output('_disagg', 'r'),
    ],
    // A factor of 3 makes 9 cells of one. The wider data type is asked for with bilinear alone,
    // because `near` just copies values.
    expression: (v, meta) =>
      call(
        'terra::disagg',
        rr(v, meta),
        `fact = ${num(v.fact, 2)}`,
        methodArgument(v, 'near'),
        v.method === 'bilinear' && keepingGaps(meta.r),
      ),
  },
  {
    id: 'raster-mosaic',
    label: 'Merge / Mosaic',
    description:
      'Combine two overlapping rasters into one. Merge keeps the first raster’s values in overlaps; Mosaic combines them with a statistic.',
    fields: [
      raster('r', 'Raster 1'),
      raster('r2', 'Raster 2'),
      select('op', 'Operation', { merge: 'Merge (first wins)', mosaic: 'Mosaic (combine overlaps)' }),
      when('op', 'mosaic', select('fun', 'Overlap Statistic', BASIC_STATS)),
      output('_mosaic', 'r'),
    ],
    expression(v, meta) {
      const [first, second] = rastersToMerge(v, meta)
      if (v.op === 'mosaic') return call('terra::mosaic', first, second, funArgument(v))
      // Without `mergesGaps`, the plain merge will do. With it, the first raster is extended over
      // the second's area and its NA cells are then filled from the second.
      if (!meta.r?.mergesGaps) return call('terra::merge', first, second)
      // The second's cells may lie askew to the first's.
      const grid = call('terra::extend', first, second)
      // `cover` needs both rasters on one grid, hence the resampling; `near` picks existing values
      // and blends none. The data type follows `r2`, the raster being resampled.
      return call('terra::cover', grid, call('terra::resample', second, grid, 'method = "near"', keepingGaps(meta.r2)))
    },
    // Gives nothing where `expression` is already a single terra call. Otherwise it offers a merge
    // without resampling, for rasters whose cells line up.
    plainly(v, meta) {
      if (v.op === 'mosaic' || !meta.r?.mergesGaps) return undefined
      const [first, second] = rastersToMerge(v, meta)
      // `terra::rast` around a raster keeps its geometry without the values, so the grids can be
      // compared without reading cells.
      const grids = [
        `terra::extend(terra::rast(${first}), ${second})`,
        `terra::extend(terra::rast(${second}), ${first})`,
      ]
      // Extending each raster over the other puts them on the same grid only if their cells line
      // up, which is what the condition tests. `stopOnError = FALSE` makes a mismatch come back as
      // FALSE instead of an error.
      return {
        expression: `terra::cover(terra::extend(${first}, ${second}), terra::extend(${second}, ${first}))`,
        condition: call('terra::compareGeom', ...grids, 'stopOnError = FALSE'),
      }
    },
  },
  {
    id: 'raster-reclassify',
    label: 'Reclassify',
    description:
      'Map value ranges to new values. Enter one rule per range as "from,to,new", separated by semicolons — e.g. 0,50,1; 50,100,2.',
    fields: [R_FIELD, text('rules', 'Rules (from,to,new; …)', '0,50,1; 50,100,2; 100,255,3'), output('_reclass', 'r')],
    // Ranges are closed on the right, and `include.lowest` adds the lowest bound: under `0,50,1;
    // 50,100,2` both 0 and 50 become 1, and 100 becomes 2. Values outside the ranges stay as they
    // are.
    expression: (v, meta) =>
      `terra::classify(${rr(v, meta)}, rcl = matrix(c(${reclassRules(v.rules)}), ncol = 3, byrow = TRUE), include.lowest = TRUE)`,
  },
  {
    id: 'raster-calculator',
    label: 'Raster Calculator',
    description:
      'Evaluate a map-algebra expression. Reference the rasters as A and B, e.g. (A - B) / (A + B) or A * 2 + 10.',
    fields: [
      raster('r', 'Raster A'),
      raster('r2', 'Raster B (optional)'),
      text('expr', 'Expression', '(A - B) / (A + B)', 'A'),
      output('_calc', 'r'),
    ],
    expression(v, meta) {
      // Unless terra is attached, the mean of rasters would be base R's, which is NA.
      const mean = /(?<![\w.:])mean\(/.test(v.expr ?? '') && 'mean = terra::mean'
      // The list gives the expression its names, with B there only if a second raster is chosen.
      // The pattern finds `mean(A)` but passes over `terra::mean(A)` and `my_mean(A)`, which name
      // their own function.
      const rasters = call('list', `A = ${rr(v, meta)}`, v.r2 && `B = ${rr(v, meta, 'r2')}`, mean)
      // The closing brace has a line of its own, so a `#` comment at the end of the typed
      // expression can't swallow it.
      return `with(${rasters}, {\n  ${v.expr?.trim() || 'A'}\n})`
    },
  },
  {
    id: 'raster-focal',
    label: 'Focal Statistics',
    description: 'Moving-window statistic over each cell’s neighborhood (smoothing, texture, neighborhood sums).',
    fields: [R_FIELD, windowField('3'), STAT_FIELD, output('_focal', 'r')],
    // A window of 3 covers 9 cells, the cell itself included. `na.rm = TRUE` lets a cell beside a
    // gap or the edge take its statistic from the values there are.
    expression: (v, meta) => `terra::focal(${rr(v, meta)}, w = ${num(v.w, 3)}, ${funArgument(v)}, na.rm = TRUE)`,
  },
  {
    id: 'raster-terrain',
    label: 'Terrain Analysis',
    description: 'Derive slope, aspect, TPI, TRI, roughness, or flow direction from an elevation raster.',
    fields: [
      DEM_FIELD,
      select('v', 'Measure', {
        slope: 'Slope',
        aspect: 'Aspect',
        TPI: 'Topographic Position Index',
        TRI: 'Terrain Ruggedness Index',
        roughness: 'Roughness',
        flowdir: 'Flow direction',
      }),
      when('v', ANGLES, select('unit', 'Units', { degrees: 'Degrees', radians: 'Radians' })),
      output(({ v }) => `_${(v || 'slope').toLowerCase()}`, 'r'),
    ],
    expression(v, meta) {
      // The field's id is `v`, like the parameter, so `v.v` is the chosen measure. `TPI` gives no
      // unit argument; `slope` gives `unit = "degrees"` unless radians are chosen.
      const measure = v.v || 'slope'
      return call(
        'terra::terrain',
        rr(v, meta, 'r', 'dem'),
        `v = ${rStr(measure)}`,
        ANGLES.includes(measure) && `unit = ${rStr(v.unit || 'degrees')}`,
      )
    },
  },
  {
    id: 'raster-hillshade',
    label: 'Hillshade',
    description: 'Shaded relief from an elevation raster and a sun position.',
    fields: [
      DEM_FIELD,
      number('angle', 'Sun Altitude (°)', '45', 0, 5),
      number('direction', 'Sun Azimuth (°)', '315', 0, 15),
      output('_hillshade', 'r'),
    ],
    expression(v, meta) {
      const dem = rr(v, meta, 'r', 'dem')
      // The elevation raster is read again after this variable is assigned. One called `slope`
      // would be hidden by it, so the variable becomes `.slope`. `aspect` follows the last read
      // and can keep its name. Both are in radians because `terra::shade` expects that.
      const slope = besides(dem, 'slope')
      return localBlock(
        `${slope}  <- terra::terrain(${dem}, v = "slope",  unit = "radians")`,
        `aspect <- terra::terrain(${dem}, v = "aspect", unit = "radians")`,
        `terra::shade(${slope}, aspect, angle = ${num(v.angle, 45)}, direction = ${num(v.direction, 315)})`,
      )
    },
  },
  {
    id: 'raster-distance',
    label: 'Distance Raster',
    description: 'Distance from every NA cell to the nearest non-NA cell.',
    fields: [R_FIELD, output('_dist', 'r')],
    expression: (v, meta) => `terra::distance(${rr(v, meta)})`,
  },
  {
    id: 'raster-trim',
    label: 'Trim NA Edges',
    description: 'Remove outer rows and columns that are entirely NA.',
    fields: [R_FIELD, output('_trim', 'r')],
    expression: (v, meta) => `terra::trim(${rr(v, meta)})`,
  },
  {
    id: 'raster-extend',
    label: 'Extend Extent',
    description: 'Grow the raster by a number of NA rows/columns on every side.',
    fields: [R_FIELD, number('cells', 'Cells to Add (each side)', '10', 1, 1), output('_ext', 'r')],
    // The number counts for both sides: 10 makes 120 by 120 cells of 100 by 100.
    expression: (v, meta) => `terra::extend(${rr(v, meta)}, ${num(v.cells, 10)})`,
  },
  {
    id: 'raster-set-nodata',
    label: 'Set NoData Value',
    description: 'Convert a specific cell value to NA (e.g. a -9999 fill value).',
    fields: [R_FIELD, number('value', 'Value to Treat as NoData', '-9999'), output('_na', 'r')],
    // A matrix of two columns maps single values, not ranges, so cells equal to the number become
    // NA and the others keep their value.
    expression: (v, meta) => `terra::classify(${rr(v, meta)}, cbind(${num(v.value, -9999)}, NA))`,
  },
  {
    id: 'raster-rescale',
    label: 'Rescale / Stretch Values',
    description: 'Linearly stretch cell values into a new range (per band).',
    fields: [R_FIELD, number('minv', 'New Minimum', '0'), number('maxv', 'New Maximum', '255'), output('_scaled', 'r')],
    expression(v, meta) {
      const [low, high] = [num(v.minv, 0), num(v.maxv, 255)]
      // Compared as a number, so `0.0` counts as zero too. For 10 to 60, the other branch
      // stretches to 0–1, then multiplies by 50 and adds 10: 0.5 becomes 35.
      if (Number(low) === 0) return `terra::stretch(${rr(v, meta)}, minv = 0, maxv = ${high})`
      // Given another minimum than zero, terra stretches wrongly.
      return `terra::stretch(${rr(v, meta)}, minv = 0, maxv = 1) * (${high} - ${low}) + ${low}`
    },
  },
  {
    id: 'raster-fill-na',
    label: 'Fill NoData Gaps',
    description: 'Fill NA cells from the mean of their neighborhood (leaves data cells untouched).',
    fields: [R_FIELD, windowField('5'), output('_filled', 'r')],
    // `na.policy = "only"` computes NA cells alone. A window of 5 reaches two cells each way, so
    // the middle of a wider gap stays NA.
    expression: (v, meta) =>
      `terra::focal(${rr(v, meta)}, w = ${num(v.w, 5)}, fun = "mean", na.policy = "only", na.rm = TRUE)`,
  },
])

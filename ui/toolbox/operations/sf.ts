/*
 * Writes the R code of the vector tools: geometry operations, measuring, filtering and joining,
 * reprojecting, casting, and making points from a table. Most geometry operations are small
 * functions from R text to R text, and `measured`, `ofOne` or `ofTwo` wraps them so that they run
 * in the calculation CRS chosen in the form. Reprojecting and casting offer a second, plain sf
 * form together with an R condition for its use. Tools that replace the columns also say which
 * ones remain, since later pipe steps can't read that from sf calls.
 */
import { isFactorColumn, isSfColumn, SF_GEOM_TYPES } from '@/core/column-types'
import { call, rStrings, tallCall } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import { conversion } from '@/core/r/conversion'
import type { DatasetMeta, MetaByField, ToolField, ToolOperation, ToolValues } from '../model'
import { column, dataset, IN_PLACE, LINEARIZE_FIELD, number, output, select, text, when } from './fields'
import { CALC_CRS_CUSTOM_FIELD, CALC_CRS_FIELD, resolveCalcCrs, withCalcCrs } from './in-calc-crs'
import { dsRef, dsRefL, isBareNumber, maybeLinearize } from './r-text'

const LAYER = dataset('ds', 'sf Dataset', 'sf')
/**
 * The ids "ds1" and "ds2" are what `pair` looks up, so fields and code must change together.
 */
const layers = (first: string, second: string) => [dataset('ds1', first, 'sf'), dataset('ds2', second, 'sf')]
/**
 * `withCalcCrs` and `resolveCalcCrs` read the values of the CRS fields, so a tool that wraps its
 * code with them needs these in its form.
 */
const CALCULATION: readonly ToolField[] = [LINEARIZE_FIELD, CALC_CRS_FIELD, CALC_CRS_CUSTOM_FIELD]

const layer = (v: ToolValues, meta: MetaByField) => dsRefL(v, meta, 'ds', 'sf_data')
/**
 * The order counts for the difference, erase and clip tools: the first layer is the one that is
 * cut.
 */
const pair = (v: ToolValues, meta: MetaByField) =>
  [dsRefL(v, meta, 'ds1', 'sf1'), dsRefL(v, meta, 'ds2', 'sf2')] as const

/**
 * The operation receives the R text that stands for the layer inside the wrapper, not the layer's
 * own name, and must write its call around that. Unlike `ofOne`, it also gets the form values and
 * metadata, which buffering needs for its distance.
 */
const measured =
  (operation: (x: string, values: ToolValues, meta: MetaByField) => string) => (v: ToolValues, meta: MetaByField) =>
    withCalcCrs(v, 'tervik_in_calc_crs', [layer(v, meta)], (x) => operation(x, v, meta))
const ofOne = (operation: (x: string) => string) => (v: ToolValues, meta: MetaByField) =>
  withCalcCrs(v, 'tervik_in_plane', [layer(v, meta)], operation)
/**
 * `more` goes to the wrapper and not to the sf call inside it. The merging union passes `whole =
 * TRUE` this way.
 */
const ofTwo = (operation: (a: string, b: string) => string, more?: string) => (v: ToolValues, meta: MetaByField) =>
  withCalcCrs(v, 'tervik_in_plane', pair(v, meta), operation, more)

/**
 * Blank gives the number 4326, and " 3857 " gives 3857 without quotes. Text such as "EPSG:3857"
 * isn't a bare number and becomes a quoted R string, exactly as typed.
 */
function crsCode(typed = ''): string {
  const crs = typed.trim() || '4326'
  return isBareNumber(crs) ? String(Number(crs)) : rStr(typed)
}

/**
 * Taking the function's name as a parameter keeps the two forms of the reprojecting tool identical
 * in layer and target CRS.
 */
const transforming = (transform: string) => (v: ToolValues, meta: MetaByField) =>
  `${transform}(${layer(v, meta)}, crs = ${crsCode(v.crs)})`

/**
 * Shared by the cast and by the condition of its plain form, so both speak of the same type even
 * when the field is blank.
 */
const geometryType = ({ geomtype }: ToolValues) => rStr(geomtype || 'MULTIPOLYGON')
const casting = (cast: string) => (v: ToolValues, meta: MetaByField) => `${cast}(${layer(v, meta)}, ${geometryType(v)})`

/** A bare number would be read in the CRS's own unit, which may be feet. Only data without a CRS takes no unit. */
function bufferDistance(values: ToolValues, meta: MetaByField): string {
  // Blank fields count as 100 meters.
  const [distance, unit] = [values.dist || '100', values.units || 'meters']
  // `null` means that the layer is known to have no CRS. `undefined` means that this isn't known,
  // and then the unit stays. A calculation CRS also brings a unit back, so it must be "none".
  const hasNoUnit = unit === 'meters' && meta.ds?.crs === null && resolveCalcCrs(values).kind === 'none'
  // For example, "5" and "feet" give `units::set_units(5, "feet")`, while "5" and "meters" on a
  // layer without a CRS give a plain 5.
  return hasNoUnit ? distance : `units::set_units(${distance}, ${rStr(unit)})`
}

const measuring = (measure: 'area' | 'length') => (v: ToolValues, meta: MetaByField) => {
  // `dsRef` and not `layer()`, because this reference becomes the first argument of `mutate` and
  // thus the result.
  const x = dsRef(v, meta, 'ds', 'sf_data')
  // Only what is measured is straightened: the result replaces the layer, which must keep its curves.
  const geometry = maybeLinearize(`.data[[attr(${x}, "sf_column")]]`, v)
  // The geometry is found through the `sf_column` attribute, as the column may have any name.
  // `as.numeric` drops the units class, so the new column holds plain numbers, under the name
  // "area" or "length" if none was typed.
  return `dplyr::mutate(${x}, ${rName(v.colname || measure)} = as.numeric(sf::st_${measure}(${geometry})))`
}

/** `layer` is what is known of the features. */
export function spatialFilterCode(
  layer: DatasetMeta | undefined,
  features: string,
  others: string,
  predicate: string,
  more?: string,
): string {
  // The sf test gives a list with the matches of each feature, and `lengths` counts them. With
  // counts 2, 0 and 1, "> 0" keeps the first and third feature and "== 0" the second. `features`
  // is written twice, so `toPipeStep` has to wrap this code in a function when it follows a pipe.
  const thatMeet = (test: string, wanted: string) =>
    `${features}[lengths(${call(`sf::${test}`, features, others, more)}) ${wanted}, ]`
  // sf keeps a feature that meets the predicate with any other, and nearly all are disjoint from one of several.
  if (predicate === 'st_disjoint') return thatMeet('st_intersects', '== 0')
  // In st_filter() a column named x or y hides the layers, and each group is compared with all features.
  const isMisread = layer?.isGrouped || layer?.columns?.some(({ name }) => name === 'x' || name === 'y')
  // Indexing with the counts involves no column lookup and no groups, so neither can change which
  // features are compared.
  if (isMisread) return thatMeet(predicate, '> 0')
  // `.predicate` takes the function itself, hence no quotes. What `more` holds is passed on by
  // `st_filter` to that predicate.
  return call('sf::st_filter', features, others, `.predicate = sf::${predicate}`, more)
}

/** sf hands a layer back as it is, and takes the codes of a factor for coordinates. */
function coordinateTable(values: ToolValues, meta: MetaByField): string {
  // Without its geometry the layer is an ordinary table again, so `st_as_sf` builds points from
  // the chosen columns.
  const table = meta.ds?.cls === 'sf' ? `sf::st_drop_geometry(${dsRef(values, meta)})` : dsRef(values, meta)
  // A factor with the labels "10.5" and "3.2" holds the codes 1 and 2, and those would become the
  // coordinates. Other factor columns are left alone, since they are mere attributes of the
  // points.
  const numbers = (meta.ds?.columns ?? [])
    .filter(({ name, type }) => isFactorColumn(type) && [values.xcol, values.ycol].includes(name))
    .map((factor) => `${rName(factor.name)} = ${conversion(rName(factor.name), factor, 'numeric')}`)
  // `dplyr::mutate` is written only if there is something to convert, which keeps the usual code
  // to a bare table name.
  return numbers.length > 0 ? call('dplyr::mutate', table, ...numbers) : table
}

/**
 * The keys are names of sf functions: `spatialFilterCode` puts `sf::` before them, so a key that
 * sf doesn't export would fail in R.
 */
const PREDICATES = {
  st_intersects: 'Intersects',
  st_within: 'Within',
  st_contains: 'Contains',
  st_overlaps: 'Overlaps',
  st_touches: 'Touches',
  st_crosses: 'Crosses',
  st_disjoint: 'Disjoint',
}

export const spatialSfOps: readonly ToolOperation[] = [
  {
    id: 'sf-buffer',
    label: 'Buffer',
    description:
      'Create buffer zones around sf geometries, computed in the Calculation CRS (e.g. the local UTM zone). Tick Linearize for curved inputs.',
    fields: [
      LAYER,
      number('dist', 'Distance', '100', 0, 1),
      select('units', 'Units', { meters: 'Meters', kilometers: 'Kilometers', feet: 'Feet', miles: 'Miles' }),
      when('linearize', 'true', number('nquadsegs', 'Segments per Quadrant', '30', 1, 1)),
      ...CALCULATION,
      output('_buffer'),
    ],
    expression: measured((x, v, meta) =>
      call(
        'sf::st_buffer',
        x,
        `dist = ${bufferDistance(v, meta)}`,
        v.linearize === 'true' && v.nquadsegs && `nQuadSegs = ${v.nquadsegs}`,
      ),
    ),
  },
  {
    id: 'sf-intersection',
    label: 'Intersection',
    description: 'Return the shared area between two sf layers.',
    fields: [...layers('sf Dataset 1', 'sf Dataset 2'), ...CALCULATION, output('_intersection', 'ds1')],
    expression: ofTwo((a, b) => `sf::st_intersection(${a}, ${b})`),
  },
  {
    id: 'sf-union-dissolve',
    label: 'Union (Dissolve)',
    description: 'Dissolve all features in an sf layer into a single geometry.',
    fields: [LAYER, ...CALCULATION, output('_union')],
    expression: ofOne((x) => `sf::st_sf(geometry = sf::st_union(${x}))`),
    // The new layer holds nothing but its geometry. Without this, `columnsByCode` would pass the
    // old columns on, because the code is no dplyr call, and later steps would be offered
    // attributes that are gone.
    columnsAfter: () => [{ name: 'geometry', type: 'sfc_MULTIPOLYGON' }],
  },
  {
    id: 'sf-union-merge',
    label: 'Union (Merge Two Layers)',
    description: 'Combine two sf layers and dissolve all features.',
    fields: [...layers('sf Dataset 1', 'sf Dataset 2'), ...CALCULATION, output('_union', 'ds1')],
    expression: ofTwo(
      (a, b) => `sf::st_sf(geometry = sf::st_union(c(sf::st_geometry(${a}), sf::st_geometry(${b}))))`,
      'whole = TRUE',
    ),
  },
  {
    id: 'sf-difference',
    label: 'Difference',
    description: 'Return the part of Dataset 1 that falls outside Dataset 2.',
    fields: [...layers('Target sf Dataset', 'Clip sf Dataset'), ...CALCULATION, output('_diff', 'ds1')],
    expression: ofTwo((a, b) => `sf::st_difference(${a}, ${b})`),
  },
  {
    id: 'sf-erase',
    label: 'Erase',
    description: 'Erase the area of Dataset 2 from Dataset 1 (using unioned erase layer).',
    fields: [...layers('Target sf Dataset', 'Erase sf Dataset'), ...CALCULATION, output('_erased', 'ds1')],
    expression: ofTwo((a, b) => `sf::st_difference(${a}, sf::st_union(${b}))`),
  },
  {
    id: 'sf-clip',
    label: 'Clip',
    description: 'Clip features to the extent/shape of a second sf layer.',
    fields: [...layers('Target sf Dataset', 'Clip sf Dataset'), ...CALCULATION, output('_clipped', 'ds1')],
    expression: ofTwo((a, b) => `sf::st_intersection(${a}, sf::st_union(${b}))`),
  },
  {
    id: 'sf-spatial-filter',
    label: 'Spatial Filter',
    description:
      'Select features that satisfy a spatial predicate with another layer. Predicates are GEOS-only — tick Linearize for curved inputs.',
    fields: [
      ...layers('Features sf Dataset', 'Filter by sf Dataset'),
      select('pred', 'Predicate', PREDICATES),
      LINEARIZE_FIELD,
      output('_spatfilter', 'ds1'),
    ],
    // The metadata is that of the features being kept, as their column names and grouping decide
    // which form of code works.
    expression: (v, meta) => spatialFilterCode(meta.ds1, ...pair(v, meta), v.pred || 'st_intersects'),
  },
  {
    id: 'sf-spatial-join',
    label: 'Spatial Join',
    description:
      'Join attributes from a second layer based on spatial relationship. Spatial joins are GEOS-only — tick Linearize for curved inputs.',
    fields: [
      ...layers('Left sf Dataset', 'Right sf Dataset'),
      select('join', 'Join Type', { left: 'Left Join', inner: 'Inner Join' }),
      LINEARIZE_FIELD,
      output('_spatjoin', 'ds1'),
    ],
    // A left feature that meets three right ones comes out three times. One that meets none stays
    // with NA attributes in a left join and is dropped in an inner one.
    expression: (v, meta) =>
      call(
        'sf::st_join',
        ...pair(v, meta),
        'join = sf::st_intersects',
        `left = ${v.join === 'inner' ? 'FALSE' : 'TRUE'}`,
      ),
  },
  {
    id: 'sf-centroid',
    label: 'Centroid',
    description: 'Compute centroids of sf geometries.',
    fields: [LAYER, ...CALCULATION, output('_centroid')],
    // In "auto" the layer goes straight to `tervik_centroid`, without the wrapper. For the other
    // kinds `ofOne` builds a function, which is called at once with the same values.
    expression: (v, meta) =>
      resolveCalcCrs(v).kind === 'auto'
        ? `tervik_centroid(${layer(v, meta)})`
        : ofOne((x) => `sf::st_centroid(${x})`)(v, meta),
  },
  {
    id: 'sf-add-area',
    label: 'Add Area Column',
    description: 'Add a column containing the area of each feature.',
    fields: [LAYER, text('colname', 'New Column Name', 'area', 'area'), LINEARIZE_FIELD, IN_PLACE],
    expression: measuring('area'),
  },
  {
    id: 'sf-add-length',
    label: 'Add Length Column',
    description: 'Add a column containing the length of each line feature.',
    fields: [
      dataset('ds', 'sf Line Dataset', 'sf'),
      text('colname', 'New Column Name', 'length', 'length'),
      LINEARIZE_FIELD,
      IN_PLACE,
    ],
    expression: measuring('length'),
  },
  {
    id: 'sf-transform',
    label: 'CRS Transform',
    description: 'Reproject an sf object to a different coordinate reference system.',
    fields: [
      LAYER,
      text('crs', 'Target CRS (EPSG or proj string)', '4326', '4326'),
      LINEARIZE_FIELD,
      output('_reproj'),
    ],
    expression: transforming('tervik_transform'),
    // The expression is written for the data in `meta`, the condition for those in `whole`. Both
    // use `crsCode`, so the condition tests the target that the plain call will use.
    plainly: (v, meta, whole) => ({
      expression: transforming('sf::st_transform')(v, meta),
      condition: `.moves_plainly(${dsRef(v, whole)}, ${crsCode(v.crs)})`,
    }),
  },
  {
    id: 'sf-simplify',
    label: 'Simplify',
    description:
      'Simplify geometries by removing vertices below a tolerance. GEOS-only — tick Linearize for curved inputs.',
    fields: [
      LAYER,
      number('tol', 'Tolerance (dTolerance)', '100', 0, 1),
      select('preserve', 'Preserve Topology', { TRUE: 'Yes (recommended)', FALSE: 'No' }),
      ...CALCULATION,
      output('_simplified'),
    ],
    expression: measured(
      (x, v) => `sf::st_simplify(${x}, preserveTopology = ${v.preserve || 'TRUE'}, dTolerance = ${v.tol || 100})`,
    ),
  },
  {
    id: 'sf-cast',
    label: 'Cast Geometry',
    description: 'Convert geometry type (e.g. POLYGON → MULTIPOLYGON). GEOS-only — tick Linearize for curved inputs.',
    fields: [
      LAYER,
      select('geomtype', 'Target Geometry Type', Object.fromEntries(SF_GEOM_TYPES.map((type) => [type, type]))),
      LINEARIZE_FIELD,
      output('_cast'),
    ],
    expression: casting('tervik_cast'),
    // As with reprojecting, the condition looks at the whole data, while the call may stand for
    // another reference to them.
    plainly: (v, meta, whole) => ({
      expression: casting('sf::st_cast')(v, meta),
      condition: `.casts_plainly(${dsRef(v, whole)}, ${geometryType(v)})`,
    }),
  },
  {
    id: 'sf-points-from-cols',
    label: 'Points from XY Columns',
    description: 'Convert a tabular dataset with coordinate columns into an sf points layer.',
    fields: [
      dataset('ds', 'Tabular Dataset'),
      column('xcol', 'X / Longitude Column'),
      column('ycol', 'Y / Latitude Column'),
      text('crs', 'CRS (EPSG)', '4326', '4326'),
      output('_sf'),
    ],
    // Blank fields mean columns named x and y, and `columnsAfter` assumes the same names. The two
    // defaults must stay alike.
    expression: (v, meta) =>
      tallCall(
        'sf::st_as_sf',
        coordinateTable(v, meta),
        `coords = ${rStrings([v.xcol || 'x', v.ycol || 'y'])}`,
        `crs = ${crsCode(v.crs)}`,
      ),
    // `st_as_sf` takes the coordinate columns out of the table and adds a geometry, so id, x and y
    // become id and geometry. Older geometry columns are left out too, matching `coordinateTable`,
    // which drops the geometry first.
    columnsAfter: (columns, { xcol, ycol }) => [
      ...columns.filter(({ name, type }) => name !== (xcol || 'x') && name !== (ycol || 'y') && !isSfColumn(type)),
      { name: 'geometry', type: 'sfc_POINT' },
    ],
  },
]

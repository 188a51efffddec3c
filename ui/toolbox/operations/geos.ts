/*
 * Describes the tools that compute with the geos package. Small builders write the R calls:
 * `geometries` and dsRefL give the inputs, ofEach and ofTwo make whole `expression` functions from
 * the name of a geos function, and `dissolved` merges a set of features into one geometry. The
 * finished list then passes through one map, which gives every tool the field for linearizing,
 * placed before the output name, and a result without columns, so an entry needs to state neither.
 */
import { call, tallCall } from '@/core/r/calls'
import type { MetaByField, ToolOperation, ToolValues } from '../model'
import { DS, dataset, number, output, withLinearize } from './fields'
import { TWO_DATASETS } from './joins'
import { dsRefL } from './r-text'

/**
 * The input of the tools with a single dataset, whose field must therefore have the id `ds`.
 */
const geometries = (v: ToolValues, meta: MetaByField) => dsRefL(v, meta, 'ds', 'data')

/**
 * Returns a function, not code: ofEach('centroid') is itself the `expression` of its tool and
 * writes `geos::geos_centroid(…)` around the input.
 */
const ofEach = (name: string) => (v: ToolValues, meta: MetaByField) => `geos::geos_${name}(${geometries(v, meta)})`

/**
 * geos pairs its inputs element by element, so feature 1 of the first would meet just feature 1 of
 * the second. Passing `dissolved` as `prepare` makes the second input a single geometry, which is
 * recycled against every feature of the first. Without it the second input goes in as it is, as
 * the distance tool does for its pairs. The fields must have the ids `ds1` and `ds2`.
 */
const ofTwo =
  (name: string, prepare = (second: string) => second) =>
  (v: ToolValues, meta: MetaByField) =>
    call(`geos::geos_${name}`, dsRefL(v, meta, 'ds1', 'geom1'), prepare(dsRefL(v, meta, 'ds2', 'geom2')))

/** geos works feature by feature, its union too. */
const dissolved = (x: string) => `geos::geos_unary_union(geos::geos_make_collection(${x}))`

const operations: readonly ToolOperation[] = [
  {
    id: 'geos-buffer',
    label: 'Buffer',
    description: 'Create buffer zones using the geos engine (planar distance).',
    fields: [
      dataset('ds', 'Dataset (geos_geometry or sf)'),
      number('dist', 'Distance', '100', 0, 1),
      number('quad_segs', 'Segments per Quadrant', '30', 1, 1),
      output('_buffer'),
    ],
    // The values are texts, so a typed 0 is '0', which counts as true, and `distance = 0` is kept;
    // an emptied distance falls back to 100. An emptied segment count has no such fallback: no
    // `params` argument is written for it.
    expression: (v, meta) =>
      call(
        'geos::geos_buffer',
        geometries(v, meta),
        `distance = ${v.dist || 100}`,
        v.quad_segs && `params = geos::geos_buffer_params(quad_segs = ${v.quad_segs})`,
      ),
  },
  {
    id: 'geos-intersection',
    label: 'Intersection',
    description: 'Return the shared geometry between two geos datasets.',
    fields: [...TWO_DATASETS, output('_intersection', 'ds1')],
    expression: ofTwo('intersection', dissolved),
  },
  {
    id: 'geos-union',
    label: 'Union',
    description: 'Dissolve all geometries in a dataset into a single geometry.',
    fields: [DS, output('_union')],
    // Making one collection first is what lets the union reach across features; on the plain
    // vector, each feature would be dissolved by itself.
    expression: (v, meta) => dissolved(geometries(v, meta)),
  },
  {
    id: 'geos-difference',
    label: 'Difference',
    description: 'Return the part of Dataset 1 not covered by Dataset 2.',
    fields: [...TWO_DATASETS, output('_diff', 'ds1')],
    expression: ofTwo('difference', dissolved),
  },
  {
    id: 'geos-centroid',
    label: 'Centroid',
    description: 'Compute centroids using the geos engine.',
    fields: [DS, output('_centroid')],
    expression: ofEach('centroid'),
  },
  {
    id: 'geos-area',
    label: 'Area',
    description: 'Compute the area of each geometry (planar).',
    fields: [DS, output('_area')],
    expression: ofEach('area'),
  },
  {
    id: 'geos-distance',
    label: 'Distance',
    description: 'Compute pairwise distances between two geos datasets.',
    fields: [...TWO_DATASETS, output('_dist', 'ds1')],
    expression: ofTwo('distance'),
  },
  {
    id: 'geos-convex-hull',
    label: 'Convex Hull',
    description: 'Compute the convex hull of each geometry.',
    fields: [DS, output('_hull')],
    expression: ofEach('convex_hull'),
  },
  {
    id: 'geos-simplify',
    label: 'Simplify',
    description: 'Simplify geometries using Douglas-Peucker algorithm.',
    fields: [DS, number('tol', 'Tolerance', '100', 0, 1), output('_simplified')],
    // As with the buffer, a tolerance of 0 is kept, and an emptied one becomes 100, in the units
    // of the coordinates.
    expression: (v, meta) => `geos::geos_simplify(${geometries(v, meta)}, tolerance = ${v.tol || 100})`,
  },
  {
    id: 'geos-make-valid',
    label: 'Make Valid',
    description: 'Repair invalid geometries.',
    fields: [DS, output('_valid')],
    expression: ofEach('make_valid'),
  },
  {
    id: 'geos-voronoi',
    label: 'Voronoi Polygons',
    description: 'Generate Voronoi polygons from a set of point geometries.',
    fields: [dataset('ds', 'Point Dataset'), output('_voronoi')],
    // A Voronoi cell depends on the neighbouring points, so all of them must arrive as one
    // geometry; given one by one, the points would have no neighbours to be divided from. Merging
    // them also makes coinciding points one.
    expression: (v, meta) => tallCall('geos::geos_voronoi_polygons', dissolved(geometries(v, meta))),
  },
]

/** Each gives a vector, which has no columns. */
export const spatialGeosOps = operations.map((tool) => withLinearize({ ...tool, columnsAfter: () => [] }))

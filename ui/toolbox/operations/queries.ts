/** The tools of Select by Query. Each is an expression that keeps rows of its source, and assigns nothing. */
import { call, textsArgument } from '@/core/r/calls'
import { rName } from '@/core/r/code'
import { filterCode } from '../conditions'
import { listTools, type ToolCategory, type ToolOperation } from '../model'
import { CONDITIONS, checkbox, column, columns, DS, dataset, number, select, text, withLinearize } from './fields'
import { cols, dsRef, dsRefL, secondTable } from './r-text'
import { spatialFilterCode } from './sf'
import { distinctCode } from './table'

/**
 * Semi and anti joins only filter, so no columns of the second table reach the result. There is
 * one field for the match columns, so a key needs the same name in both tables.
 */
const matching = (kind: string, label: string, description: string, other: string): ToolOperation => ({
  id: `sel-${kind}-join`,
  label,
  description,
  fields: [DS, dataset('right', other), columns('by', 'Match Columns')],
  // `cols` splits the typed text into names, and a piece in double quotes may hold a comma: `id,
  // "a,b"` matches on two columns.
  expression: (v, meta) =>
    call(
      `dplyr::${kind}_join`,
      dsRef(v, meta),
      secondTable(v, meta, 'ds', 'right', 'data2'),
      textsArgument('by', cols(v.by)),
    ),
})

const attributeTools: readonly ToolOperation[] = [
  {
    id: 'sel-filter',
    label: 'Filter Rows',
    description: 'Keep rows that match one or more attribute conditions.',
    fields: [DS, CONDITIONS],
    expression: (v, meta) => filterCode(dsRef(v, meta), v.conds, meta.ds?.columns),
  },
  matching(
    'semi',
    'Semi-join',
    'Keep rows in this dataset that have a matching row in another dataset.',
    'Match Against',
  ),
  matching(
    'anti',
    'Anti-join',
    'Keep rows in this dataset that have NO matching row in another dataset.',
    'Exclude Matches From',
  ),
  {
    id: 'sel-distinct',
    label: 'Remove Duplicates',
    description: 'Keep one row per unique combination of the specified columns.',
    fields: [DS, columns('cols', 'Key Columns (blank = all)')],
    expression: (v, meta) => distinctCode(dsRef(v, meta), v.cols),
  },
  {
    id: 'sel-slice',
    label: 'Slice Rows',
    description: 'Select rows by explicit row numbers (e.g. 1:10 or c(2,5,8)).',
    fields: [DS, text('rows', 'Row Numbers', '1:10  or  c(2, 5, 8)', '1:10')],
    // The text goes in as R code, neither quoted nor checked as a number, which is what lets
    // `1:10`, `c(2, 5, 8)` and `-1` all work. `slice` ignores row numbers beyond the last row.
    expression: (v, meta) => `dplyr::slice(${dsRef(v, meta)}, ${v.rows || '1:10'})`,
  },
  {
    id: 'sel-slice-max',
    label: 'Top N by Column',
    description: 'Select the N rows with the highest value in a column.',
    fields: [
      DS,
      column('col', 'Order Column'),
      number('n', 'N rows', '10', 1, 1),
      select('order', 'Order', { max: 'Top N (highest)', min: 'Bottom N (lowest)' }),
    ],
    // A blank order counts as the highest. The column is written as a name, not a string, because
    // dplyr looks it up in the data. `with_ties = FALSE` holds the result to N rows: with n = 2,
    // the values 9, 7, 7 give two rows instead of three.
    expression: (v, meta) =>
      call(
        `dplyr::slice_${v.order === 'min' ? 'min' : 'max'}`,
        dsRef(v, meta),
        rName(v.col || 'col'),
        `n = ${v.n || 10}`,
        'with_ties = FALSE',
      ),
  },
  {
    id: 'sel-sample',
    label: 'Random Sample',
    description: 'Select a random sample of N rows.',
    fields: [DS, number('n', 'N rows', '100', 1, 1), checkbox('replace', 'Sample with replacement')],
    // Checkbox values are text, so the test is against `'true'`; the text `'false'` would count as
    // true by itself. Without replacement, an N above the number of rows gives just the rows there
    // are.
    expression: (v, meta) =>
      call('dplyr::slice_sample', dsRef(v, meta), `n = ${v.n || 100}`, v.replace === 'true' && 'replace = TRUE'),
  },
]

const SOURCE = dataset('ds', 'Source (sf)', 'sf')
const FILTER = dataset('filter', 'Filter Geometry (sf)', 'sf')

/**
 * The predicate is passed on under its sf name, and the id swaps its underscores for hyphens:
 * `st_covered_by` gives `sel-st-covered-by`. `replaceAll` is needed because such names hold more
 * than one.
 */
const predicateTool = (predicate: string, label: string, description: string): ToolOperation => ({
  id: `sel-${predicate.replaceAll('_', '-')}`,
  label,
  description,
  fields: [SOURCE, FILTER],
  // Source and filter both pass through `dsRefL`, so the linearize option wraps the two of them
  // and curves are gone from neither side alone.
  expression: (v, meta) =>
    spatialFilterCode(meta.ds, dsRefL(v, meta, 'ds', 'data'), dsRefL(v, meta, 'filter', 'filter_geom'), predicate),
})

const spatialTools: readonly ToolOperation[] = [
  predicateTool('st_intersects', 'Intersects', 'Keep features that spatially intersect the filter geometry.'),
  predicateTool('st_within', 'Within', 'Keep features that fall completely within the filter geometry.'),
  predicateTool('st_contains', 'Contains', 'Keep features that completely contain the filter geometry.'),
  predicateTool('st_covers', 'Covers', 'Keep features that cover (no part of filter geometry is outside).'),
  predicateTool('st_covered_by', 'Covered By', 'Keep features that are fully covered by the filter geometry.'),
  predicateTool('st_touches', 'Touches', 'Keep features that share a boundary point but do not overlap.'),
  predicateTool(
    'st_crosses',
    'Crosses',
    'Keep features whose geometry crosses (partly shares interior of) the filter geometry.',
  ),
  predicateTool('st_disjoint', 'Disjoint', 'Keep features that have no spatial relationship with the filter geometry.'),
  {
    id: 'sel-st-distance',
    label: 'Within Distance',
    description: 'Keep features within a specified distance of the filter geometry.',
    fields: [SOURCE, FILTER, number('dist', 'Distance (CRS units)', '1000', 0, 1)],
    // The distance travels as an extra argument behind the predicate. A blank field gives `dist =
    // 1000`, while a typed 0 stays, since the text `"0"` is truthy.
    expression: (v, meta) =>
      spatialFilterCode(
        meta.ds,
        dsRefL(v, meta, 'ds', 'data'),
        dsRefL(v, meta, 'filter', 'filter_geom'),
        'st_is_within_distance',
        `dist = ${v.dist || 1000}`,
      ),
  },
  {
    id: 'sel-nearest',
    label: 'Nearest N Features',
    description: 'Select the N closest features to a target geometry dataset.',
    fields: [SOURCE, dataset('target', 'Target Geometry (sf)', 'sf'), number('n', 'N features', '10', 1, 1)],
    // `st_union` makes one geometry of the whole target, so `st_distance` gives one distance per
    // source row, measured to the nearest part. `as.numeric` drops the units and the matrix shape
    // and leaves a plain vector to order by.
    expression(v, meta) {
      const source = dsRefL(v, meta, 'ds', 'data')
      const distance = `as.numeric(sf::st_distance(${source}, sf::st_union(${dsRefL(v, meta, 'target', 'target_geom')})))`
      // Inside the call, a column hides the dataset of its name; `!!` evaluates outside.
      const isHidden = meta.ds?.columns?.some(({ name }) => name === v.ds || name === v.target)
      // The `!!` stands before `as.numeric(...)` and so covers the whole distance. For a source
      // `roads` that has a column `roads`, the distance would otherwise be measured from that
      // column.
      return call(
        'dplyr::slice_min',
        source,
        (isHidden ? '!!' : '') + distance,
        `n = ${v.n || 10}`,
        'with_ties = FALSE',
      )
    },
  },
]

/**
 * The linearize option belongs to the spatial tools, whose references go through `dsRefL`. The
 * attribute tools use `dsRef`, which doesn't read it.
 */
export const SELECTION_CATEGORIES: readonly ToolCategory[] = [
  { id: 'attribute', label: 'Attribute', tools: attributeTools },
  { id: 'spatial', label: 'Spatial (sf)', tools: spatialTools.map(withLinearize) },
]

export const ALL_SELECTION_TOOLS = listTools(SELECTION_CATEGORIES)

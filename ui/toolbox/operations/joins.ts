/*
 * Builds the R code that joins or binds two datasets. An operation's expression takes the form
 * values and the dataset metadata and returns text; nothing is run here. The first table sets the
 * geometry: where both are sf layers, a join or a column bind drops the second's geometry, while a
 * row bind keeps it and fits it to the first.
 */
import { isSfColumn } from '@/core/column-types'
import { call } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { DatasetMeta, MetaByField, ToolOperation, ToolValues } from '../model'
import { column, dataset, output } from './fields'
import { dsRef, secondTable, shareCrs } from './r-text'

/**
 * Equal keys give the short form, `by = "code"`. Different ones give a named vector with the left
 * name first: `code` and `zip` become `by = c("code" = "zip")`. A blank key counts as `id`.
 */
function byArgument({ leftkey, rightkey }: ToolValues): string {
  if (leftkey && leftkey === rightkey) return `by = ${rStr(leftkey)}`
  return `by = c(${rStr(leftkey || 'id')} = ${rStr(rightkey || 'id')})`
}

/**
 * `kind` goes into the id, the dplyr function and the output suffix, so it has to be the prefix of
 * a dplyr join: `semi` gives `semi-join`, `dplyr::semi_join` and `_semi`.
 */
const joinTool = (kind: string, label: string, description: string): ToolOperation => ({
  id: `${kind}-join`,
  label,
  description,
  fields: [
    dataset('left', 'Left Dataset'),
    dataset('right', 'Right Dataset'),
    column('leftkey', 'Left Key Column', 'left'),
    column('rightkey', 'Right Key Column', 'right'),
    output(`_${kind}`, 'left'),
  ],
  expression: (v, meta) =>
    call(
      `dplyr::${kind}_join`,
      dsRef(v, meta, 'left', 'left_data'),
      secondTable(v, meta, 'left', 'right', 'right_data'),
      byArgument(v),
    ),
})

export const TWO_DATASETS = [dataset('ds1', 'Dataset 1'), dataset('ds2', 'Dataset 2')]

/** Nothing where there are several, or where R doesn't show it, as in a database. */
function geometryColumn({ columns = [] }: DatasetMeta): string | undefined {
  const [first, ...more] = columns.filter(({ type }) => isSfColumn(type))
  return more.length > 0 ? undefined : first?.name
}

/** A layer that goes under another takes its CRS and the name of its geometry column. */
function bindRows(values: ToolValues, meta: MetaByField): string {
  const [top, bottom] = [dsRef(values, meta, 'ds1', 'data1'), dsRef(values, meta, 'ds2', 'data2')]
  const { ds1, ds2 } = meta
  if (ds1?.cls !== 'sf' || ds2?.cls !== 'sf') return call('dplyr::bind_rows', top, bottom)
  // A null CRS leaves nothing to transform from or to. Otherwise `shareCrs` wants equal `EPSG:`
  // codes, so two equal CRS texts of another form are still transformed.
  const isPlaced = ds1.crs === null || ds2.crs === null || shareCrs(ds1, ds2)
  const placed = isPlaced ? bottom : `tervik_transform(${bottom}, sf::st_crs(${top}))`
  // Two unknown names are both undefined and would compare as equal. The first test sends them to
  // the renaming, which reads the name from the top layer in R.
  const isNamed = geometryColumn(ds1) !== undefined && geometryColumn(ds1) === geometryColumn(ds2)
  const fitted = isNamed ? placed : `sf::st_set_geometry(${placed}, attr(${top}, "sf_column"))`
  return call('dplyr::bind_rows', top, fitted)
}

export const joinsOps: readonly ToolOperation[] = [
  joinTool('inner', 'Inner Join', 'Keep rows with matching keys in both datasets.'),
  joinTool('left', 'Left Join', 'Keep all rows from the left dataset; add matching columns from the right.'),
  joinTool('right', 'Right Join', 'Keep all rows from the right dataset; add matching columns from the left.'),
  joinTool('full', 'Full Join', 'Keep all rows from both datasets.'),
  joinTool('anti', 'Anti Join', 'Keep rows from the left dataset that have NO match in the right.'),
  joinTool(
    'semi',
    'Semi Join',
    'Keep rows from the left dataset that have a match in the right, without duplicating columns.',
  ),
  {
    id: 'bind-rows',
    label: 'Bind Rows',
    description: 'Stack two datasets vertically (same columns).',
    fields: [...TWO_DATASETS, output('_appended', 'ds1')],
    expression: bindRows,
  },
  {
    id: 'bind-cols',
    label: 'Bind Columns',
    description: 'Merge two datasets side by side (same number of rows).',
    fields: [...TWO_DATASETS, output('_merged', 'ds1')],
    expression: (v, meta) =>
      call('dplyr::bind_cols', dsRef(v, meta, 'ds1', 'data1'), secondTable(v, meta, 'ds1', 'ds2', 'data2')),
  },
]

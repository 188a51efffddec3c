/*
 * Writes the R code of the everyday table tools, mostly as one dplyr call around the dataset's
 * reference. Tools that pick rows by position, chance or uniqueness first remove the grouping
 * through `ungrouped`, so that they act on the table as a whole. The exact shape of the `select`,
 * `rename` and `mutate` calls matters beyond R: the pipeline reads that text to predict the
 * columns for the next step.
 */
import { call } from '@/core/r/calls'
import { rName } from '@/core/r/code'
import { filterCode, sortKeys } from '../conditions'
import type { MetaByField, ToolOperation, ToolValues } from '../model'
import { CONDITIONS, column, columns, DS, IN_PLACE, number, output, select, text } from './fields'
import { dsRef, selectCols } from './r-text'

/**
 * Without keys whole rows are compared. With the key `id`, the rows (1, a) and (1, b) leave (1,
 * a), the first one found; `.keep_all` is what saves the other columns, as dplyr would return the
 * keys alone.
 */
export const distinctCode = (table: string, keys: string | undefined) =>
  call('dplyr::distinct', table, selectCols(keys) && `${selectCols(keys)}, .keep_all = TRUE`)

/** dplyr would take the rows of each group. */
function ungrouped(values: ToolValues, meta: MetaByField): string {
  const table = dsRef(values, meta)
  // Either sign is enough: the flag, or the class. A rowwise table counts as well, since each of
  // its rows acts as a group.
  const isGrouped = meta.ds?.isGrouped || ['grouped_df', 'rowwise_df'].includes(meta.ds?.cls ?? '')
  return isGrouped ? `dplyr::ungroup(${table})` : table
}

/**
 * The id is also the name of the R function that gets called and the suffix of the output, so
 * another id needs a matching R function.
 */
const endRows = (id: 'head' | 'tail', label: string, description: string): ToolOperation => ({
  id,
  label,
  description,
  fields: [DS, number('n', 'Rows (n)', '6', 1, 1), output(`_${id}`)],
  // `head` and `tail` count over the whole table even when it is grouped, so there is no need for
  // `ungrouped`.
  expression: (v, meta) => `${id}(${dsRef(v, meta)}, ${v.n || 6})`,
})

export const tableOps: readonly ToolOperation[] = [
  {
    id: 'filter-rows',
    label: 'Filter Rows',
    description: 'Keep rows matching one or more conditions.',
    fields: [DS, CONDITIONS, output('_filtered')],
    // The column types go along because the code of a condition depends on them.
    expression: (v, meta) => filterCode(dsRef(v, meta), v.conds, meta.ds?.columns),
  },
  {
    id: 'select-columns',
    label: 'Select Columns',
    description: 'Keep only the specified columns.',
    fields: [DS, columns('cols', 'Columns to Keep'), output('_sel')],
    expression: (v, meta) => `dplyr::select(${dsRef(v, meta)}, ${selectCols(v.cols)})`,
  },
  {
    id: 'remove-columns',
    label: 'Remove Columns',
    description: 'Drop the specified columns.',
    fields: [DS, columns('cols', 'Columns to Remove'), output('_dropped')],
    // The pipeline recognises a removal by the text `-c(`. Written in another way, the removed
    // columns would be predicted as the ones kept.
    expression: (v, meta) => `dplyr::select(${dsRef(v, meta)}, -c(${selectCols(v.cols)}))`,
  },
  {
    id: 'arrange',
    label: 'Sort / Arrange',
    description: 'Sort rows by one or more columns, each ascending or descending.',
    fields: [
      DS,
      { id: 'sortcols', label: 'Sort Columns', type: 'arrange-columns', datasetField: 'ds' },
      output('_sorted'),
    ],
    // Earlier keys weigh more; a later one decides between rows that tie on those before it.
    expression: (v, meta) => call('dplyr::arrange', dsRef(v, meta), ...sortKeys(v.sortcols)),
  },
  {
    id: 'rename-column',
    label: 'Rename Column',
    description: 'Rename one column to a new name.',
    fields: [DS, column('old', 'Column to Rename'), text('new', 'New Name', 'new_column_name'), IN_PLACE],
    // dplyr wants the new name on the left and the old on the right, and the pipeline's prediction
    // reads them in that order.
    expression: (v, meta) =>
      `dplyr::rename(${dsRef(v, meta)}, ${rName(v.new || 'new_col')} = ${rName(v.old || 'col')})`,
  },
  {
    id: 'mutate',
    label: 'Add / Mutate Column',
    description: 'Create a new column using an R expression.',
    fields: [DS, text('colname', 'New Column Name', 'new_col'), text('expr', 'Expression', 'col_a + col_b'), IN_PLACE],
    // The expression goes in as R code, unquoted, so text values need their own quotes. Left
    // blank, it makes a column of NA.
    expression: (v, meta) => `dplyr::mutate(${dsRef(v, meta)}, ${rName(v.colname || 'new_col')} = ${v.expr || 'NA'})`,
  },
  {
    id: 'distinct',
    label: 'Remove Duplicates',
    description: 'Remove duplicate rows, optionally based on specific columns.',
    fields: [DS, columns('cols', 'Key Columns (optional)'), output('_distinct')],
    expression: (v, meta) => distinctCode(ungrouped(v, meta), v.cols),
  },
  {
    id: 'slice',
    label: 'Slice Rows',
    description: 'Select rows by position (from–to, 1-based).',
    fields: [DS, number('from', 'From Row', '1', 1, 1), number('to', 'To Row', '10', 1, 1), output('_slice')],
    // Both ends count: 3 and 5 give `3:5`, three rows. Positions past the last row are ignored by
    // `slice`.
    expression: (v, meta) => `dplyr::slice(${ungrouped(v, meta)}, ${v.from || 1}:${v.to || 10})`,
  },
  {
    id: 'sample-rows',
    label: 'Sample Rows',
    description: 'Randomly sample rows by count or fraction.',
    fields: [
      DS,
      select('type', 'Sample Type', { n: 'Count (n)', frac: 'Fraction (0–1)' }),
      number('val', 'Value', '100', 0, 1),
      output('_sample'),
    ],
    // A fraction becomes `prop`, 0.1 if blank, and anything else a count, 100 if blank. A count
    // above the number of rows returns them all, in random order.
    expression: (v, meta) =>
      call(
        'dplyr::slice_sample',
        ungrouped(v, meta),
        v.type === 'frac' ? `prop = ${v.val || 0.1}` : `n = ${v.val || 100}`,
      ),
  },
  endRows('head', 'Head', 'Return the first n rows.'),
  endRows('tail', 'Tail', 'Return the last n rows.'),
]

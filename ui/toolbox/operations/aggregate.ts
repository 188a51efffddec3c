import { isSfColumn } from '@/core/column-types'
import type { ColumnDescriptor } from '@/core/pickers/columns'
import { tallCall } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import type { ToolOperation } from '../model'
import { column, columns, DS, output, select, text } from './fields'
import { cols, dsRef, selectCols } from './r-text'

/**
 * The keys are written into the code as R function names, apart from `n`, which takes no column
 * and is handled separately. The form starts on the first, `sum`.
 */
const FUNCTIONS = { sum: 'Sum', mean: 'Mean', n: 'Count (n)', min: 'Min', max: 'Max', sd: 'Std Dev', median: 'Median' }

/** One row for each value of `group`. A layer keeps its geometry. */
const perGroup = (columns: readonly ColumnDescriptor[], group: string | undefined, result: ColumnDescriptor) => [
  ...columns.filter(({ name }) => name === group),
  result,
  ...columns.filter(({ type }) => isSfColumn(type)),
]

/**
 * A field that isn't set may be passed as undefined or as an empty text; neither equals the name
 * of an ordinary column, so nothing is dropped for it.
 */
const without = (columns: readonly ColumnDescriptor[], ...names: (string | undefined)[]) =>
  columns.filter(({ name }) => !names.includes(name))

export const aggregateOps: readonly ToolOperation[] = [
  {
    id: 'group-summarize',
    label: 'Group & Summarize',
    description: 'Group rows by a column and compute an aggregate statistic.',
    fields: [
      DS,
      column('groupcol', 'Group By Column'),
      column('aggcol', 'Aggregate Column'),
      select('fn', 'Function', FUNCTIONS),
      text('newcol', 'Result Column Name', 'result', 'value'),
      output('_summary'),
    ],
    // Three steps joined by the pipe: the dataset, the grouping, the summary. `.groups = "drop"`
    // makes the result ungrouped, so later steps don't work by group unasked.
    expression(v, meta) {
      // Choosing `mean` gives `mean(…, na.rm = TRUE)` on the aggregate column, which skips missing
      // values. `n` counts rows, missing values included, and ignores the aggregate column.
      const aggregate = v.fn === 'n' ? 'dplyr::n()' : `${v.fn || 'sum'}(${rName(v.aggcol || 'col')}, na.rm = TRUE)`
      return [
        dsRef(v, meta),
        `dplyr::group_by(${rName(v.groupcol || 'group')})`,
        `dplyr::summarize(${rName(v.newcol || 'value')} = ${aggregate}, .groups = "drop")`,
      ].join(' |>\n  ')
    },
    // The type is left unknown, since it depends on both the function and the column: `min` of a
    // text is a text, its `n` an integer.
    columnsAfter: (columns, v) => perGroup(columns, v.groupcol, { name: v.newcol || 'value', type: 'unknown' }),
  },
  {
    id: 'count',
    label: 'Count',
    description: 'Count the number of rows per group.',
    fields: [DS, column('col', 'Column'), output('_count')],
    expression: (v, meta) => `dplyr::count(${dsRef(v, meta)}, ${rName(v.col || 'col')})`,
    // dplyr names its count `n`, but calls it `nn` when the column counted by is itself named `n`.
    columnsAfter: (columns, v) => perGroup(columns, v.col, { name: v.col === 'n' ? 'nn' : 'n', type: 'integer' }),
  },
  {
    id: 'pivot-wider',
    label: 'Pivot Wider',
    description: 'Spread rows into columns (long → wide format).',
    fields: [
      DS,
      column('names_from', 'Names From Column'),
      column('values_from', 'Values From Column'),
      output('_wide'),
    ],
    // As strings, since sf's method can't take bare names.
    expression: (v, meta) =>
      tallCall(
        'tidyr::pivot_wider',
        dsRef(v, meta),
        `names_from = ${rStr(v.names_from || 'name')}`,
        `values_from = ${rStr(v.values_from || 'value')}`,
      ),
    // The new columns are named by values, which only R knows.
    columnsAfter: (columns, v) => without(columns, v.names_from, v.values_from),
  },
  {
    id: 'pivot-longer',
    label: 'Pivot Longer',
    description: 'Gather columns into rows (wide → long format).',
    fields: [
      DS,
      columns('cols', 'Columns to Pivot'),
      text('names_to', 'Names To', 'name', 'name'),
      text('values_to', 'Values To', 'value', 'value'),
      output('_long'),
    ],
    // The picked columns go in bare inside `c()`, while the two new names are quoted strings.
    expression: (v, meta) =>
      tallCall(
        'tidyr::pivot_longer',
        dsRef(v, meta),
        `cols = c(${selectCols(v.cols)})`,
        `names_to = ${rStr(v.names_to || 'name')}`,
        `values_to = ${rStr(v.values_to || 'value')}`,
      ),
    // With columns id, a and b, of which a and b are picked, the result has id, name and value.
    // The old column names become texts; the type of the values depends on what was gathered.
    columnsAfter: (columns, v) => [
      ...without(columns, ...cols(v.cols)),
      { name: v.names_to || 'name', type: 'character' },
      { name: v.values_to || 'value', type: 'unknown' },
    ],
  },
  {
    id: 'freq-table',
    label: 'Frequency Table',
    description: 'Compute a frequency table for a column.',
    fields: [DS, column('col', 'Column'), output('_freq', 'col')],
    // The output name derives from the column, not the dataset: for a column `species` it suggests
    // `species_freq`.
    expression: (v, meta) => `as.data.frame(table(${dsRef(v, meta)}$${rName(v.col || 'col')}))`,
    // `table()` gets an expression rather than a bare variable, so its dimension has no name and
    // as.data.frame calls the column Var1, whichever column was counted.
    columnsAfter: () => [
      { name: 'Var1', type: 'factor' },
      { name: 'Freq', type: 'integer' },
    ],
  },
]

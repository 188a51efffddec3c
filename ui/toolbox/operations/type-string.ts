/*
 * Writes the R code of the tools that change a column's type or its text, and of those that fill,
 * combine, filter by or split columns. Tools that rewrite a column in place go through `changing`,
 * which puts the new value back under the same name. The cast has two forms: a guarded conversion,
 * and a plain one that comes with an R condition proving that both give the same table. Splitting
 * refuses names that are taken and tells the pipeline which columns it leaves.
 */
import { isNumberColumn } from '@/core/column-types'
import { call, rStrings, tallCall } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import { conversion, plainConversion } from '@/core/r/conversion'
import type { MetaByField, ToolOperation, ToolValues } from '../model'
import { column, DS, IN_PLACE, output, select, text } from './fields'
import { cols, dsRef } from './r-text'

const COL = column('col', 'Column')
/**
 * Returns the name as R code, quoted where R needs it, so it can be written into a call but not
 * compared with the names in the metadata.
 */
const colOf = (values: ToolValues) => rName(values.col || 'col')

/**
 * The keys are the type names handed to the conversion, and `isTargetType` admits a form value by
 * them. The texts are just for the list.
 */
const TARGET_TYPES = {
  character: 'Character (text)',
  numeric: 'Numeric',
  integer: 'Integer',
  logical: 'Logical',
  factor: 'Factor',
  Date: 'Date',
  POSIXct: 'DateTime (POSIXct)',
}
const isTargetType = (type: string): type is keyof typeof TARGET_TYPES => type in TARGET_TYPES

/**
 * `column` must already be R code. Since the name on the left is the one being read, the old
 * values are replaced.
 */
const mutated = (data: string, column: string, value: string) => `dplyr::mutate(${data}, ${column} = ${value})`

/** The code of a tool that gives its column new values. */
const changing =
  (change: (col: string, values: ToolValues, meta: MetaByField) => string) => (values: ToolValues, meta: MetaByField) =>
    mutated(dsRef(values, meta), colOf(values), change(colOf(values), values, meta))

/** The column that is cast, and its new type. */
function castOf({ col: name = '', totype = '' }: ToolValues, { ds }: MetaByField) {
  // A name that the metadata doesn't list gets the type "unknown", so the conversion can't count
  // on a type. With no name at all it is treated as text.
  const from = ds?.columns?.find((known) => known.name === name) ?? { type: name ? 'unknown' : 'character' }
  // A blank or unlisted target falls back to character.
  return { from, to: isTargetType(totype) ? totype : ('character' as const) }
}

/** What takes the place of values that R can't read. Where the old ones go, none may become NA. */
const unreadable = ({ ds = '', out = '' }: ToolValues) => ([ds, rName(ds)].includes(out.trim()) ? undefined : 'NA')

/** One character is meant as it is, even "." or "|"; a longer separator is a pattern. */
const separatorPattern = (separator: string) => separator.replace(/^[.\\|()[\]{}^$*+?]$/, '\\$&')

/** tidyr would replace a column of that name in silence, such as the parts of the split before. */
function partNames({ col, into }: ToolValues, { ds }: MetaByField): string[] {
  // `columnsAfter` of the splitting tool repeats this default; if one changes, the prediction no
  // longer fits the code.
  const names = cols(into || 'part1, part2')
  // The split column itself is exempt, because `separate` removes it. So `a` may be split into `a`
  // and `b`, but not into `b` and `c` when a `c` exists.
  const taken = ds?.columns?.find(({ name }) => name !== col && names.includes(name))
  if (taken) throw new Error(`There is a column ${rName(taken.name)} already. Give the new columns other names.`)
  return names
}

export const typeStringOps: readonly ToolOperation[] = [
  {
    id: 'cast-type',
    label: 'Cast Column Type',
    description: 'Convert a column to a different data type.',
    fields: [DS, COL, select('totype', 'Target Type', TARGET_TYPES), IN_PLACE],
    expression: changing((col, v, meta) => {
      // The type a column has now decides how it is converted: a factor's labels, for example,
      // need other code than text does.
      const { from, to } = castOf(v, meta)
      return conversion(col, from, to, unreadable(v))
    }),
    // Offers shorter code with a condition to be tested in R, or undefined when there is none to
    // offer.
    plainly(v, meta, whole) {
      // Takes its parts from the same helpers as `expression`, so both forms speak of the same
      // column and types.
      const [data, col, { from, to }] = [dsRef(v, meta), colOf(v), castOf(v, meta)]
      const plain = plainConversion(col, from, to, meta.ds?.totalRows)
      // Of some rows alone R may read dates otherwise.
      if (!plain || meta.ds !== whole.ds) return undefined
      // Tells how the result is compared: for numbers the guarded form may turn unreadable values
      // into NA, for other types it gets no such leave.
      const isNumber = isNumberColumn(to)
      // Only of numbers does R itself say that some became NA.
      const guarded = conversion(col, from, to, isNumber ? unreadable(v) : undefined)
      // Each group would tell anew how many values lost decimals. Dates R may read otherwise in a group.
      const tried = isNumber ? `dplyr::ungroup(${data})` : data
      // The two tables differ in nothing but the conversion, so any difference comes from a value
      // the plain form treats otherwise.
      const results = [plain, guarded].map((value) => mutated(tried, col, value))
      // The code itself keeps `data` with its groups; the ungrouped table serves the comparison
      // alone.
      return { expression: mutated(data, col, plain), condition: call('identical', ...results) }
    },
  },
  {
    id: 'str-replace',
    label: 'String Replace',
    description: 'Replace a pattern in a text column.',
    fields: [
      DS,
      COL,
      text('pattern', 'Pattern', 'pattern to find'),
      text('replacement', 'Replacement', 'replacement text'),
      IN_PLACE,
    ],
    expression: changing((col, v) => `gsub(${rStr(v.pattern ?? '')}, ${rStr(v.replacement ?? '')}, ${col})`),
  },
  {
    id: 'str-case',
    label: 'To Upper / Lower',
    description: 'Convert a text column to upper or lower case.',
    fields: [DS, COL, select('dir', 'Direction', { upper: 'UPPER CASE', lower: 'lower case' }), IN_PLACE],
    expression: changing((col, v) => `${v.dir === 'lower' ? 'tolower' : 'toupper'}(${col})`),
  },
  {
    id: 'trim-ws',
    label: 'Trim Whitespace',
    description: 'Remove leading/trailing whitespace from a text column.',
    fields: [
      DS,
      COL,
      select('which', 'Which Side', { both: 'Both', left: 'Left only', right: 'Right only' }),
      IN_PLACE,
    ],
    expression: changing((col, v) => `trimws(${col}, which = ${rStr(v.which || 'both')})`),
  },
  {
    id: 'fill-na',
    label: 'Fill NA Values',
    description: 'Replace NA values in a column with a specified value.',
    fields: [DS, COL, text('val', 'Fill Value', '0 or "unknown"'), IN_PLACE],
    // The fill value is R code: 0 is a number, and text needs quotes, as in "unknown". Left blank,
    // NA replaces NA and nothing changes.
    expression: (v, meta) => `tidyr::replace_na(${dsRef(v, meta)}, list(${colOf(v)} = ${v.val || 'NA'}))`,
  },
  {
    id: 'coalesce',
    label: 'Coalesce Columns',
    description: 'Combine two columns, using the second as a fallback for NAs.',
    fields: [
      DS,
      column('primary', 'Primary Column'),
      column('fallback', 'Fallback Column'),
      text('newcol', 'New Column Name', 'combined', 'combined'),
      IN_PLACE,
    ],
    expression(v, meta) {
      // Works row by row: a primary of 1, NA and a fallback of 9, 2 give 1, 2. The fallback counts
      // just where the primary is NA, and both columns need compatible types.
      const combined = `dplyr::coalesce(${rName(v.primary || 'col1')}, ${rName(v.fallback || 'col2')})`
      return `dplyr::mutate(${dsRef(v, meta)}, ${rName(v.newcol || 'combined')} = ${combined})`
    },
  },
  {
    id: 'str-detect-filter',
    label: 'Filter by Pattern',
    description: 'Keep rows where a text column matches a pattern (regex).',
    fields: [DS, COL, text('pattern', 'Pattern (regex)', 'e.g. ^New'), output('_filtered')],
    // For an NA in the column the test gives NA as well, and `filter` drops such rows along with
    // those that don't match.
    expression: (v, meta) =>
      `dplyr::filter(${dsRef(v, meta)}, stringr::str_detect(${colOf(v)}, ${rStr(v.pattern ?? '')}))`,
  },
  {
    id: 'separate',
    label: 'Separate Column',
    description: 'Split one column into multiple columns by a separator.',
    fields: [
      DS,
      column('col', 'Column to Split'),
      text('into', 'New Column Names (comma separated)', 'part1, part2'),
      text('sep', 'Separator', ',', ','),
      IN_PLACE,
    ],
    // With two names, "a,b,c" becomes "a" and "b,c": `merge` leaves the surplus in the last part
    // instead of dropping it. A single "." is escaped first, as it would otherwise match any
    // character.
    expression: (v, meta) =>
      tallCall(
        'tidyr::separate',
        dsRef(v, meta),
        `col = ${colOf(v)}`,
        `into = ${rStrings(partNames(v, meta))}`,
        `sep = ${rStr(separatorPattern(v.sep || ','))}`,
        'extra = "merge"',
      ),
    // `flatMap` puts the parts where the split column stood, so x, col, y becomes x, part1, part2,
    // y. They are text, since `separate` doesn't convert them unless told to.
    columnsAfter: (columns, { col, into }) =>
      columns.flatMap((column) =>
        column.name === col ? cols(into || 'part1, part2').map((name) => ({ name, type: 'character' })) : column,
      ),
  },
]

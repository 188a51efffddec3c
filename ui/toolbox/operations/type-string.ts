import { rStrings, tallCall } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import { conversion, plainConversion } from '@/core/r/conversion'
import type { MetaByField, ToolOperation, ToolValues } from '../model'
import { column, DS, IN_PLACE, output, select, text } from './fields'
import { cols, dsRef } from './r-text'

const COL = column('col', 'Column')
const colOf = (values: ToolValues) => rName(values.col || 'col')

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

/** The code of a tool that gives its column new values. */
const changing =
  (change: (col: string, values: ToolValues, meta: MetaByField) => string) => (values: ToolValues, meta: MetaByField) =>
    `dplyr::mutate(${dsRef(values, meta)}, ${colOf(values)} = ${change(colOf(values), values, meta)})`

const castingWith = (convert: typeof conversion) =>
  changing((col, { col: name = '', totype = '' }, { ds }) => {
    const from = ds?.columns?.find((known) => known.name === name) ?? { type: name ? 'unknown' : 'character' }
    return convert(col, from, isTargetType(totype) ? totype : 'character')
  })

/** Whether the old values go. Then none may become NA. */
const isInPlace = ({ ds = '', out = '' }: ToolValues) => [ds, rName(ds)].includes(out.trim())

const guardedCast = (v: ToolValues, meta: MetaByField) =>
  castingWith((column, from, to) => conversion(column, from, to, isInPlace(v) ? undefined : 'NA'))(v, meta)

/** One character is meant as it is, even "." or "|"; a longer separator is a pattern. */
const separatorPattern = (separator: string) => separator.replace(/^[.\\|()[\]{}^$*+?]$/, '\\$&')

/** tidyr would replace a column of that name in silence, such as the parts of the split before. */
function partNames({ col, into }: ToolValues, { ds }: MetaByField): string[] {
  const names = cols(into || 'part1, part2')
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
    expression: guardedCast,
    plainly(v, meta, whole) {
      // Of some rows alone R may read dates otherwise.
      if (meta.ds !== whole.ds) return undefined
      const expression = castingWith((column, from, to) => plainConversion(column, from, to, meta.ds?.rows))(v, meta)
      // Only of numbers does R itself say that some became NA.
      const judge = ['numeric', 'integer'].includes(v.totype ?? '') ? guardedCast : castingWith(conversion)
      const guarded = judge(v, meta)
      return expression === guarded ? undefined : { expression, condition: `identical(${expression}, ${guarded})` }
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
      const combined = `dplyr::coalesce(${rName(v.primary || 'col1')}, ${rName(v.fallback || 'col2')})`
      return `dplyr::mutate(${dsRef(v, meta)}, ${rName(v.newcol || 'combined')} = ${combined})`
    },
  },
  {
    id: 'str-detect-filter',
    label: 'Filter by Pattern',
    description: 'Keep rows where a text column matches a pattern (regex).',
    fields: [DS, COL, text('pattern', 'Pattern (regex)', 'e.g. ^New'), output('_filtered')],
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
    expression: (v, meta) =>
      tallCall(
        'tidyr::separate',
        dsRef(v, meta),
        `col = ${colOf(v)}`,
        `into = ${rStrings(partNames(v, meta))}`,
        `sep = ${rStr(separatorPattern(v.sep || ','))}`,
        'extra = "merge"',
      ),
    columnsAfter: (columns, { col, into }) =>
      columns.flatMap((column) =>
        column.name === col ? cols(into || 'part1, part2').map((name) => ({ name, type: 'character' })) : column,
      ),
  },
]

/*
 * Covers the tools for plain tables: filters, column changes, joins, reshaping and text. Each case
 * spreads a shared source object into its form values and states an R condition on `out`, or a
 * pattern for the error. Many expected results are fixed numbers or vectors, and others are worked
 * out in base R from the same source, such as `order` for sorting or `tapply` for a grouped mean.
 * Column names with spaces, quotes, commas or backslashes appear on purpose in the forms, so
 * changes to quoting show up here.
 */
import { joinCols } from '../operations/r-text'
import { type Case, conds, where } from './case'

const mt = { ds: 'mt' }
/**
 * Four rows with ids 1 to 4. The expected results rely on its gaps: `a` is missing in rows 2 and
 * 4, and `zip` in row 4, so a typed `NA` has to match the missing value.
 */
const people = { ds: 'people' }
/**
 * Some column names here contain a comma or a quote, so lists of them go through `joinCols`
 * instead of being typed out. Comparing `day` with `2021` must fail, because it is not a full
 * date.
 */
const visits = { ds: 'visits' }
/**
 * This is the third column of `people`, which is why the checks read `out[[3]]`. Row 2 holds
 * `bob7`, so replacing `(\d)` with `<\1>` gives `bob<7>`.
 */
const name = { ...people, col: 'full name' }
/**
 * Identifies the surviving rows by id, in order and with repeats, but says nothing about the other
 * columns. An empty list becomes `c()`, which is NULL in R and stands for no rows left.
 */
const ids = (list: string) => `near(out$id, c(${list}))`
/**
 * Owners 1, 1, 3 and 9 meet ids 1 to 4. Id 1 therefore appears twice in an inner join, 2 and 4
 * have no pet, and 9 turns up only in right and full joins. The semi join must keep id 1 once and
 * add no columns.
 */
const join = { left: 'people', right: 'pets', leftkey: 'id', rightkey: 'owner' }
/**
 * Takes the conditions as text rather than as objects, so that broken JSON can be tried too: `[`
 * must keep all four rows.
 */
const filter = (text: string, kept: string): Case => ['filter-rows', { ...people, conds: text }, ids(kept)]

/**
 * The two filters with three conditions fix how conditions combine. An entry without a column is
 * ignored, and AND binds tighter than OR: id 1, or id 2 with `a` missing, gives rows 1 and 2,
 * whereas reading from left to right would lose row 1. Slices and samples of `grouped` count over
 * the whole table, not within each group. For `separate`, a lone `.` or `|` is a literal character
 * and splits once, so the rest stays `d.e`, while `[ob]+` works as a pattern. A fraction of 0.25
 * keeps 8 of the 32 rows.
 */
export const TABLE_CASES: Case[] = [
  filter(where('zip', '==', '01234'), '1'),
  filter(where('zip', '%in%', '01234, TRUE,, NA'), '1, 3, 4'),
  filter(where('zip', '==', 'NA'), '4'),
  filter(where('a', '!=', ' NA '), '1, 3'),
  filter(where('size', '!=', '10'), '2, 4'),
  filter(where('id', 'startsWith', '2'), '2'),
  filter(where('size', 'endsWith', '30'), '4'),
  filter(where('size', 'nchar_gt', '1'), '1:4'),
  filter(where('full name', 'grepl', '\\d'), '2'),
  filter(where('full name', 'grepl_i', '^c'), '3'),
  filter(where('full name', '==', '"); stop("'), ''),
  filter(where('a', 'is.finite'), '1, 3'),
  filter(conds({ col: 'a', op: '<', rhsType: 'column', rhsCol: 'b' }), '1'),
  filter(conds({ col: 'id', op: '>', rhsVal: '1' }, {}, { col: 'a', op: 'is.na' }), '2, 4'),
  filter(
    conds({ col: 'id', rhsVal: '1' }, { col: 'id', rhsVal: '2', joinOp: 'OR' }, { col: 'a', op: 'is.na' }),
    '1, 2',
  ),
  filter('[', '1:4'),
  filter(where('size', '>', '15'), '2, 4'),
  ['filter-rows', { ...visits, conds: where('day', '%in%', '2020-01-01, 2020-01-03') }, ids('1, 3')],
  ['filter-rows', { ...visits, conds: where('at', '>=', '2020-01-02 04:00') }, ids('2, 3')],
  ['filter-rows', { ...visits, conds: where('day', '>', '2021') }, /a date like/],
  ['filter-rows', { ds: 'my data', conds: where('cyl', '==', '6') }, 'nrow(out) == 7'],
  ['filter-rows', { ds: 'lst$cars', conds: where('cyl', '==', '8') }, 'nrow(out) == 14'],
  [
    'filter-rows',
    { ds: 'stored', conds: where('k', '==', 'a') },
    'identical(names(out), c("k", "n")) && nrow(out) == 2',
  ],
  ['select-columns', { ...people, cols: 'full name, id' }, 'identical(out, people[c(3, 1)])'],
  ['select-columns', { ...visits, cols: joinCols(['fee, net', ' "x"', 'id']) }, 'identical(out, visits[c(4, 5, 1)])'],
  ['remove-columns', { ...people, cols: 'full name, id' }, 'identical(out, people[-c(3, 1)])'],
  [
    'arrange',
    { ...mt, sortcols: '[{"col":"cyl","dir":"desc"},{"col":""},{"col":"wt"}]' },
    'identical(out$wt, mt$wt[order(-mt$cyl, mt$wt)])',
  ],
  ['rename-column', { ...people, old: 'full name', new: 'a`b\\' }, 'identical(out[["a`b\\\\"]], people[[3]])'],
  ['mutate', { ds: 'pop', colname: 'a share', expr: 'pop / sum(pop)' }, 'identical(out[["a share"]], c(0.25, 0.75))'],
  ['distinct', { ...mt, cols: 'cyl' }, 'identical(out$mpg, c(21, 22.8, 18.7)) && ncol(out) == 11'],
  ['distinct', { ds: 'stored' }, 'nrow(out) == 2'],
  ['slice', { ...mt, from: '3', to: '4' }, 'identical(out$mpg, c(22.8, 21.4))'],
  ['slice', { ds: 'lazy', from: '2', to: '3' }, 'identical(out$value, 2:3)'],
  ['slice', { ds: 'grouped', from: '3', to: '4' }, 'identical(out$mpg, c(22.8, 21.4))'],
  [
    'slice',
    { ds: 'grouped_nc', from: '2', to: '3' },
    'inherits(out, "sf") && identical(out$NAME, c("Alleghany", "Surry"))',
  ],
  ['sample-rows', { ds: 'grouped', val: '5' }, 'nrow(out) == 5'],
  ['distinct', { ds: 'grouped', cols: 'am' }, 'nrow(out) == 2'],
  ['sample-rows', { ...mt, val: '5' }, 'nrow(out) == 5 && all(out$qsec %in% mt$qsec)'],
  ['sample-rows', { ...mt, type: 'frac', val: '0.25' }, 'nrow(out) == 8'],
  ['head', { ds: 'hidden' }, 'identical(out, mtcars[1:4, ])'],
  ['tail', { ds: 'lazy', n: '1' }, 'identical(out$value, 4L)'],

  ['inner-join', join, ids('1, 1, 3')],
  ['left-join', join, 'identical(out$pet, c("cat", "dog", NA, "eel", NA))'],
  ['right-join', join, ids('1, 1, 3, 9')],
  ['full-join', join, ids('1, 1, 2, 3, 4, 9')],
  ['anti-join', join, ids('2, 4')],
  ['semi-join', join, `${ids('1, 3')} && ncol(out) == ncol(people)`],
  [
    'left-join',
    { left: 'squares', right: 'strips', leftkey: 'id', rightkey: 'id' },
    'near(out$n, c(10, 20)) && near(ha(out), c(8, 8))',
  ],
  ['inner-join', { left: 'people', right: 'lazy' }, 'identical(out$value, 1:4)'],
  ['bind-rows', { ds1: 'long', ds2: 'lazy' }, 'identical(out$value, c(1:4, 1:4))'],
  ['bind-rows', { ds1: 'strips', ds2: 'squares_deg' }, 'near(ha(out), c(4, 2, 8, 8)) && !"geometry" %in% names(out)'],
  ['bind-rows', { ds1: 'nowhere', ds2: 'nowhere' }, 'inherits(out, "sf") && nrow(out) == 2'],
  ['bind-cols', { ds1: 'squares', ds2: 'mixed' }, 'near(ha(out), c(8, 8)) && ncol(out) == 3'],
  ['bind-cols', { ds1: 'pets', ds2: 'lazy' }, 'identical(names(out), c(names(pets), names(long)))'],

  [
    'group-summarize',
    { ...mt, groupcol: 'cyl', aggcol: 'hp', fn: 'mean' },
    'near(out$value, tapply(mt$hp, mt$cyl, mean))',
  ],
  ['group-summarize', { ...mt, groupcol: 'am', fn: 'n', newcol: 'how many' }, 'near(out[["how many"]], c(19, 13))'],
  ['count', { ...mt, col: 'cyl' }, 'near(out$n, c(11, 7, 14))'],
  [
    'pivot-wider',
    { ds: 'long', names_from: 'key', values_from: 'value' },
    'near(out$x, c(1, 3)) && near(out$y, c(2, 4))',
  ],
  [
    'pivot-wider',
    { ds: 'long_sf', names_from: 'key', values_from: 'value' },
    'inherits(out, "sf") && near(out$y, c(2, 4))',
  ],
  [
    'pivot-longer',
    { ...people, cols: 'a, b', values_to: 'a "v"' },
    `identical(out[['a "v"']], c(rbind(people$a, people$b)))`,
  ],
  ['freq-table', { ...mt, col: 'gear' }, 'near(out$Freq, c(15, 12, 5))'],

  ['cast-type', { ...people, col: 'size', totype: 'numeric' }, 'identical(out$size, c(10, 20, 10, 30))'],
  ['cast-type', { ...people, col: 'when', totype: 'Date' }, 'all(format(out$when) == "2020-01-02")'],
  ['cast-type', { ...people, col: 'day', totype: 'Date' }, /four-digit year/],
  ['cast-type', { ...people, col: 'day', totype: 'POSIXct' }, /four-digit year/],
  ['cast-type', { ds: 'nc', col: 'geometry', totype: 'numeric' }, /Cannot convert a geometry/],
  ['str-replace', { ...name, pattern: '(\\d)', replacement: '<\\1>' }, 'out[[3]][2] == "bob<7>"'],
  ['str-case', name, 'out[[3]][2] == "BOB7"'],
  ['trim-ws', { ...name, which: 'left' }, 'out[[3]][1] == "Ann "'],
  ['fill-na', { ...people, col: 'zip', val: '"none"' }, 'out$zip[4] == "none"'],
  ['coalesce', { ...people, primary: 'a', fallback: 'b' }, 'identical(out$combined, c(1, 8, 3, NA))'],
  ['str-detect-filter', { ...name, pattern: '\\d$' }, ids('2')],
  ['separate', { ...name, sep: '.' }, 'out$part1[3] == "Cy" && out$part2[3] == "d.e"'],
  ['separate', { ...name, sep: '|', into: 'p,, q r' }, 'out[["q r"]][4] == "x"'],
  ['separate', { ...name, into: 'full name, zip' }, /column zip already/],
  ['separate', { ...name, sep: '[ob]+' }, 'out$part2[2] == "7"'],
]

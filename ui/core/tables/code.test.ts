/** The generated code, judged by R itself: every case builds an object, runs the code and looks at the result. */
import { fileURLToPath } from 'node:url'
import { beforeAll, describe, expect, test } from 'vitest'
import { currentPackages, runR } from '../../../tests/support/r'
import { rStr } from '../r/code'
import { type ColumnForm, emptyColumnForm, matrixColumnCode, newColumn, vectorConversion } from './add-column-code'
import { matrixCellCode, tableCellCode, vectorCellCode } from './cell-code'
import { changeTypeCode, deleteColumnCode, renameColumnCode, reorderColumnsCode } from './column-code'
import { appendRowCode, deleteRowCode, deleteRowsCode, moveRowCode } from './row-code'
import type { TableShape } from './table-shape'

const FUNCTIONS = fileURLToPath(new URL('../../../r/functions.R', import.meta.url))

/** `make` is the R value of `x`; `columns` reads "name:type" or "name:type:storage". */
function table(make: string, classes: string, columns: string, more: Partial<TableShape> = {}) {
  const shape: TableShape = {
    path: 'x',
    classes: `${classes} data.frame`.trim().split(' '),
    columns: columns.split(', ').map((column) => {
      const [name = '', type = '', storage] = column.split(':')
      return { name, type, storage }
    }),
    sfColumn: classes.startsWith('sf') ? 'geom' : null,
    totalRows: 3,
    ...more,
  }
  return { make, ...shape }
}

const PLAIN = 'n = c(1.5, 2, 3), f = factor(c(10, 20, 10)), `a b` = c("p", "q", "r")'
const PLAIN_COLUMNS = 'n:numeric, f:factor, a b:character'
const frame = table(`data.frame(${PLAIN}, check.names = FALSE)`, '', PLAIN_COLUMNS)
const tibble = table(`tibble::tibble(${PLAIN})`, 'tbl_df', PLAIN_COLUMNS)
const dataTable = table(`data.table::data.table(${PLAIN})`, 'data.table', PLAIN_COLUMNS)

const TWINS = 'a = 1:3, a = 4:6, b = 7:9, check.names = FALSE'
const twins = table(`data.frame(${TWINS})`, '', 'a:integer, a:integer, b:integer')
const twinsTable = table(`data.table::data.table(${TWINS})`, 'data.table', 'a:integer, a:integer, b:integer')

const POINTS =
  'sf::st_sf(id = 1:3, geom = sf::st_as_sfc(c("POINT (0.1234567890123 1)", "POINT (2 3)", "POINT (4 5)"), 4326))'
const POINT_COLUMNS = 'id:integer, geom:sfc_POINT'
const points = table(POINTS, 'sf', POINT_COLUMNS)
const sfDataTable = table(`sf::st_as_sf(data.table::as.data.table(${POINTS}))`, 'sf data.table', POINT_COLUMNS)
const twoGeometries = table(`{ p <- ${POINTS}; p$more <- p$geom; p }`, 'sf', `${POINT_COLUMNS}, more:sfc_POINT`)
const GEOS = 'g = geos::as_geos_geometry(c("POINT (0 1)", "POINT (2 3)", "POINT (4 5)"))'
const times = table(
  'data.frame(d = as.Date("2020-01-01") + 0:2, t = as.POSIXct("2020-01-01", tz = "Asia/Tokyo") + 0:2, o = ordered(1:3))',
  '',
  'd:Date, t:POSIXct, o:ordered',
)

const add = (shape: TableShape, form: Partial<ColumnForm>) =>
  newColumn(shape, { ...emptyColumnForm('4326'), ...form }).code

/** What the case is about, the object, the code, and an R condition on `x`, with `was` as it stood before. */
type Case = [title: string, object: { make: string }, code: string, check: string]

const forEachKind = ([frame, tibble, dataTable] as const).flatMap((x): Case[] => {
  const cases: Case[] = [
    ['number', x, tableCellCode(x, 1, 0, { text: '1/4' }), 'identical(x$n, c(1.5, 0.25, 3))'],
    ['awkward text', x, tableCellCode(x, 0, 2, { text: 'a"); b\\' }), `x[["a b"]][1] == 'a"); b\\\\'`],
    ['emptied text', x, tableCellCode(x, 0, 2, { text: '' }), 'identical(x[["a b"]], c(NA, "q", "r"))'],
    ['known level', x, tableCellCode(x, 0, 1, { text: '20', seen: true }), 'identical(x$f, factor(c(20, 20, 10)))'],
    ['new level', x, tableCellCode(x, 0, 1, { text: '30' }), 'identical(x$f, factor(c(30, 20, 10)))'],
    ['factor to number', x, changeTypeCode(x, 1, 'numeric'), 'identical(x$f, c(10, 20, 10))'],
    ['rename', x, renameColumnCode(x, 2, 'q"\\'), `identical(names(x), c("n", "f", 'q"\\\\'))`],
    ['delete column', x, deleteColumnCode(x, 2), 'identical(names(x), c("n", "f"))'],
    [
      'reorder beside an unseen column',
      x,
      `x$late <- 0\n${reorderColumnsCode(x, [2, 0, 1])}`,
      'identical(names(x), c("a b", "n", "f", "late"))',
    ],
    ['append', x, appendRowCode(x), 'identical(x$n, c(was$n, NA)) && identical(levels(x$f), levels(was$f))'],
    ['move row', x, moveRowCode(x, 0, 2), 'identical(x$n, c(2, 3, 1.5)) && identical(rownames(x), c("1", "2", "3"))'],
    ['delete row', x, deleteRowCode('x', 1), 'identical(x$n, c(1.5, 3))'],
    ['delete rows', x, deleteRowsCode('x', [2, 0]), 'identical(x$n, 2)'],
    ['empty column', x, add(x, { colName: 'if', colType: 'integer' }), 'identical(x[["if"]], rep(NA_integer_, 3))'],
    ['formula over a column', x, add(x, { colName: 'n', formula: 'n * 2' }), 'identical(x$n, c(3, 4, 6))'],
  ]
  return cases.map(([title, , code, check]) => [
    `${x.classes[0]}: ${title}`,
    x,
    code,
    `${check} && identical(class(x), class(was))`,
  ])
})

/** A column's values, its "type:storage", what is typed into its second cell, and an R condition on it. */
const ODD_COLUMNS = [
  ['1:3', 'integer', '7', 'v[2] == 7'],
  ['bit64::as.integer64(1:3)', 'integer64', '9007199254740993', 'format(v[2]) == "9007199254740993"'],
  ['haven::labelled(c(1, 2, 1), c(yes = 1))', 'haven_labelled:double', '1', 'v[2] == 1'],
  ['haven::labelled(c("m", "f", "m"), c(man = "m"))', 'haven_labelled:character', 'pi', 'v[2] == "pi"'],
  ['I(c("a", "b", "c"))', 'AsIs:character', 'stop()', 'v[2] == "stop()"'],
  ['units::set_units(c(1, 2, 3), km)', 'units', '5', 'format(v[2]) == "5 [km]"'],
  ['as.difftime(c(1, 2, 3), units = "mins")', 'difftime', '5', 'format(v[2]) == "5 mins"'],
  ['hms::hms(c(1, 2, 3))', 'hms', '12:30', 'format(v[2]) == "12:30:00"'],
  ['data.table::as.ITime(1:3)', 'ITime', '12:30:01', 'format(v[2]) == "12:30:01"'],
  ['data.table::as.IDate("2020-01-01") + 0:2', 'IDate', '2021-03-04', 'format(v[2]) == "2021-03-04"'],
  ['.POSIXct(c(1, 2, 3), "Asia/Tokyo")', 'POSIXct', '2021-03-04T05:06', 'format(v[2]) == "2021-03-04 05:06:00"'],
  ['list(1, 2, 3)', 'list:list', 'c(4, 5)', 'identical(v[[2]], c(4, 5))'],
  ['list(1, 2, 3)', 'list:list', 'NULL', 'is.null(v[[2]])'],
] as const

const forOddColumns = ODD_COLUMNS.flatMap(([values, type, text, check]) =>
  Object.entries({ '': 'list2DF', tbl_df: 'tibble::as_tibble', 'data.table': 'data.table::as.data.table' }).map(
    ([cls, convert]): Case => {
      const x = table(`${convert}(list(v = ${values}))`, cls, `v:${type}`)
      const restIsKept = 'identical(x$v[-2], was$v[-2])'
      const code = tableCellCode(x, 1, 0, { text })
      return [`${x.classes[0]}: ${text} into ${type}`, x, code, `{ v <- x$v; ${check} } && ${restIsKept}`]
    },
  ),
)

const forNamesakes = [twins, twinsTable].flatMap((x): Case[] => {
  const is = (columns: string) => `identical(lapply(x, identity), list(${columns}))`
  const about = `namesakes in a ${x.classes[0]}`
  return [
    [`${about}: cell`, x, tableCellCode(x, 0, 1, { text: '0L' }), is('a = 1:3, a = c(0L, 5L, 6L), b = 7:9')],
    [`${about}: delete`, x, deleteColumnCode(x, 1), is('a = 1:3, b = 7:9')],
    [`${about}: rename`, x, renameColumnCode(x, 1, 'z'), is('a = 1:3, z = 4:6, b = 7:9')],
    [`${about}: type`, x, changeTypeCode(x, 1, 'numeric'), is('a = 1:3, a = c(4, 5, 6), b = 7:9')],
    [
      `${about}: reorder`,
      x,
      `x$z <- 0:2\n${reorderColumnsCode(x, [2, 1, 0])}`,
      is('b = 7:9, a = 4:6, a = 1:3, z = 0:2'),
    ],
  ]
})

const forNewGeometryRows = [
  points,
  sfDataTable,
  table(`sf::st_as_sf(tibble::as_tibble(${POINTS}))`, 'sf tbl_df', POINT_COLUMNS),
  table(`as.data.frame(${POINTS})`, '', POINT_COLUMNS),
  table(`data.table::as.data.table(${POINTS})`, 'data.table', POINT_COLUMNS),
].map(
  (x): Case => [
    `append to ${x.classes.join(', ')} with points`,
    x,
    appendRowCode(x),
    `identical(class(x), class(was)) && inherits(x$geom, "sfc_POINT") && sf::st_crs(x$geom)$epsg == 4326 &&
      identical(sf::st_is_empty(x$geom), c(FALSE, FALSE, FALSE, TRUE))`,
  ],
)

const ROADS = `sf::st_sf(id = 1:3, k = c("a", "a", "b"), geom = ${POINTS}$geom)`
const ROAD_COLUMNS = 'id:integer, k:character, geom:sfc_POINT'
const named = (layer: string) => `{ p <- ${layer}; p$geom <- stats::setNames(p$geom, 7:9); p }`
const onNamed = ROAD_COLUMNS.replace('POINT', 'POINT:named')
const groupedLayer = table(`dplyr::group_by(${ROADS}, k)`, 'sf grouped_df tbl_df', ROAD_COLUMNS)
const rowwiseLayer = table(`dplyr::rowwise(${ROADS}, k)`, 'sf rowwise_df tbl_df', ROAD_COLUMNS)

const forOddLayers = [
  groupedLayer,
  rowwiseLayer,
  table(`sf::st_as_sf(tibble::as_tibble(${ROADS}))`, 'sf tbl_df', ROAD_COLUMNS),
  table(named(ROADS), 'sf', onNamed),
  table(named(`dplyr::group_by(${ROADS}, k)`), 'sf grouped_df tbl_df', onNamed),
  table(named(`sf::st_as_sf(data.table::as.data.table(${ROADS}))`), 'sf data.table', onNamed),
  table(named(`as.data.frame(${ROADS})`), '', onNamed, { sfColumn: null }),
].flatMap((x): Case[] => {
  const cases: [string, string, string][] = [
    ['cell', tableCellCode(x, 1, 0, { text: '9' }), 'identical(x$id, c(1L, 9L, 3L))'],
    ['grouping cell', tableCellCode(x, 1, 1, { text: 'b' }), 'identical(x$k, c("a", "b", "b"))'],
    ['rename', renameColumnCode(x, 1, 'a "b"'), `identical(names(x), c("id", 'a "b"', "geom"))`],
    ['append', appendRowCode(x), 'identical(x$id, c(1:3, NA)) && sf::st_is_empty(x$geom)[4]'],
    ['delete row', deleteRowCode('x', 1), 'identical(x$id, c(1L, 3L))'],
    ['delete column', deleteColumnCode(x, 0), 'identical(names(x), c("k", "geom"))'],
    ['add column', add(x, { colName: 'n', formula: 'id * 2' }), 'identical(x$n, c(2, 4, 6))'],
  ]
  const about = `${x.columns[2]?.storage ?? ''} ${x.classes.join(', ')}`.trim()
  return cases.map(([title, code, check]) => {
    // Newer versions of data.table drop the names of a column's elements by themselves when they rename a column.
    const mayDropNames = title === 'rename' && x.classes.includes('data.table')
    return [
      `${about}: ${title}`,
      x,
      code,
      `${check} && identical(class(x), class(was)) && inherits(x$geom, "sfc_POINT") && sf::st_crs(x$geom)$epsg == 4326 &&
        ${mayDropNames ? 'TRUE' : 'identical(names(x$geom)[1], names(was$geom)[1])'} && nrow(dplyr::mutate(x, q = 1)) == nrow(x)`,
    ]
  })
})

const forDateTexts = ['character', 'factor'].flatMap((type): Case[] => {
  const texts = (values: string) => table(`data.frame(d = as.${type}(c(${values})))`, '', `d:${type}`)
  const [good, bad] = [texts('"", NA, "2021-12-25"'), texts('"2021/12/24", "25/12/2021"')]
  const amounts = texts('"7", "1,200"')
  return [
    [
      `${type} with a number that R can't read stays, and the advice keeps the others`,
      amounts,
      `said <- try(${changeTypeCode(amounts, 0, 'numeric')}, silent = TRUE)
       advice <- str2lang(regmatches(said, regexpr("as.numeric.*[)]", said)))`,
      'grepl("1,200", said[1]) && identical(x, was) && identical(suppressWarnings(eval(advice)), c(7, NA))',
    ],
    [`${type} to date`, good, changeTypeCode(good, 0, 'Date'), 'identical(x$d, as.Date(c(NA, NA, "2021-12-25")))'],
    [
      `${type} with the day first is no date`,
      bad,
      `said <- try(${changeTypeCode(bad, 0, 'Date')}, silent = TRUE)`,
      'grepl("25/12/2021", said[1]) && identical(x, was)',
    ],
  ]
})

const withMatrix = [
  POINTS,
  'data.frame(id = 1:3, n = 0)',
  'data.frame(id = 1:3, n = 0, row.names = c("a", "4", "b"))',
].map((make) => table(`{ p <- ${make}; p$z <- scale(p$id); p }`, '', 'id:integer, n:numeric, z:matrix:double'))
const withArrays = table(
  '{ p <- data.frame(id = 1:3); p$mean <- tapply(1:3 / 2, 1:3, mean); p$n <- table(1:3); p$z <- I(scale(1:3)); p }',
  '',
  'id:integer, mean:array:double, n:table:integer, z:AsIs:double',
)
const withTimes = table(
  '{ p <- data.frame(id = 1:3); p$t <- strptime(2001:2003, "%Y"); p }',
  '',
  'id:integer, t:POSIXlt',
)
const noPoints = table(`${POINTS}[0, ]`, 'sf', 'id:integer, geom:sfc_GEOMETRY', { totalRows: 0 })
const withGeos = table(`list2DF(list(id = 1:3, ${GEOS}))`, '', 'id:integer, g:geos_geometry')
const onlyGeos = table(`list2DF(list(${GEOS}))`, '', 'g:geos_geometry')
const cars = table('mtcars', '', 'mpg:numeric')
const keyed = table('data.table::data.table(k = 1:3, v = 4:6, key = "k")', 'data.table', 'k:integer, v:integer')
const selfNamed = table('data.table::data.table(x = 1:3)', 'data.table', 'x:integer')
const grouped = table('dplyr::group_by(tibble::tibble(k = c("a", "a", "b")), k)', 'grouped_df tbl_df', 'k:character')
const long = table('data.frame(n = structure(7 * 2^-1074, class = "integer64"))', '', 'n:integer64')
const nested = table('', '', 'm:matrix:nested')
const make = (value: string) => ({ make: value })

const CASES: Case[] = [
  ...forEachKind,
  ...forOddColumns,
  ...forNamesakes,
  ...forDateTexts,
  ...forNewGeometryRows,
  ...forOddLayers,
  [
    'rename the geometry of a grouped layer',
    groupedLayer,
    renameColumnCode(groupedLayer, 2, 'shape'),
    'identical(sf::st_geometry(x), was$geom) && dplyr::group_vars(x) == "k"',
  ],
  ...[groupedLayer, rowwiseLayer].map(
    (x): Case => [
      `delete what a ${x.classes[1]} is grouped by`,
      x,
      deleteColumnCode(x, 1),
      'inherits(x, "sf") && identical(names(dplyr::mutate(x, q = 1)), c("id", "geom", "q"))',
    ],
  ),
  ...withMatrix.map(
    (x): Case => [
      `append beside a matrix: ${x.make}`,
      x,
      appendRowCode(x),
      'identical(x$z, rbind(was$z[], NA)) && identical(attr(x, "row.names")[1:3], attr(was, "row.names"))',
    ],
  ),
  [
    'append beside what tapply() and table() make',
    withArrays,
    appendRowCode(withArrays),
    'identical(c(x$mean), c(was$mean, NA)) && identical(dim(x$n), 4L) && identical(dim(x$z), c(4L, 1L))',
  ],
  [
    'append beside a POSIXlt',
    withTimes,
    appendRowCode(withTimes),
    'identical(is.na(x$t), rep(c(FALSE, TRUE), c(3, 1)))',
  ],
  ['append to an empty layer', noPoints, appendRowCode(noPoints), 'inherits(x, "sf") && identical(rownames(x), "1")'],
  ['append beside a geos column', withGeos, appendRowCode(withGeos), 'length(x$g) == 4 && is.na(x$g[4])'],
  ['append to a lone geos column', onlyGeos, appendRowCode(onlyGeos), 'nrow(x) == 4 && is.na(x$g[4])'],
  ['cell of an sf data.table', sfDataTable, tableCellCode(sfDataTable, 1, 0, { text: '9L' }), 'x$id[2] == 9'],
  ['delete a key column', keyed, deleteColumnCode(keyed, 0), 'names(x) == "v" && !data.table::haskey(x)'],
  ['edit a key column', keyed, tableCellCode(keyed, 0, 0, { text: '9' }), 'identical(x[k == 9, v], 4L)'],
  [
    "move a row beside a column of the table's name",
    selfNamed,
    moveRowCode(selfNamed, 0, 2),
    'identical(x$x, c(2L, 3L, 1L))',
  ],
  [
    "add beside a column of the table's name",
    selfNamed,
    add(selfNamed, { colName: 'k' }),
    'identical(x$k, rep(NA_character_, 3))',
  ],
  ['edit a group', grouped, tableCellCode(grouped, 0, 0, { text: 'b' }), 'identical(dplyr::group_size(x), 1:2)'],
  ['a time becomes the day it shows', times, changeTypeCode(times, 1, 'Date'), 'format(x$t[1]) == "2020-01-01"'],
  ['real row names move along', cars, moveRowCode(cars, 2, 0), 'identical(x, mtcars[c(3, 1, 2, 4:32), ])'],

  ['date', times, tableCellCode(times, 0, 0, { text: '2021-03-04' }), 'format(x$d[1]) == "2021-03-04"'],
  ['date as a call', times, tableCellCode(times, 0, 0, { text: 'max(x$d)' }), 'x$d[1] == x$d[3]'],
  [
    "time in the column's zone",
    times,
    tableCellCode(times, 0, 1, { text: '2021-03-04 05:06:07' }),
    'format(x$t[1], usetz = TRUE) == "2021-03-04 05:06:07 JST"',
  ],
  [
    'ordered factor',
    times,
    tableCellCode(times, 0, 2, { text: '3' }),
    'is.ordered(x$o) && x$o[1] == "3" && nlevels(x$o) == 3',
  ],

  ['rename the geometry', points, renameColumnCode(points, 1, 'shape'), 'identical(sf::st_geometry(x), was$geom)'],
  ['move the geometry', points, reorderColumnsCode(points, [1, 0]), 'inherits(x, "sf") && names(x)[1] == "geom"'],
  ['delete the geometry', points, deleteColumnCode(points, 1), 'identical(x, data.frame(id = 1:3))'],
  [
    'geometry to text keeps every digit',
    points,
    changeTypeCode(points, 1, 'character'),
    '!inherits(x, "sf") && identical(sf::st_as_sfc(x$geom)[[1]], was$geom[[1]])',
  ],
  ['delete a further geometry', twoGeometries, deleteColumnCode(twoGeometries, 2), 'inherits(x, "sf") && ncol(x) == 2'],
  [
    'rename a further geometry',
    twoGeometries,
    renameColumnCode(twoGeometries, 2, 'z'),
    'attr(x, "sf_column") == "geom"',
  ],

  [
    'a data frame becomes a layer',
    frame,
    add(frame, {
      colName: 'g',
      spatialLib: 'sf',
      convertToSf: true,
      crs: 'EPSG:3857',
      precision: '1000',
      agr: 'constant',
    }),
    'sf::st_crs(x)$epsg == 3857 && sf::st_precision(x) == 1000 && all(sf::st_agr(x) == "constant")',
  ],
  [
    'a layer whose geometry gets a name of its own',
    frame,
    add(frame, { colName: 'g', spatialLib: 'sf', convertToSf: true, geomColAlias: 'shape', crs: '' }),
    'attr(x, "sf_column") == "shape" && ncol(x) == 4',
  ],
  ['a geos column', frame, add(frame, { colName: 'g', spatialLib: 'geos' }), 'all(geos::geos_is_empty(x$g))'],

  ['logical matrix', make('diag(2) > 0'), matrixCellCode('x', 'logical', 0, 1, 'TRUE'), 'is.logical(x) && x[1, 2]'],
  ['number in a text matrix', make('matrix("a")'), matrixCellCode('x', 'character', 0, 0, '1e3'), 'x[1] == "1e3"'],
  ['complex matrix', make('matrix(1i)'), matrixCellCode('x', 'complex', 0, 0, '2 - 3i'), 'x[1] == 2 - 3i'],
  [
    'new matrix column',
    make('matrix(1:2)'),
    matrixColumnCode('x', 'integer'),
    'identical(x, matrix(c(1:2, NA, NA), 2))',
  ],
  [
    'factor vector',
    make('factor(1:2)'),
    vectorCellCode('x', 'factor', 0, { text: '12' }),
    'identical(x, factor(c(12, 2), c(1, 2, 12)))',
  ],
  ['a long integer as text, whose package nobody loaded', long, changeTypeCode(long, 0, 'character'), 'x$n == "7"'],
  ['vector to tibble', make('1:2'), vectorConversion('x', 'tibble').code, 'identical(x, tibble::tibble(value = 1:2))'],
]

const JUDGE = `
source(${rStr(FUNCTIONS)}, chdir = TRUE)
judge <- function(make, code, check) {
  run <- function(text) eval(parse(text = text), globalenv())
  verdict <- tryCatch({
    run(paste("was <-", make, "; x <-", make))
    run(code)
    if (isTRUE(run(check))) "ok" else paste(capture.output(str(x)), collapse = " ")
  }, error = conditionMessage)
  writeLines(gsub("\\n", " ", verdict))
}`

describe.each([
  ['in R', () => ({})],
  ['with current packages', currentPackages],
])('%s', (_, packages) => {
  let verdicts: string[] = []
  beforeAll(async () => {
    const calls = CASES.map(([, { make }, code, check]) => `judge(${[make, code, check].map(rStr).join(', ')})`)
    verdicts = (await runR([JUDGE, ...calls].join('\n'), { env: packages() })).trim().split(/\r?\n/)
  }, 120_000)

  test.each(CASES.map(([title, , code], index) => ({ title, code, index })))('$title', ({ code, index }) => {
    expect(verdicts[index], code).toBe('ok')
  })
})

test.each([
  [tableCellCode(frame, 1400, 0, { text: '4.5' }), 'x[1401, "n"] <- 4.5'],
  [tableCellCode(frame, 0, 2, { text: 'NA' }), 'x[1, "a b"] <- NA'],
  [deleteRowsCode('x', [7, 2, 4]), 'x <- x[-c(3,5,8), , drop = FALSE]'],
  [appendRowCode(frame), 'x[nrow(x) + 1L, ] <- NA'],
  [appendRowCode(dataTable), 'x <- rbind(x, x[NA_integer_])'],
  [add(dataTable, { colName: 'k', colType: 'integer' }), 'x[, k := rep(NA_integer_, .N)]'],
])('the everyday lines stay plain enough to reuse: %s', (code, expected) => {
  expect(code).toBe(expected)
})

test.each([
  ['text in a numeric matrix', () => matrixCellCode('x', 'numeric', 0, 0, '"12"'), /into a matrix of type numeric/],
  ['a day before its year', () => tableCellCode(times, 0, 0, { text: '01/02/2020' }), /is not a date/],
  ['an hour that no day has', () => tableCellCode(times, 0, 1, { text: '2020-01-02 25:11' }), /is not a time/],
  ['one value for the row of a matrix column', () => tableCellCode(nested, 0, 0, { text: '5' }), /columns of its own/],
  ['a geometry as a number', () => changeTypeCode(points, 1, 'numeric'), /Cannot convert a geometry/],
  ["a geometry under another column's name", () => renameColumnCode(points, 1, 'id'), /already a column "id"/],
  ["a column under the geometry's name", () => renameColumnCode(points, 0, 'geom'), /"geom" is the geometry column/],
  ['a column without a name', () => add(frame, { colName: ' ' }), /^Column name is required$/],
  ['an empty column over a full one', () => add(frame, { colName: ' n ' }), /"n" already exists/],
])('refuses %s', (_, build, message) => {
  expect(build).toThrow(message)
})

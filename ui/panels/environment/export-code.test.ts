import { fileURLToPath } from 'node:url'
import { beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { runR } from '../../../tests/support/r'
import { buildExportCode } from './export-code'

const FUNCTIONS = `source(${rStr(fileURLToPath(new URL('../../../r/functions.R', import.meta.url)))}, chdir = TRUE)`
const EXCEL = 'as.list(readxl::read_xlsx("out"))'
const BERLIN = 'as.POSIXct(c("2021-07-01 00:30", NA), "Europe/Berlin")'
const WHOLE = 'bit64::as.integer64'

/** The name, class and value of an object, the format, and an R condition on the file "out", which held "old". */
const CASES = [
  ['x', 'numeric', '1:2 / 2', 'csv', `identical(readLines("out"), c('"x"', "0.5", "1"))`],
  ['x', 'matrix', 'diag(2)', 'txt', 'identical(readLines("out"), c("V1\\tV2", "1\\t0", "0\\t1"))'],
  ['row.names', 'factor', 'factor("a")', 'xlsx', `identical(${EXCEL}, list(row.names = "a"))`],
  ['file', 'data.frame', 'cars', 'csv', 'all(read.csv("out") == cars) && format(file.mode("out")) == "600"'],
  ['x', 'tbl_df', 'tibble::tibble(a = list(1, 2:3))', 'csv', 'failed && identical(readLines("out"), "old")'],
  [
    'x',
    'data.frame',
    `data.frame(t = ${BERLIN}, u = .POSIXct(0, "UTC"))`,
    'xlsx',
    `identical(format(${EXCEL}$t[1]), "2021-07-01 00:30:00")`,
  ],
  [
    'x',
    'data.table',
    `data.table::data.table(long = ${WHOLE}("9007199254740993"), short = ${WHOLE}(5))`,
    'xlsx',
    `identical(${EXCEL}, list(long = "9007199254740993", short = 5))`,
  ],
  ['x', 'data.frame', 'aggregate(mpg ~ am, mtcars, range)', 'xlsx', 'failed && identical(readLines("out"), "old")'],
  ['f', 'function', '{ u <- "°C"; function(x) x + 12 }', 'r', 'source("out", new.env())$value(1) == 13'],
  ['f', 'function', 'function(x) {\n  x # why\n}', 'r', 'readLines("out")[2] == "  x # why"'],
] as const

const JUDGE = `${FUNCTIONS}
judge <- function(make, code, check) {
  run <- function(text) eval(parse(text = text, keep.source = TRUE, encoding = "UTF-8"), globalenv())
  writeLines("old", "out")
  Sys.chmod("out", "600")
  run(make)
  failed <<- inherits(try(run(code)), "try-error")
  writeLines(format(isTRUE(try(run(check))) && length(list.files(all.files = TRUE, pattern = "export")) == 0))
}`

let verdicts: string[] = []
beforeAll(async () => {
  const calls = CASES.map(([name, cls, value, format, check]) => {
    const code = buildExportCode(name, { name, class: cls }, format, '.\\out')
    return `judge(${[`${name} <- ${value}`, code, check].map(rStr).join(', ')})`
  })
  verdicts = (await runR([JUDGE, ...calls].join('\n'))).split('\n')
}, 120_000)

test.each(CASES.map(([, , value, format], index) => ({ value, format, index })))(
  'plain R exports $value as $format',
  ({ index }) => expect(verdicts[index]).toBe('TRUE'),
)

test('a workbook that is cut off for want of space replaces no good one', async () => {
  const code = buildExportCode('x', { name: 'x', class: 'data.frame' }, 'xlsx', 'out')
  const script = `${FUNCTIONS}
    writeLines("old", "out")
    x <- data.frame(a = rep(0.5, 9999))
    cat(tryCatch(${code}, error = conditionMessage), readLines("out"))`
  // Enough for the packed workbook, but not for the sheet that goes into it.
  expect(await runR(script, { maxFileKB: 100 })).toMatch(/^The disk is full: .* old$/)
})

/*
 * Exports objects through `handleExport` from a running R session, then compares the console's
 * text and the file with what plain R makes of the same statement. The tests in the `describe`
 * block share one session and one file, `out`, which `exported` resets to old content before each
 * export. The last test needs no session: it runs the code of `buildExportCode` in an R whose file
 * size is limited, to see the old file survive.
 */
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { objectAt } from '@/core/pickers/listed-objects'
import { GLOBAL_ENV, rName, rStr } from '@/core/r/code'
import { fetchEnvironments } from '@/core/r/environments'
import { useEnvironmentStore } from '@/core/stores/environment'
import { useSessionStore } from '@/core/stores/session'
import { runR } from '../../../tests/support/r'
import { r, type SessionServer, startSessionServer } from '../../../tests/support/session-server'
import { handleExport } from './actions'
import { buildExportCode, type ExportFormat } from './export-code'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

/**
 * An R string literal of the module folder. The last test sources these files, because the code it
 * runs calls helpers such as `.replace_file`.
 */
const MODULES = rStr(fileURLToPath(new URL('../../../r/lib', import.meta.url)))
const EXCEL = 'as.list(readxl::read_xlsx("out"))'
/**
 * 9007199254740993 is 2^53 + 1, which a double can't hold, so a column of such integers loses its
 * last digit if it is written as plain numbers.
 */
const WHOLE = 'bit64::as.integer64'
/**
 * `digits17` is what 1/3 needs to be read back exactly; 0.1 survives the default digits, so its
 * case expects a bare `deparse(f)`.
 */
const EXACT = 'c("keepNA", "keepInteger", "niceNames", "showAttributes", "digits17")'

/**
 * The line break is a real one inside the R string, as in `statement`, so the expected text spans
 * two lines.
 */
const asSource = (name: string, text: string) =>
  `writeLines(c(paste0("${name} <- ", paste(${text}, collapse = "\n")), ""), con = "out")`

describe('an object of the session', () => {
  let server: SessionServer
  beforeAll(async () => {
    server = await startSessionServer()
    // The statements read and write a relative `out`, which has to mean the file in the server's
    // folder.
    await r(`setwd(${rStr(server.folder)})`)
  })
  afterAll(() => server.stop())

  /** Exports it over an old file, and gives what the console shows. */
  async function exported(name: string, value: string, format: ExportFormat): Promise<string[]> {
    await r(`writeLines("old", "out"); Sys.chmod("out", "600"); ${rName(name)} <- ${value}`)
    // The store doesn't know of an object assigned through `r` until the listing is fetched, and
    // `objectAt` looks only there.
    await fetchEnvironments()
    const place = { accessPath: rName(name), envName: GLOBAL_ENV }
    const object = objectAt(useEnvironmentStore.getState().environments, place)
    if (!object) throw new Error(`R lists no ${name}`)
    // The backslash checks the path's conversion: the folder is later cut from the console text
    // with a forward slash, so an unconverted path would stay visible and fail the comparison.
    const dialog = { saveExportFile: () => Promise.resolve(`${server.folder}\\out`) }
    vi.stubGlobal('desktopBridge', { ...desktopBridge, dialog })
    // The history grows over all tests, so only entries from this length on belong to this export.
    const seen = useSessionStore.getState().consoleHistory.length
    await handleExport({ ...place, object, isElement: false }, format)
    const entries = useSessionStore.getState().consoleHistory.slice(seen)
    return entries.map(({ text }) => text.replaceAll(`${server.folder}/`, ''))
  }

  test.each<[name: string, value: string, format: ExportFormat, shown: string]>([
    ['x', '1:2 / 2', 'csv', 'write.csv(data.frame(x = x), "out", row.names = FALSE)'],
    ['x', 'cars', 'csv', 'write.csv(x, "out", row.names = FALSE)'],
    ['x', 'diag(2)', 'txt', 'write.table(as.data.frame(x), "out", sep = "\\t", row.names = FALSE, quote = FALSE)'],
    ['my "x"', 'tibble::tibble(a = 1:2)', 'xlsx', 'writexl::write_xlsx(`my "x"`, "out")'],
    ['row.names', 'factor("a")', 'xlsx', 'writexl::write_xlsx(setNames(data.frame(row.names), "row.names"), "out")'],
    ['f', 'function(x) {\n  x # why\n}', 'r', asSource('f', 'deparse(f, control = "useSource")')],
    ['f', '`body<-`(function(n = 1L) 1, value = 0.1)', 'r', asSource('f', 'deparse(f)')],
    ['f', '`body<-`(function() 1, value = 1 / 3)', 'r', asSource('f', `deparse(f, control = ${EXACT})`)],
  ])('%s <- %s goes into a file by one statement of plain R: %s', async (name, value, format, shown) => {
    expect(await exported(name, value, format)).toEqual([shown])
    const read = format === 'xlsx' ? EXCEL : 'readLines("out")'
    // A non-interactive R drops comments from functions by default. With `keep.source` on, `# why`
    // is there to be written.
    const object = `{ options(keep.source = TRUE); eval(parse(text = ${rStr(value)})) }`
    const inPlainR = await runR(`${rName(name)} <- ${object}\n${shown}\ndput(${read})`)
    expect(await r(`dput(${read})`)).toBe(inPlainR.trim())
    // The export puts a new file in the old one's place, and the mode set in `exported` must carry
    // over.
    expect(await r('cat(format(file.mode("out")))')).toBe('600')
  })

  test.each([
    ['data.frame(t = as.POSIXct(c("2021-07-01 00:30", NA), "Europe/Berlin"))', 'format(t[1]) == "2021-07-01 00:30:00"'],
    [
      `data.frame(long = ${WHOLE}("9007199254740993"), short = ${WHOLE}(5))`,
      'long == "9007199254740993" && short == 5',
    ],
    ['data.frame(d = as.Date(c("1850-01-02", NA, "2020-01-01")))', 'identical(d, c("1850-01-02", NA, "2020-01-01"))'],
  ])('%s keeps what Excel would change', async (value, check) => {
    expect(await exported('x', value, 'xlsx')).toEqual(['tervik_write_xlsx(x, "out")'])
    expect(await r(`with(${EXCEL}, ${check})`)).toBe('[1] TRUE')
  })

  test.each<ExportFormat>(['csv', 'txt'])('a table joined with a layer is read back whole from %s', async (format) => {
    const shape = 'LINESTRING (0 1.5, 2 3)'
    await exported('x', `data.frame(a = "p", sf::st_as_sfc(${rStr(shape)}), b = 1L)`, format)
    const read = format === 'csv' ? 'read.csv("out")' : 'read.delim("out")'
    // `b` stands after the geometry, so a text split at its comma would shift `b` and fail the
    // comparison.
    expect(await r(`identical(${read}, data.frame(a = "p", geometry = ${rStr(shape)}, b = 1L))`)).toBe('[1] TRUE')
  })

  test('a function is whole although R has cut its kept text', async () => {
    await exported('f', '{ u <- "°C"; function(x) x + 12 }', 'r')
    // `source` returns the function as `value`. Cut by one character, the body would be `x + 1`
    // and give 2 instead of 13.
    expect(await r('source("out", new.env())$value(1)')).toBe('[1] 13')
  })

  test.each<[value: string, format: ExportFormat, error: RegExp]>([
    ['tibble::tibble(a = list(1, 2:3))', 'csv', /^unimplemented type 'list'/],
    ['aggregate(mpg ~ am, mtcars, range)', 'xlsx', /^A column has columns of its own/],
  ])('%s as %s leaves the old file, and says why', async (value, format, error) => {
    // Two entries are expected: the statement as shown, then the error.
    expect(await exported('x', value, format)).toEqual([expect.any(String), expect.stringMatching(error)])
    // `list.files` adds a word to the output if a temporary file is left over, so a bare `old`
    // proves both points.
    expect(await r('cat(readLines("out"), list.files(all.files = TRUE, pattern = "tervik-"))')).toBe('old')
  })
})

test.each<[ExportFormat, maxFileKB: number]>([
  // Enough for the packed workbook, but not for the sheet that goes into it.
  ['xlsx', 100],
  ['csv', 20],
])('a full disk spares the old file and fails the export as %s', async (format, maxFileKB) => {
  // Without needs, the xlsx case takes plain writexl followed by `.check_workbook`. As csv, 9999
  // rows of `0.5` take at least 4 bytes each, about 40 KB against a limit of 20.
  const { run } = buildExportCode('x', { name: 'x', class: 'data.frame' }, format, 'out')
  const script = `invisible(lapply(list.files(${MODULES}, full.names = TRUE), source))
    writeLines("old", "out")
    x <- data.frame(a = rep(0.5, 9999))
    cat(tryCatch(${run}, error = conditionMessage), readLines("out"))`
  expect(await runR(script, { maxFileKB })).toMatch(/^.*(disk is full|Error writing).* old$/)
})

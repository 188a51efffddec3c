/** The line that a new column type takes, chosen and run in a session, and judged by a plain R. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { runR } from '../../../tests/support/r'
import { ok, r, type SessionServer, startSessionServer } from '../../../tests/support/session-server'
import type { ColumnType } from '../column-types'
import { rClient } from '../r/client'
import { GLOBAL_ENV } from '../r/code'
import { runPlainest } from '../r/plainest'
import { useSessionStore } from '../stores/session'
import { typeChange } from './column-code'

// Every case talks to a live R session and some start another R, which can outlast vitest's
// default limits.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let server: SessionServer
beforeAll(async () => {
  server = await startSessionServer()
})
afterAll(() => server.stop())

/** The console's lines for the change, on a table `x` with the column `v`. */
async function changed(table: string, type: ColumnType): Promise<string[]> {
  await r(`x <- ${table}`)
  const { columns, storages, classes, sfColumn, totalRows } = await ok(rClient.getObjectDataFrame('x', GLOBAL_ENV))
  const shape = { path: 'x', classes, sfColumn, totalRows }
  // `storages` runs parallel to `columns`, so each storage is matched by position.
  const described = columns.map((column, index) => ({ ...column, storage: storages[index] }))
  // The history is shared by all cases, so its length beforehand marks where this change's lines
  // begin.
  const seen = useSessionStore.getState().consoleHistory.length
  // Index 0 is `v`, which every table here must therefore have as its first column.
  await runPlainest(typeChange({ ...shape, columns: described }, 0, type))
  return useSessionStore
    .getState()
    .consoleHistory.slice(seen)
    .map(({ text }) => text)
}

// These changes need no helper function. The factor goes through text because `as.numeric` on it
// alone would give the level codes 1, 2, 1 instead of 10, 20, 10.
test.each<[table: string, type: ColumnType, line: string]>([
  ['data.frame(v = c("1", " 2.5 ", "", NA))', 'numeric', 'as.numeric(x$v)'],
  ['data.frame(v = factor(c(10, 20, 10)))', 'numeric', 'as.numeric(as.character(x$v))'],
  ['tibble::tibble(v = c("2021-12-25", NA))', 'Date', 'as.Date(x$v)'],
  ['dplyr::group_by(data.frame(v = c("TRUE", "F"), g = 1:2), g)', 'logical', 'as.logical(x$v)'],
  ['data.frame(v = as.POSIXct("2021-12-25 23:00", "UTC"))', 'Date', 'as.Date(x$v)'],
  ['data.frame(v = 1:3 / 2)', 'character', 'as.character(x$v)'],
  ['data.frame(v = c(1.5, 2))', 'factor', 'as.factor(x$v)'],
  ['data.frame(v = haven::labelled(c(1, 2), c(yes = 1)))', 'integer', 'as.integer(x$v)'],
  ['sf::st_sf(v = "7", g = sf::st_sfc(sf::st_point(1:2)))', 'numeric', 'as.numeric(x$v)'],
])('%s becomes %s by %s', async (table, type, line) => {
  // Comparing the whole list also proves that the change printed nothing else.
  expect(await changed(table, type)).toEqual([`x$v <- ${line}`])
  const inPlainR = await runR(`x <- ${table}\nx$v <- ${line}\ndput(x$v)`)
  expect(await r('dput(x$v)')).toBe(inPlainR.trim())
  // The short line must agree with the guarded conversion, or the choice between them would alter
  // the data.
  expect(await r(`identical(x$v, tervik_convert((${table})$v, "${type}"))`)).toBe('[1] TRUE')
})

// Here the plain line isn't chosen. For instance, `as.character(1e5)` gives "1e+05", and 03:00 in
// Tokyo is still the day before in UTC. A case without a pattern must finish silently, as the
// default matches only empty text.
test.each<[table: string, type: ColumnType, error?: RegExp]>([
  ['data.frame(v = c("1", "1,200"))', 'numeric', /"1,200" is not a number/],
  ['data.frame(v = c("2021-12-24", "25/12/2021"))', 'Date', /"25\/12\/2021" is not a date/],
  ['data.frame(v = c("2021-12-24", "2021/12/25"))', 'Date'],
  ['data.frame(v = as.POSIXct("2021-12-25 03:00", "Asia/Tokyo"))', 'Date'],
  ['data.frame(v = c(1e5, 2))', 'character'],
  ['data.frame(v = bit64::as.integer64(7))', 'numeric'],
])('%s becomes %s only with a guard', async (table, type, error = /^$/) => {
  const [line, said = ''] = await changed(table, type)
  expect(line).toBe(`x$v <- tervik_convert(x$v, "${type}")`)
  expect(said).toMatch(error)
})

// In both columns two values have a fraction: 1.5 and -0.5, then 1.5 and 2.5. The "n/a" neither
// counts as a loss nor stops the change.
test.each(['c(1.5, 2, -0.5)', 'c("1.5", "n/a", "2.5")'])('%s loses decimals, which is told once', async (values) => {
  expect(await changed(`data.frame(v = ${values})`, 'integer')).toEqual([
    'x$v <- as.integer(x$v)',
    '2 values lost decimals.\n',
  ])
})

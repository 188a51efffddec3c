/*
 * Tests the data viewer on tables that live in a database file and not in R's memory. The setup
 * stores a table of a million rows and a spatial layer, connects R variables to them and opens
 * four tabs. The tests build on each other and must run in this order: later ones start from the
 * rows that earlier ones changed, and the last one compares the file with the sum of all edits.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Route } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { type App, launchApp } from './support/app'
import { GridDriver } from './support/grid'
import { openInViewer, showInViewer } from './support/objects'

let app: App
let grid: GridDriver
let filePath: string

/**
 * Calls a route of the app and fails at once if it reports no success, so a broken setup does not
 * surface later as a puzzling grid.
 */
async function ask<Reply>(route: string, body: object): Promise<Reply> {
  const reply = await app.request<Reply & { success: boolean }>(route, body)
  expect(reply).toMatchObject({ success: true })
  return reply
}

beforeAll(async () => {
  app = await launchApp()
  grid = new GridDriver(app)
  filePath = join(app.dir, 'store.Tvik')
  await app.r('big <- data.frame(id = seq_len(1e6), x = 0.5); kept <- cars')
  await app.r('stops <- sf::st_as_sf(cars, coords = 1:2, crs = 4326)')
  await ask('/db/create', { filePath })
  const { handle } = await ask<{ handle: string }>('/db/open', { filePath })
  await ask('/db/import-object', { handle, sourceVarName: 'big', targetName: 'big' })
  // The stored table is called `big` but its R variable `stored`, so a message about `big` must
  // come from the database side.
  await ask('/db/connect-object', { handle, name: 'big', varName: 'stored', mode: 'connect' })
  await ask('/db/import-object', { handle, sourceVarName: 'stops', targetName: 'stops' })
  await ask('/db/connect-object', { handle, name: 'stops', varName: 'stops', mode: 'connect' })
  // Both are lazy results derived from a connected table, not connected tables themselves, which
  // is why changes to them are refused.
  await app.r('query <- dplyr::filter(stored, id <= 2000); first <- head(stops)')
  await openInViewer(app, 'first', 'query', 'stored', 'kept')
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const errors = async () => (await app.consoleEntries()).flatMap(({ type, text }) => (type === 'error' ? [text] : []))

test('a lazy table shows its first rows and refuses to be changed', async () => {
  await showInViewer(app, 'first')
  await grid.choose(grid.rowNumber(1), 'Delete Row')
  await expect.poll(errors).toEqual([expect.stringMatching('Cannot change first.*Load the layer')])
  await showInViewer(app, 'query')
  // The filter matches 2000 rows, but only the first 500 are shown.
  expect(await grid.title()).toBe('query — database tbl (lazy) — 500 x 3')
  await grid.choose(grid.rowNumber(1), 'Delete Row')
  await expect.poll(errors).toContainEqual(expect.stringMatching('Cannot change query.*collect()'))
  expect(await app.r('cat(inherits(query, "tbl_dbi"), "\\n")')).toBe('TRUE')
})

test('a stored table of a million rows is edited in place', async () => {
  await showInViewer(app, 'stored')
  await expect.poll(() => grid.title()).toBe('stored — database tbl (lazy) — 1000000 x 2')
  await grid.scrollTo(1)
  // The text "1e3" is read as the number 1000.
  await grid.edit(999_998, 2, '1e3')
  // Typed without choosing a cell, so it goes to the one that became active after the edit. The
  // refused text must leave the 0.5 there unchanged.
  await app.page.keyboard.type('abc')
  await app.page.keyboard.press('Tab')
  await expect.poll(errors).toContainEqual(expect.stringContaining('Cannot put the text "abc"'))
  await app.page.keyboard.press('Escape')
  await expect.poll(async () => (await grid.column(2)).slice(-3)).toEqual(['1000', '0.5', '0.5'])

  await grid.rename(2, 'weight')
  await expect.poll(() => grid.headers()).toEqual(['id integer', 'weight numeric'])
  await grid.changeType(1, 'character')
  await expect.poll(errors).toContainEqual(expect.stringContaining('Cannot change the type'))

  // The rows between the two clicks are never loaded.
  await grid.scrollTo(0)
  await grid.button('Select rows').click()
  await grid.rowNumber(3).click()
  // Rows are 28 pixels high, so this jump brings row 30,000 into view without passing through
  // those before it.
  await grid.scroller.evaluate((element) => element.scrollTo(0, 29_995 * 28))
  await grid.rowNumber(30_000).click({ modifiers: ['Shift'] })
  // Rows 3 to 30,000 are 29,998 rows, which leaves 1,000,000 - 29,998 = 970,002. The third row is
  // then the one with id 30001.
  await grid.choose(grid.rowNumber(30_000), 'Delete Rows (29998)')
  await expect.poll(() => grid.title()).toContain('970002 x 2')

  await grid.scrollTo(0)
  await expect.poll(async () => (await grid.column(1)).slice(0, 3)).toEqual(['1', '2', '30001'])
  // An empty text in a numeric column becomes NA, and the count of 1 shows that no other row was
  // affected.
  await grid.edit(3, 2, '')
  await expect.poll(() => app.r('cat(sum(is.na(dplyr::pull(stored, weight))), "\\n")')).toBe('1')
})

test('an edit that finds its table overwritten is refused: the keys are those of other rows', async () => {
  const { handle } = await ask<{ handle: string }>('/db/open', { filePath })
  // Holds the edit back on its way, replaces the table and then lets the edit go on. The copy
  // comes from the table itself, so the values give no sign of the change.
  async function overwriteFirst(route: Route) {
    await ask('/db/import-object', { handle, sourceVarName: 'stored', targetName: 'big' })
    await route.continue()
  }
  await app.page.route('**/dataset/update-cell', overwriteFirst, { times: 1 })
  await grid.edit(3, 2, '7')
  await expect.poll(errors).toContainEqual(expect.stringContaining('big was overwritten'))
  await grid.field.waitFor({ state: 'detached' })
})

test('after a crash of R, the tabs of vanished objects close and the others can be tried again', async () => {
  // A start-up profile brings one of the objects back, though not yet as a table.
  writeFileSync(join(app.dir, '.Rprofile'), 'kept <- function() NULL\n')
  await showInViewer(app, 'kept')
  await app.killR()
  // The tabs of the three database results are gone, while `kept` stays because the profile
  // defines an object of that name.
  await expect.poll(() => app.page.getByRole('tab').allTextContents()).toEqual(['Untitled-1', 'kept [data.frame]'])
  await grid.button('Refresh').click()
  await expect.poll(() => grid.viewer.innerText()).toContain('Failed to load data')
  await app.run('kept <- cars')
  await grid.button('Retry').click()
  await expect.poll(() => grid.title()).toBe('kept — data.frame — 50 x 2')
})

test('the file holds exactly those edits', async () => {
  // Expects ids 1, 2 and 30001 to 1000000, with NA at 30001 and 1000 at 999998; the refused 7 must
  // not appear. The physical table is looked up by its object name. On a mismatch `all.equal`
  // returns a description, so a failure shows what differs.
  const verdict = await app.r(`
    con <- DBI::dbConnect(duckdb::duckdb(), ${rStr(filePath)}, read_only = TRUE)
    expected <- data.frame(id = c(1:2, 30001:1000000), weight = 0.5)
    expected$weight[match(c(30001, 999998), expected$id)] <- c(NA, 1000)
    table <- DBI::dbGetQuery(con, "SELECT table_name FROM _tvik_objects WHERE name = 'big'")[[1]]
    found <- DBI::dbGetQuery(con, paste("SELECT * EXCLUDE _tvik_rowid FROM", table, "ORDER BY _tvik_rowid"))
    cat(all.equal(found, expected, tolerance = 0), "\\n")`)
  expect(verdict).toBe('TRUE')
})

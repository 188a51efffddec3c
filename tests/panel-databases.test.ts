/*
 * Drives the Databases and Environment panels of one running app through the life of .Tvik files:
 * creating, filling, connecting, mapping, exporting, a crash of R and racing saves. The tests
 * share one app, one R session and one workspace folder and need the order written, since later
 * ones use files, rows and variables that earlier ones left. Some steps call the server's /db
 * routes or R directly, so that the panels are checked against changes they did not cause. Most
 * expectations are polled, because the panels catch up with R after an action has returned.
 */
import { existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import type { Route } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { userFile } from './support/core'
import { GridDriver } from './support/grid'
import { cutOffProviders, LOAD_ELEV, LOAD_NC, MapDriver } from './support/map'
import { entriesOf, PanelDriver } from './support/panels'
import { writeFiles } from './support/scratch'

let app: App
let databases: PanelDriver
let env: PanelDriver
let map: MapDriver
let workspace: string

beforeAll(async () => {
  app = await launchApp({ size: { width: 1440, height: 1300 } })
  databases = new PanelDriver(app, 'Databases')
  env = new PanelDriver(app, 'Environment')
  map = new MapDriver(app)
  workspace = join(app.dir, 'work')
  writeFiles(workspace, { 'raw/roads.csv': 'a\n1\n', 'broken.tvik': 'no database' })
  await cutOffProviders(app)
  // Two tables share the name df but differ in shape: cars is 50 × 2 and iris in e is 150 × 5, so
  // a column count later tells which one was stored.
  await app.r(`df <- cars; e <- new.env(); e$df <- iris; ${LOAD_NC}; ${LOAD_ELEV}`)
  await env.show()
  await databases.show()
})
afterEach(() => expect(app.errors).toEqual([]))
// If launching failed, app is still undefined; the optional call keeps that first error from being
// followed by a second.
afterAll(() => app?.close())

const dialog = () => app.page.getByRole('dialog')
const press = (name: string) => dialog().getByRole('button', { name, exact: true }).click()
/**
 * Joins the rows with commas, and the spaces that lead a row give its depth: ", raw,  roads.csv"
 * is a folder at depth one with a file inside it.
 */
const outline = () => expect.poll(async () => (await databases.outline()).join())
const footer = () => expect.poll(() => databases.panel.locator('footer').innerText())
const lastLine = () => expect.poll(async () => (await entriesOf(app, 'input')).at(-1))
const drawn = (suffix: string) => expect.poll(async () => (await map.features(suffix)).length)

/**
 * Leaves the dialog open when the variable name is refused, so the caller has to cancel it. A name
 * already in use needs 'Replace' as the button.
 */
async function connect(name: string, variable: string, button = 'Connect') {
  await databases.choose(name, 'Connect to dataset…')
  await dialog().getByRole('textbox').fill(variable)
  await press(button)
}

test('the workspace folder is browsed and remembered', async () => {
  await databases.button('Choose…').click()
  await app.chooseFile(workspace)
  await databases.row('raw').dblclick()
  await outline().toBe('Recent,Workspace, raw,  roads.csv, broken.tvik')
  await expect.poll(() => userFile(app, 'database-prefs.json')).toEqual({ workspaceFolder: workspace })
  expect(await databases.menu(databases.row('roads.csv'))).toEqual(['Load file…', 'Reveal in Files'])

  await databases.row('broken.tvik').dblclick()
  await databases.panel.getByRole('alert').waitFor()
  // The file that could not be read must not be counted as open.
  await footer().toBe('0 open · 0 objects')
})

test('a new database takes objects, and asks before it replaces one', async () => {
  await databases.row('Recent').click()
  await databases.button('Create').click()
  await dialog().getByRole('textbox', { name: 'Database name' }).fill('demo.TVIK')
  await press('Create')
  // The typed ending .TVIK is neither kept nor doubled but becomes .Tvik, and the new file is
  // opened at once.
  await outline().toContain('demo.Tvik,  (empty)')
  expect(existsSync(join(workspace, 'demo.Tvik'))).toBe(true)

  await env.choose('df', 'Save to database', '• demo')
  await databases.row('df').waitFor()
  // Stored behind the panel's back: the question must not go by what the panel shows.
  const { handle } = await app.request<{ handle: string }>('/db/open', { filePath: join(workspace, 'demo.Tvik') })
  await app.request('/db/import-object', { handle, sourceVarName: 'df', targetName: 'df_2' })
  await env.unfold(env.row('e'))
  // Level 4 is the df inside e; the global df, already stored, sits at level 3 below its class
  // heading.
  await env.choose(env.row('df', 4), 'Save to database', '• demo')
  // df was saved from the panel and df_2 behind its back, so df_3 is the first free name. A
  // suggestion made from the rows on display could have been df_2.
  expect(await dialog().getByRole('textbox').inputValue()).toBe('df_3')
  await press('Save as new')
  await databases.choose('df_3', 'Preview…')
  // Five columns show that iris was stored, not cars; its 150 rows are cut to 50 for the preview.
  await lastLine().toBe('> # Preview of df_3: 50 rows × 5 cols')
  // A failed import resolves with success false and R's message instead of rejecting, so the
  // result is inspected directly.
  const gone = await app.request('/db/import-object', { handle, sourceVarName: 'e$gone', targetName: 'df' })
  expect(gone).toMatchObject({ success: false, error: "element 'gone' not found" })
})

test('an object is connected and deleted, and the file closed and opened again', async () => {
  for (const entry of ['Connect to dataset…', 'Load to environment…']) {
    await databases.choose('df', entry)
    // The suggested variable name is the object's own, and df exists in R, hence the warning. The
    // s flag lets the pattern run across the lines of the dialog.
    await expect.poll(() => dialog().innerText()).toMatch(/"df" already exists.*Replace$/s)
    await press('Cancel')
  }
  await connect('df', '2x')
  expect(await dialog().getByRole('alert').innerText()).toBe('Invalid R variable name')
  await press('Cancel')
  expect(await databases.panel.getByRole('alert').innerText()).toBe('Invalid R variable name')
  // Cancelling has to hand the focus back to the row the dialog was opened from.
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.ariaLabel)).toBe('df')
  await connect('df', 'linked')
  await env.row('linked').getByLabel('Connected to .Tvik database').waitFor()
  // pull() fetches a column from a database table as well as from a data frame; 770 is the sum of
  // cars$speed.
  expect(await app.r('cat(sum(dplyr::pull(linked, speed)), "\\n")')).toBe('770')

  await databases.choose('df_2', 'Delete object')
  expect(await dialog().innerText()).toContain('Delete "df_2" from this database?')
  await press('OK')
  await footer().toBe('1 open · 2 objects')

  // The link gives one file a second path. Both rows list its objects while it is open, and
  // closing it through the link must close it for both, hence 0 open.
  symlinkSync(join(workspace, 'demo.Tvik'), join(workspace, 'link.Tvik'))
  await databases.button('Refresh').click()
  await databases.choose('link.Tvik', 'Open')
  await outline().toContain('demo.Tvik,  df,  df_3, link.Tvik,  df,  df_3')
  await databases.choose('link.Tvik', 'Close')
  await footer().toBe('0 open · 0 objects')
  await databases.row('demo.Tvik').dblclick()
  // The end anchor demands that link.Tvik has no children after the file is reopened by its first
  // path.
  await outline().toMatch(/demo.Tvik, {2}df, {2}df_3, link.Tvik$/)
})

test('an sf object, a raster and a stored layer are sent to the map', async () => {
  await env.choose('nc', 'Send to spatial editor')
  await drawn('-fill').toBeGreaterThanOrEqual(100)
  // Without this removal, the polygons of nc would satisfy the count for counties further down.
  await map.pressInRow('nc', 'Remove')

  await env.choose('elev', 'Send to spatial editor')
  // A raster has no features to count, so one pixel inside it is sampled and its alpha, the fourth
  // value, must rise above zero.
  await expect.poll(async () => (await map.pixel([6.1, 49.7]))[3]).toBeGreaterThan(0)
  await map.pressInRow('elev', 'Remove')

  await env.choose('nc', 'Save to database', '• demo')
  await connect('nc', 'counties')
  await env.search('counties')
  await env.choose('counties', 'Send to spatial editor')
  await drawn('-fill').toBeGreaterThanOrEqual(100)
})

test('stored tables and layers are exported as the user knows them', async () => {
  // Searches first, so that the row is in view. The wait for the response is set up before the
  // file is chosen, as a quick answer would otherwise be missed.
  async function exported(name: string, format: string, file: string) {
    await env.search(name)
    await env.choose(name, 'Export', `Export as ${format}`)
    await Promise.all([app.page.waitForResponse('**/r/execute'), app.chooseFile(join(app.dir, file))])
  }
  // Closing the file has cut the variable's connection.
  await connect('df', 'linked', 'Replace')
  await exported('linked', 'Excel (.xlsx)', 'linked.xlsx')
  await exported('counties', 'Text (.txt)', 'counties.txt')
  expect(await app.r('cat(all.equal(as.data.frame(readxl::read_excel("linked.xlsx")), cars))')).toBe('TRUE')
  expect(readFileSync(join(app.dir, 'counties.txt'), 'utf8')).toMatch(/^AREA\t.*\tgeometry\n.*\(\(\(-81\.472755432/)
  expect(await env.row('counties').innerText()).toContain('100 rows in demo.Tvik')

  // Three values that exports easily spoil: 00:30 in Berlin is 22:30 of the day before in UTC, the
  // duration carries a unit, and the id is 2^53 + 1, which a double would round to
  // 9007199254740992.
  await app.r(`trips <- data.frame(start = as.POSIXct("2021-07-01 00:30", "Europe/Berlin"),
    took = as.difftime(1, units = "hours"), id = bit64::as.integer64("9007199254740993"))`)
  const { handle } = await app.request<{ handle: string }>('/db/open', { filePath: join(workspace, 'demo.Tvik') })
  await app.request('/db/import-object', { handle, sourceVarName: 'trips', targetName: 'trips' })
  await app.request('/db/connect-object', { handle, name: 'trips', varName: 'trips' })
  await env.search('trips')
  // Until this label shows, trips may still be the plain data frame, and the export would not
  // exercise the stored table.
  await env.row('trips').getByLabel('Connected to .Tvik database').waitFor()
  await exported('trips', 'CSV', 'trips.csv')
  await exported('trips', 'Excel (.xlsx)', 'trips.xlsx')
  const row = '2021-07-01 00:30:00,1,9007199254740993'
  expect(readFileSync(join(app.dir, 'trips.csv'), 'utf8')).toBe(`"start","took","id"\n${row}\n`)
  expect(await app.r('cat(sapply(readxl::read_excel("trips.xlsx"), format), sep = ",")')).toBe(row)
  // Takes trips out again, which leaves df, df_3 and nc: the three objects that the next test
  // counts.
  await app.request('/db/delete-object', { handle, name: 'trips' })
  await env.search('counties')
})

test('after a crash of R, files and their variables are back and everything else is gone', async () => {
  // Opens the data tab before the crash; the edit at the end of the test goes through it.
  await env.choose('counties', 'View/Edit')
  await env.search('')
  await databases.button('Create').click()
  await dialog().getByRole('textbox', { name: 'Database name' }).fill('lost')
  await press('Create')
  await footer().toBe('2 open · 3 objects')
  // With its file gone, this database cannot be reopened, which provokes the second of the two
  // expected errors.
  rmSync(join(workspace, 'lost.Tvik'))

  await app.killR()
  // Plain variables such as df, nc and e lived in the ended process; the two connected ones can be
  // rebuilt from the file.
  await expect.poll(() => env.outline()).toEqual(['.GlobalEnv', ' counties', ' linked', 'Autoloads'])
  await footer().toBe('1 open · 3 objects')
  expect(await entriesOf(app, 'error')).toEqual([
    expect.stringMatching(/^R ended/),
    expect.stringMatching(/^Could not reopen .*lost\.Tvik/),
  ])
  await databases.choose('df', 'Preview…')
  await lastLine().toBe('> # Preview of df: 50 rows × 2 cols')
  await drawn('-fill').toBeGreaterThanOrEqual(100)
  await new GridDriver(app).edit(1, 1, '7')
  await expect.poll(() => app.r('cat(dplyr::pull(counties, AREA)[1], "\\n")')).toBe('7')
})

test('of two saves of one name that wait for a busy R, the second asks', async () => {
  await app.r('same <- cars; e <- new.env(); e$same <- iris')
  await env.unfold(env.row('e'))
  await env.row('same', 4).waitFor()
  // Not awaited here: the loop ends when the file "free" appears, which happens further down, so
  // awaiting now would hang.
  const busy = app.r('while (!file.exists("free")) Sys.sleep(0.05)')
  for (const level of [3, 4]) await env.choose(env.row('same', level), 'Save to database', '• demo')
  // The question must not go with a row that is merely out of sight.
  await env.search('counties')
  writeFiles(app.dir, { free: '' })
  await busy
  await press('Save as new')
  await databases.row('same_2').waitFor()
  // 50 rows mean that the first save, cars, kept the name; iris would show 150.
  expect(await databases.row('same').locator('[title]').getAttribute('title')).toBe('data.frame · 50 rows')
})

test('a catalogue that arrives late does not hide what was saved since', async () => {
  await env.search('linked')
  // Fetches the catalogue while linked is not yet in it, saves linked, and only then delivers the
  // outdated answer. It applies to one request, so the listing that follows the save passes
  // freely.
  async function holdBack(route: Route) {
    const response = await route.fetch()
    await env.choose('linked', 'Save to database', '• demo')
    await databases.row('linked').waitFor()
    await route.fulfill({ response })
  }
  await app.page.route('**/db/list-objects', holdBack, { times: 1 })
  await databases.button('Refresh').click()
  await databases.row('linked').waitFor()
  // The spinner stops once the late answer has been dealt with; checking earlier would prove
  // nothing.
  await databases.button('Refresh').locator('.animate-spin').waitFor({ state: 'detached' })
  expect(await databases.outline()).toContain('  linked')
})

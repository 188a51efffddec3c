/*
 * Drives the toolbox and query dialogs in the running app and checks the code they show, the input
 * that reaches the R console, and the results in R, grid and map. One app and its drivers are
 * launched once and shared, so R variables, viewer tabs and the project outlive the test that made
 * them. Several tests build on this: mt_filtered, nc_result and nc are made in one test and used
 * in later ones, so the order of the tests matters and some cannot run alone. After each test both
 * dialogs are closed and the app must have reported no errors.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { chooseInProjectMenu, tabTitles, untilProjectIdle } from './support/core'
import { EditingDriver } from './support/editing'
import { GridDriver } from './support/grid'
import { cutOffProviders, LOAD_ELEV, LOAD_NC, placesIn } from './support/map'
import { openInViewer, showInViewer } from './support/objects'
import { entriesOf, PanelDriver } from './support/panels'
import { ToolDriver } from './support/toolbox'

const DONE = 'Done — opened in Data Viewer'

let app: App
let toolbox: ToolDriver
let query: ToolDriver
let grid: GridDriver
let map: EditingDriver

beforeAll(async () => {
  app = await launchApp({ size: { width: 1600, height: 900 } })
  toolbox = new ToolDriver(app, 'Toolbox')
  query = new ToolDriver(app, 'Select by Query')
  grid = new GridDriver(app)
  map = new EditingDriver(app)
  await cutOffProviders(app)
})
afterEach(async () => {
  await toolbox.close()
  await query.close()
  expect(app.errors).toEqual([])
})
// If the launch itself fails, app is still undefined, and the optional call keeps this hook from
// adding a second error.
afterAll(() => app?.close())

/**
 * Takes one or more R expressions separated by commas; cat joins their values with spaces, so
 * "dim(nc), dim(nc_result)" is compared as "100 15 3 16".
 */
const value = (code: string) => app.r(`cat(${code}, "\\n")`)
const lastInput = async () => (await entriesOf(app, 'input')).at(-1)
/**
 * Gives the row headers as text in the order the rows stand in the table, not in the order they
 * were clicked.
 */
const selectedInGrid = () => grid.viewer.locator('tr[aria-selected=true] th').allTextContents()

/**
 * Takes an R expression for the features, such as nc[c(1, 37, 81), ], and clicks each one's place
 * on the map, so the picks pass through the same path as a user's.
 */
async function pickOnMap(features: string) {
  await map.button(/^Point Select/).click()
  for (const place of await placesIn(app, features)) {
    await map.jumpTo(place, 9)
    // A click before the shape is drawn would hit nothing, so the fill has to be found at the
    // place first.
    await expect.poll(() => map.features('-fill', place)).not.toEqual([])
    // Shift makes the click add to the selection, so that the earlier places stay picked.
    await app.page.keyboard.down('Shift')
    await map.click(place)
    await app.page.keyboard.up('Shift')
    // Waiting for the outline makes sure this pick has been taken before the map moves on.
    await expect.poll(() => map.features('sel-shape-fill', place)).not.toEqual([])
  }
  await map.button(/^Point Select/).click()
}

async function pickInGrid(...rows: number[]) {
  await grid.button('Select rows').click()
  // The modifier is Control or, on macOS, Meta; with it each click adds a row to those picked
  // before.
  for (const row of rows) await grid.rowNumber(row).click({ modifiers: ['ControlOrMeta'] })
}

/**
 * Fills in the form but does not run it, so that a caller can look at the row options or set them
 * first.
 */
async function buffer(layer: string) {
  await toolbox.open('Buffer')
  await toolbox.field('sf Dataset').fill(layer)
  // The name is typed, not picked from the list, so focus is moved out to end the entry before the
  // other fields are filled.
  await toolbox.field('sf Dataset').blur()
  await toolbox.field('Distance').fill('10')
  await toolbox.field('Units').selectOption('Kilometers')
}

// The cases cover a plain name, a name that needs backticks, and a data frame that exists only in
// an attached list. The last must be read through as.environment("old"), while its result gets an
// ordinary name.
test.each([
  ['mt', 'mt <- mtcars', 'mt_filtered <- mt'],
  ['my data', '`my data` <- mtcars', '`my data_filtered` <- `my data`'],
  ['kept', 'attach(list(kept = mtcars), name = "old")', 'kept_filtered <- as.environment("old")$kept'],
])('a pipeline runs on %s', async (name, make, start) => {
  await app.run(make)
  await toolbox.open('Filter Rows')
  await toolbox.pick('Dataset', name)
  // With no value the preview still shows a condition, cyl == "", but the step can be neither
  // piped nor run, and no error is shown for a form that is merely incomplete.
  await toolbox.addCondition('cyl', '==', '')
  expect(await toolbox.preview.innerText()).toMatch(/cyl == ""\)$/)
  // Inside this loop name is a button's label and hides the dataset's name.
  for (const name of ['Pipe →', 'Run']) expect(await toolbox.button(name).isDisabled()).toBe(true)
  expect(await toolbox.error.count()).toBe(0)
  // As cyl is numeric, the typed 6 reaches the code without quotes.
  await toolbox.field('Value').fill('6')
  await toolbox.button('Pipe →').click()
  await toolbox.open('Select Columns')
  for (const column of ['mpg', 'wt']) await toolbox.pick('Columns to Keep', column)
  expect(await toolbox.run()).toBe('Pipeline done — opened in Data Viewer')
  expect(await toolbox.button('Clear pipeline').count()).toBe(0)
  await toolbox.close()
  // The whole pipeline must arrive as one console input. Its lines are trimmed because the
  // continuation lines are indented.
  expect((await lastInput())?.split('\n').map((line) => line.trim())).toEqual([
    `> ${start} |>`,
    'dplyr::filter(cyl == 6) |>',
    'dplyr::select(mpg, wt)',
  ])
  // mtcars has 7 cars with 6 cylinders, and two columns were kept.
  await expect.poll(() => grid.title()).toMatch(/7 x 2/)
})

test('Run after "Pipe →" applies the step once, and a changed field makes it another step', async () => {
  await app.run('mt <- mtcars')
  await toolbox.open('Slice Rows')
  await toolbox.pick('Dataset', 'mt')
  await toolbox.field('From Row').fill('3')
  await toolbox.button('Pipe →').click()
  expect(await toolbox.run()).toBe('Pipeline done — opened in Data Viewer')
  // One slice from row 3 begins with the third car, Datsun 710. Applied twice it would begin with
  // the fifth car, since row 3 of the sliced rows is row 5 of mt.
  expect(await value('rownames(mt_slice)[1]')).toBe('Datsun 710')
  await toolbox.button('Pipe →').click()
  // The step for 3:10 is already in the pipeline, so the changed field shows as a second step
  // after it and does not replace it.
  await toolbox.field('From Row').fill('2')
  expect(await toolbox.preview.innerText()).toBe('mt_slice <- mt |>\n  dplyr::slice(3:10) |>\n  dplyr::slice(2:10)')
  await toolbox.button('Clear pipeline').click()
  await toolbox.close()

  await showInViewer(app, 'mt_slice')
  await query.open('Slice Rows')
  // The same rule holds for queries: 3:5 taken twice would leave only row 5, as the first pass
  // keeps three rows.
  await query.field('Row Numbers').fill('3:5')
  await query.button('Pipe →').click()
  expect(await query.run()).toBe('Selection applied.')
  await query.dialog.waitFor({ state: 'detached' })
  await expect.poll(selectedInGrid).toEqual(['3', '4', '5'])
})

test('a query that R has not answered yet still runs when its dialog is opened again', async () => {
  await app.run('queried <- cars; View(queried)')
  await showInViewer(app, 'queried')
  // Not awaited here, because R loops until the file appears and would never answer; the promise
  // is awaited after the file is written.
  const busy = app.run('while (!file.exists("go")) {}')
  // Only when the console is marked busy is it certain that the query has to wait behind the loop.
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  await query.open('Slice Rows')
  await query.button('Run Selection').click()
  await query.close()
  await query.open('Slice Rows')
  // The reopened dialog must show the pending run, and its disabled button keeps the query from
  // being sent twice.
  expect(await query.button('Running…').isDisabled()).toBe(true)
  // R looks for "go" relative to its working directory, which is app.dir; the empty file ends the
  // loop.
  writeFileSync(join(app.dir, 'go'), '')
  await busy
  // The second dialog closes by itself once the answer comes, though the run was started from the
  // first.
  await query.dialog.waitFor({ state: 'detached' })
})

test('the preview shows the code that Run takes: plain, and guarded where the data asks for it', async () => {
  // In size every text reads as a number, but "1,200" in price does not, so the two columns call
  // for different code.
  await app.run(`${LOAD_NC}; people <- data.frame(size = c("1", "2.5"), price = c("7", "1,200"))`)
  await toolbox.open('CRS Transform')
  await toolbox.pick('sf Dataset', 'nc')
  // Returns the polling assertion, not the text, because the preview follows the form with a
  // delay; callers add the matcher and await it.
  const preview = () => expect.poll(() => toolbox.preview.innerText())
  const target = toolbox.field('Target CRS (EPSG or proj string)')
  await preview().toBe('nc_reproj <- sf::st_transform(nc, crs = 4326)')
  // An orthographic view centred on 100° east cannot show North Carolina, which lies near 80° west
  // on the far side of the globe, so the plain st_transform gives way to the guarded call.
  await target.fill('+proj=ortho +lon_0=100')
  await preview().toBe('nc_reproj <- tervik_transform(nc, crs = "+proj=ortho +lon_0=100")')
  await target.fill('32617')
  await preview().toBe('nc_reproj <- sf::st_transform(nc, crs = 32617)')
  await toolbox.run()
  // What reaches the console is the last preview, character for character, after the prompt.
  expect(await lastInput()).toBe('> nc_reproj <- sf::st_transform(nc, crs = 32617)')

  await toolbox.choose('Cast Column Type')
  await toolbox.pick('Dataset', 'people')
  await toolbox.field('Target Type').selectOption('Numeric')
  await toolbox.pick('Column', 'price')
  // as.numeric would turn "1,200" into NA, so this column gets the guarded conversion; picking
  // size afterwards brings back the plain call.
  await preview().toContain('tervik_convert(price')
  await toolbox.pick('Column', 'size')
  await preview().toBe('people <- dplyr::mutate(people, size = as.numeric(size))')
})

test('a factor can be filled once it is text, as the refusal says', async () => {
  await app.run('pets <- data.frame(kind = factor(c("cat", NA)))')
  // Repeats the whole form, so that the attempts before and after the cast differ only in the type
  // of the column.
  const fill = async () => {
    await toolbox.open('Fill NA Values')
    await toolbox.pick('Dataset', 'pets')
    await toolbox.pick('Column', 'kind')
    // The quotes are typed as part of an R value; the filled cell holds the word without them.
    await toolbox.field('Fill Value').fill('"unknown"')
    return toolbox.run()
  }
  // "unknown" is not a level of the factor, so the fill is refused and the message names the tool
  // that helps.
  expect(await fill()).toMatch(/first make it Character with Cast Column Type/)
  await toolbox.choose('Cast Column Type')
  await toolbox.pick('Dataset', 'pets')
  // Target Type is not touched, so this step relies on the form offering Character by itself.
  await toolbox.pick('Column', 'kind')
  await toolbox.run()
  expect(await fill()).toBe(DONE)
  expect(await value('pets$kind')).toBe('cat unknown')
})

test('the keyboard finds tools and entries, and only the close button closes', async () => {
  // The names are chosen to collide: a_mt contains mt, which an earlier test left in the session.
  await app.r(`a_mt <- cars; ${LOAD_ELEV}; both <- c(elev, elev * 2); names(both) <- c("low", "high")`)
  await toolbox.open('Head')
  const { keyboard, mouse } = app.page
  await toolbox.button('Spatial — geos').click()
  // Capitals show that the search ignores case. Two groups have a tool of this name, so the second
  // ArrowDown is what reaches the geos one.
  await toolbox.field('Search tools').fill('BUFFER')
  expect(await toolbox.options.allTextContents()).toEqual(['BufferSpatial — sf', 'BufferSpatial — geos'])
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await keyboard.press(key)
  await expect.poll(() => toolbox.preview.innerText()).toContain('result <- geos::geos_buffer(data')
  await toolbox.button('Voronoi Polygons').waitFor()
  await keyboard.type('head')
  // Neither Escape nor the click outside the dialog may close it.
  for (const key of ['Escape', 'Escape']) await keyboard.press(key)
  await mouse.click(5, 500)
  // This read also proves that the dialog is still open, since it would time out on a field that
  // is gone.
  expect(await toolbox.field('Search tools').inputValue()).toBe('')

  await toolbox.choose('Head')
  await toolbox.field('Dataset').click()
  await toolbox.options.getByText('a_mt').waitFor()
  // The app's own helper functions live in R too, but must not be offered as datasets.
  expect(await toolbox.options.allTextContents()).not.toContain('tervik_linearize')
  await toolbox.pick('Dataset', 'mt')
  await toolbox.field('Dataset').click()
  // Leaving the opened list with Tab must keep mt and not take an option from the list.
  await keyboard.press('Tab')
  expect(await toolbox.preview.innerText()).toBe('mt_head <- head(mt, 6)')

  await toolbox.choose('Select / Reorder Bands')
  await toolbox.pick('Raster', 'both')
  // The order of picking becomes the order of the bands, hence "high low" although the raster
  // holds low first.
  for (const band of ['2: high', '1: low']) await toolbox.field('Bands').selectOption(band)
  await toolbox.run()
  await toolbox.close()
  expect(await value('names(both_bands)')).toBe('high low')
  // A raster result is made in R without opening a viewer tab.
  expect((await tabTitles(app)).join()).not.toContain('both_bands')
})

test('tools use the rows picked on the map, and never those of an older order', async () => {
  await app.r(LOAD_NC)
  await map.add('nc')
  // Rows 1, 37 and 81 are Ashe, Wake and Cherokee.
  await pickOnMap('nc[c(1, 37, 81), ]')
  await buffer('nc')
  // The field is only waited for, never ticked, yet the buffer has three rows: a selection is used
  // unless the user says otherwise.
  await toolbox.field('Use selected rows only (3 of 100)').waitFor()
  expect(await toolbox.run()).toBe(DONE)
  expect(await value('nc_buffer$NAME, sf::st_crs(nc_buffer)$Name')).toBe('Ashe Wake Cherokee NAD27')

  await toolbox.choose('Add Area Column')
  await toolbox.pick('sf Dataset', 'nc')
  expect(await toolbox.run()).toBe(DONE)
  // nc itself keeps its 100 rows and 15 columns; the result has the three picked rows and one
  // column more.
  expect(await value('dim(nc), dim(nc_result)')).toBe('100 15 3 16')

  await toolbox.choose('Area')
  await toolbox.pick('Dataset', 'nc')
  expect(await toolbox.run()).toBe(DONE)
  await toolbox.close()
  expect(await tabTitles(app)).toContain('nc_area [numeric]')

  // After sorting, the remembered row numbers would mean other counties, so the run must be
  // refused. The old buffer is removed so that the exists() check below speaks for the second run
  // alone.
  await app.run('nc <- nc[order(nc$NAME), ]; rm(nc_buffer)')
  await buffer('nc')
  expect(await toolbox.run()).toMatch(/nc has changed in R/)
  expect(await value('exists("nc_buffer")')).toBe('FALSE')
  // Once refused, the old selection is dropped from the code as well.
  expect(await toolbox.preview.innerText()).not.toContain('nc_selected')
})

test('rows picked in a grid are checked too, also from behind another tab', async () => {
  await showInViewer(app, 'mt_filtered')
  await pickInGrid(1, 3)
  // Puts the grid with the picked rows behind another tab, so its selection has to be checked
  // without being on display.
  await showInViewer(app, 'nc_result')
  await app.run('mt_filtered <- mt_filtered[order(mt_filtered$mpg), ]')
  await toolbox.open('Head')
  await toolbox.pick('Dataset', 'mt_filtered')
  expect(await toolbox.run()).toMatch(/mt_filtered has changed in R/)
})

test('unsaved edits of an input are asked about first', async () => {
  await app.r('site <- sf::st_sf(geometry = sf::st_sfc(sf::st_point(c(8, 46)), crs = 4326))')
  await map.removeAll()
  await map.add('site')
  await map.pick([8, 46])
  // dragBy gives the place where the point ended up; its longitude is what the saved layer must
  // contain.
  const [lng] = await map.dragBy([8, 46], 80, 0)
  await map.press('Enter')
  await map.saveButton.waitFor()

  await toolbox.open('CRS Transform')
  await toolbox.pick('sf Dataset', 'site')
  await toolbox.button('Run').click()
  // Closing the question cancels the run, and the next Run has to ask again.
  await map.saveDialog.getByRole('button', { name: 'Close' }).click()
  await toolbox.button('Run').click()
  // Checked while the second question is open: neither click on Run has reached R so far.
  expect(await value('exists("site_reproj")')).toBe('FALSE')
  // Saving lets the waiting run go on by itself, without another click on Run.
  await map.saveDialog.getByRole('button', { name: 'Save selected' }).click()
  await toolbox.dialog.getByText(DONE).waitFor()
  // cat alone would round to seven significant digits. The target CRS is left at 4326, which site
  // already has, so the longitude comes through unchanged.
  expect(Number(await value('sprintf("%.9f", sf::st_coordinates(site_reproj)[1])'))).toBeCloseTo(lng, 8)
  await toolbox.close()
  await map.press('Escape')
})

test('a database layer gives the rows picked on the map or in the grid, else those in view', async () => {
  await map.removeAll()
  await app.r(LOAD_NC)
  const filePath = join(app.dir, 'store.Tvik')
  await app.request('/db/create', { filePath })
  const { handle } = await app.request('/db/open', { filePath })
  await app.request('/db/import-object', { handle, sourceVarName: 'nc', targetName: 'counties' })
  // Deleting the first two rows makes positions in the grid differ from those in nc: grid row 1 is
  // now nc row 3, Surry.
  await app.request('/dataset/delete-rows', { handle, name: 'counties', rowIds: [1, 2] })
  await app.request('/db/connect-object', { handle, name: 'counties', varName: 'stored', mode: 'connect' })
  await openInViewer(app, 'stored')
  const objects = new PanelDriver(app, 'Environment')
  await objects.show()
  await objects.search('stored')
  await objects.choose('stored', 'Send to spatial editor')
  await objects.show(false)
  // 100 counties less the two deleted rows leave 98.
  await expect.poll(async () => (await map.features('-fill')).length).toBeGreaterThanOrEqual(98)
  await map.drawn()

  // Ticks the view option each time, so the three calls differ only in what is picked. The dialog
  // is closed again so that map and grid can be reached.
  async function buffered() {
    await buffer('stored')
    await toolbox.field('Use only current view').check()
    expect(await toolbox.run()).toBe(DONE)
    await toolbox.close()
    return value('stored_buffer$NAME')
  }
  const [wake = [0, 0]] = await placesIn(app, 'nc[37, ]')
  await map.jumpTo(wake, 13)
  // With nothing picked the view decides, and this close to the middle of Wake no other county is
  // in it.
  expect(await buffered()).toBe('Wake')

  await pickOnMap('nc[c(30, 37, 50), ]')
  await map.jumpTo(wake, 13)
  // Durham and Rowan lie outside the view, so picked rows take precedence over it.
  expect(await buffered()).toBe('Durham Wake Rowan')

  await showInViewer(app, 'stored')
  await pickInGrid(1, 2, 4)
  // The newer pick in the grid replaces the one on the map. Rows 1, 2 and 4 of the table are rows
  // 3, 4 and 6 of nc.
  expect(await buffered()).toBe('Surry Currituck Hertford')
  await map.removeAll()
})

test('a query marks the same rows in grid and map, and a failed one keeps them', async () => {
  // e holds a second nc with its rows reversed, so a query that reads the wrong one marks other
  // row numbers.
  await app.r('wake <- nc[37, ]; e <- list2env(list(nc = nc[100:1, ]))')
  await openInViewer(app, 'nc')
  await map.add('nc')
  await query.open('Filter Rows')
  await query.addCondition('NAME', 'startsWith', 'C')
  await query.button('Pipe →').click()
  // Without the filter before it, the feature nearest to Wake would be no county beginning with C;
  // the result shows that both steps were applied.
  await query.choose('Nearest N Features')
  await query.pick('Target Geometry (sf)', 'wake')
  await query.field('N features').fill('1')
  expect(await query.run()).toBe('Selection applied.')
  await query.dialog.waitFor({ state: 'detached' })
  expect(await value('nc$NAME[48]')).toBe('Chatham')
  // The mark is row 48 of the whole table, not a position among the filtered rows.
  await expect.poll(selectedInGrid).toEqual(['48'])
  const outlined = async () => (await map.features('sel-shape-fill')).length
  await expect.poll(outlined).toBe(1)
  // The count above says that one shape is outlined, and this says that it is the right one.
  expect(await map.features('sel-shape-fill', (await placesIn(app, 'nc[48, ]'))[0])).toHaveLength(1)
  expect(await lastInput()).toContain('nc |>')

  await query.open('Slice Rows')
  await query.field('Row Numbers').fill('no_such_rows')
  expect(await query.run()).toMatch(/no_such_rows/)
  // projected is in another CRS than nc. The edges of crossed cut each other at (-79, 36), which
  // makes it an invalid polygon for spherical geometry.
  await app.r(`
    projected <- sf::st_transform(wake, 32119)
    crossed <- sf::st_polygon(list(cbind(c(-80, -78, -78, -80, -80), c(35, 37, 35, 37, 35))))
    crossed <- sf::st_sf(geometry = sf::st_sfc(crossed, crs = sf::st_crs(nc)))`)
  await query.choose('Intersects')
  await query.pick('Filter Geometry (sf)', 'projected')
  expect(await query.run()).toMatch(/different CRSs.* CRS Transform/)
  await query.pick('Filter Geometry (sf)', 'crossed')
  expect(await query.run()).toMatch(/run sf::sf_use_s2\(FALSE\)/)
  await query.close()
  // Three failed queries later, the selection of the last successful one is still there.
  expect(await selectedInGrid()).toEqual(['48'])

  await openInViewer(app, { name: 'nc', envName: 'e' })
  await query.open('Top N by Column')
  await query.pick('Order Column', 'BIR74')
  await query.field('N rows').fill('5')
  await query.run()
  await query.dialog.waitFor({ state: 'detached' })
  // Narrowing the grid to the selection lets column 0, the row numbers, be read as the full
  // result.
  await grid.button('Show only selected').click()
  // order(-x)[1:5] gives the rows of the five largest values; sorting them puts them in table
  // order, as the grid shows them.
  const top = await value('sort(order(-e$nc$BIR74)[1:5])')
  await expect.poll(async () => (await grid.column(0)).join(' ')).toBe(top)
})

test('in a reopened project a layer stays a layer, and a change in place shows at once', async () => {
  await map.open()
  await map.removeAll()
  // Keeps only nc, so that the saved project holds a single object.
  await app.r('rm(list = setdiff(ls(), "nc"))')
  await chooseInProjectMenu(app, 'Save As…')
  await app.chooseFile(join(app.dir, 'counties.tervikproj'))
  await untilProjectIdle(app)
  await app.relaunch()
  await chooseInProjectMenu(app, /^counties/)
  await untilProjectIdle(app)
  // A plain data frame would give only NAME and AREA. The geometry column comes along only if sf's
  // own subsetting is at work in the restarted session.
  await expect.poll(() => value('names(nc[nc$AREA > 0.2, c("NAME", "AREA")])')).toBe('NAME AREA geometry')

  await toolbox.open('Filter Rows')
  await toolbox.pick('Dataset', 'nc')
  await toolbox.addCondition('NAME', '==', 'Wake')
  expect(await toolbox.run()).toBe(DONE)
  expect(await value('class(nc_filtered)[1], nrow(nc_filtered), sf::st_crs(nc_filtered)$Name')).toBe('sf 1 NAD27')

  await toolbox.choose('Add / Mutate Column')
  await toolbox.pick('Dataset', 'nc_filtered')
  await toolbox.field('New Column Name').fill('twice')
  await toolbox.field('Expression').fill('2 * AREA')
  expect(await toolbox.run()).toBe(DONE)
  await toolbox.choose('Count')
  await toolbox.pick('Dataset', 'nc_filtered')
  // The column made a moment ago can already be picked in another tool.
  await toolbox.pick('Column', 'twice')
  await toolbox.close()
  // Nothing is opened again: the grid on nc_filtered must follow the change by itself, from 15 to
  // 16 columns.
  await expect.poll(() => grid.title()).toMatch(/1 x 16/)
})

test('the arrows walk the tools, and Tab passes over those that are not chosen', async () => {
  await toolbox.open('Filter Rows')
  const press = (key: string) => app.page.keyboard.press(key)
  await press('ArrowDown')
  await press('Enter')
  await toolbox.dialog.getByRole('heading', { name: 'Select Columns' }).waitFor()
  await press('Tab')
  // Focus goes from the chosen tool straight to the next group's heading, past the unchosen tools
  // in between.
  expect(await app.page.locator(':focus').innerText()).toBe('Joins & Combine')
  await toolbox.close()
})

/*
 * Works the chart builder dialog in the running app, and checks its previews, the code it writes
 * and the plots it adds. All tests share one app and one R session, and some use what earlier ones
 * left there, such as the variable runs, so their order matters. A test usually opens the dialog,
 * picks a dataset and maps variables, then reads the preview or the code. After each one the
 * dialog is closed again.
 */
import { join } from 'node:path'
import type { Route } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { ChartDriver } from './support/chart'

let app: App
let chart: ChartDriver

beforeAll(async () => {
  app = await launchApp()
  chart = new ChartDriver(app)
  // The model column gives the drag test a variable that isn't numeric, and plot(1) lets the count
  // of plots start at 1. Loading ggplot2 here spares the first preview the wait.
  await app.run('autos <- cbind(mtcars, model = rownames(mtcars)); invisible(loadNamespace("ggplot2")); plot(1)')
})
afterEach(async () => {
  // A test may end, or fail, with the dialog open, and the next one expects to open it itself.
  if (await chart.dialog.isVisible()) await chart.button('Close').click()
  expect(app.errors).toEqual([])
})
afterAll(() => app?.close())

/**
 * A header with "1 / 2" gives "2", the total, as text. Without such a counter the result is
 * undefined.
 */
const plotCount = async () =>
  (await app.page.locator('section[aria-label=Plots] header').innerText()).match(/\d+ \/ (\d+)/)?.[1]
const entries = async (type: string) =>
  (await app.consoleEntries()).filter((entry) => entry.type === type).map(({ text }) => text)

async function scatter(dataset = 'autos', variables = ['wt', 'mpg']) {
  await chart.open()
  await chart.choose(dataset)
  for (const variable of variables) await chart.chip(variable).click()
}

test('dragged variables give a preview, and running gives one plot and its code', async () => {
  await chart.open()
  expect(await chart.preview.innerText()).toBe('Select a dataset to begin.')
  expect(await chart.button('Run & Add to Plots').isDisabled()).toBe(true)
  await chart.dialog.getByRole('combobox', { name: 'Dataset' }).click()
  await app.page.getByRole('option', { name: 'autos' }).waitFor()
  // Escape may close only the list. The dialog has to stay open for the steps that follow.
  await app.page.keyboard.press('Escape')
  await app.page.getByRole('listbox').waitFor({ state: 'detached' })
  await chart.choose('autos')
  await chart.preview.getByText('Map variables to aesthetics to see a preview.').waitFor()

  // The variable is held over the slot without being dropped. It is text, so the slot must say
  // what it needs, and letting go must leave it empty.
  await chart.hold('model', 'Y Axis')
  await expect.poll(() => chart.slot('Y Axis').innerText()).toBe('Needs numeric')
  await app.page.mouse.up()
  await expect.poll(() => chart.slot('Y Axis').innerText()).toBe('drop variable here')

  await chart.drag('wt', 'X Axis')
  await chart.drag('mpg', 'Y Axis')
  await chart.drag('cyl', 'Colour')
  await chart.button('Add Layer').click()
  await chart.button('Smooth').click()
  // An empty string means that the preview came without an error.
  expect(await chart.previewed()).toBe('')
  await chart.image.waitFor()
  const code = await chart.code()
  expect(code).toMatch(/aes\(x = wt, y = mpg, colour = cyl\).*geom_point.*geom_smooth/s)
  // A preview is no plot: the count stays at 1 until the chart is run, and then becomes 2.
  expect(await plotCount()).toBe('1')
  // Without a variable R would only complain.
  expect(chart.previews.filter((asked) => !asked.includes('aes('))).toEqual([])

  await chart.button('Run & Add to Plots').click()
  await chart.dialog.waitFor({ state: 'detached' })
  await expect.poll(plotCount).toBe('2')
  expect((await entries('input')).at(-1)).toContain(code)
})

test('a chart that R refuses is marked, and stays in the dialog when it is run', async () => {
  const plots = await plotCount()
  await scatter()
  // Bars count the rows themselves and take x or y but not both, and both are mapped here.
  // Clearing the Y axis further down therefore cures the chart.
  await chart.button('Bar').click()
  await chart.dialog.getByRole('img', { name: 'This geom conflicts' }).waitFor()
  expect(await chart.previewed()).toMatch(/^Preview error.*must only have an/s)

  await chart.button('Run & Add to Plots').click()
  expect(await chart.dialog.getByRole('alert').innerText()).toContain('must only have an')
  expect((await entries('error')).at(-1)).toContain('must only have an')
  expect(await plotCount()).toBe(plots)

  await chart.slot('Y Axis').getByRole('button', { name: 'Clear' }).click()
  expect(await chart.previewed()).toBe('')
  expect(await chart.dialog.getByRole('alert').count()).toBe(0)
})

test('half-typed colours and sizes stay out of the code, and Enter runs nothing', async () => {
  const inputs = await entries('input')
  await scatter()
  const colour = chart.dialog.getByRole('textbox', { name: 'Fixed Colour' })
  await chart.button('Pick color').click()
  // "#1a" is no whole colour yet, so the code leaves it out; with the rest typed it becomes
  // "#1a2b3c" and goes in.
  await colour.fill('#1a')
  expect(await chart.code()).toContain('geom_point(size = 2)')
  await colour.pressSequentially('2b3c')
  expect(await chart.code()).toContain('geom_point(colour = "#1a2b3c", size = 2)')
  await chart.dialog.getByRole('group', { name: 'Fixed Colour' }).getByText('Clear').click()
  // The field shows a grey although no colour is set, and the code checked below has none.
  expect(await colour.inputValue()).toBe('#888888')

  await chart.tab('Labels')
  await chart.dialog.getByPlaceholder('Chart title…').press('Enter')
  await chart.tab('Theme')
  const size = chart.dialog.getByLabel('Base font size')
  await size.fill('')
  // The field passes through empty and "1" on its way to 12. Correcting either at once would spoil
  // the next digit.
  await size.pressSequentially('12')
  expect(await chart.code()).toMatch(/geom_point\(size = 2\).*base_size = 12/s)
  // Too large a size is brought down to 18 in the code.
  await size.fill('25')
  expect(await chart.code()).toContain('base_size = 18')
  expect(await entries('input')).toEqual(inputs)
})

test('a preview that comes after the code was emptied is dropped', async () => {
  const held: Route[] = []
  // Keeps each preview request waiting until the test lets it go.
  await app.page.route('**/r/plot-preview', (route) => held.push(route))
  await scatter('autos', ['wt'])
  await expect.poll(() => held.length).toBe(1)
  await chart.preview.getByRole('status').waitFor()
  // Hiding the only layer empties the code while its preview is still under way.
  await chart.button('Hide layer').click()
  // Waiting starts before the request is let go, so that its end can't be missed.
  const reply = app.page.waitForEvent('requestfinished', (request) => request.url().endsWith('/r/plot-preview'))
  await held[0]?.continue()
  await reply
  await app.page.unrouteAll()
  await chart.tab('Labels')
  expect(await chart.preview.innerText()).toBe('Map variables to aesthetics to see a preview.')
  expect(await chart.preview.getAttribute('aria-busy')).toBe('false')
})

test('the variables follow the session, and are none for what has no columns', async () => {
  // The new column has to appear in the dialog without a restart, and runs is a bare number with
  // no columns. The next test reads runs again.
  await app.run('autos$power <- autos$hp / autos$wt; runs <- 0')
  await scatter('autos', ['power'])
  await chart.choose('runs')
  await expect.poll(() => chart.dialog.locator('[draggable=true]').count()).toBe(0)
})

test('code typed as the dataset runs neither for the variables nor for the preview', async () => {
  await scatter()
  await chart.previewed()
  // If this were evaluated, even just to list its columns, runs would change from 0 to 1.
  await chart.choose('assign("runs", 1, globalenv())')
  await chart.preview.getByText('Select a dataset to begin.').waitFor()
  expect(await chart.code()).toContain('ggplot(assign("runs", 1, globalenv()),')
  await chart.choose('autos')
  await chart.chip('wt').click()
  // A whole further preview goes through R before runs is read, which gives a stray evaluation
  // time to show.
  await chart.previewed()
  expect(await app.r('cat(runs)')).toBe('0')
})

/**
 * Copies a variable into a new database file and connects it as stored_ plus its name. The later
 * requests need the handle that opening returns.
 */
async function store(name: string) {
  const filePath = join(app.dir, `${name}.Tvik`)
  await app.request('/db/create', { filePath })
  const { handle } = await app.request('/db/open', { filePath })
  await app.request('/db/import-object', { handle, sourceVarName: name, targetName: name })
  await app.request('/db/connect-object', { handle, name, varName: `stored_${name}`, mode: 'connect' })
}

test('a database table, an odd name, a path and a dataset of a package can be charted', async () => {
  await store('autos')
  // The check makes sure that stored_autos really is a database table; with a data frame in memory
  // the test would prove nothing.
  await app.run('`my data` <- mtcars; sheets <- list(first = mtcars); stopifnot(inherits(stored_autos, "tbl_dbi"))')
  for (const dataset of ['stored_autos', 'my data', 'sheets$first', 'mtcars']) {
    await scatter(dataset)
    expect(await chart.previewed(), dataset).toBe('')
  }
})

test('a stored table gives the same chart as the table in memory', async () => {
  // These are types whose details can get lost in a database: a time zone, a unit of time, and
  // levels that run against the alphabet. Losing one could change an axis or the order of the
  // colours.
  await app.run(`trips <- data.frame(
    time = as.POSIXct("2024-07-01 15:00", tz = "America/Los_Angeles") + 3600 * 0:5,
    wait = as.difftime(1:6, units = "hours"), type = factor(c("b", "a"), c("b", "a")))`)
  await store('trips')
  const pictures = []
  for (const dataset of ['trips', 'stored_trips']) {
    await scatter(dataset, ['time', 'wait', 'type'])
    expect(await chart.previewed()).toBe('')
    pictures.push(await chart.image.getAttribute('src'))
  }
  expect(pictures[1]).toBe(pictures[0])
})

test('the geometries of a stored layer, which no chart shows, are not read for it', async () => {
  await app.run('towns <- sf::st_as_sf(data.frame(x = 1:3, y = 1:3, size = 4:6), coords = 1:2, crs = 4326)')
  await store('towns')
  // The coordinates x and y have become the geometry, which leaves size as the only plain column,
  // so it is mapped twice.
  await scatter('stored_towns', ['size', 'size'])
  expect(await chart.previewed()).toBe('')
  // Runs the generated code in R and lists the columns of the chart's data: the row number and
  // size, but no geometry.
  expect(await app.r(`cat(names((${await chart.code()})$data))`)).toBe('_tvik_rowid size')
})

/** One afternoon's work, from two files to a reopened project. Each step stands on what the ones before it left. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { type App, launchApp } from './support/app'
import { ask, connectModel, enableAutopilot, toggleAssistant } from './support/assistant'
import { ChartDriver } from './support/chart'
import { chooseInProjectMenu, tabTitles, untilProjectIdle } from './support/core'
import { EditingDriver } from './support/editing'
import { ExportDriver, findColors } from './support/export'
import { loadData } from './support/load-data'
import { cutOffProviders, type Place, placesIn } from './support/map'
import { serveCounties } from './support/mapserver'
import { serveModel } from './support/model-server'
import { entriesOf } from './support/panels'
import { currentPackages, runR } from './support/r'
import { opaque, StyleDialogs } from './support/styling'
import { ToolDriver } from './support/toolbox'
import { webApis } from './support/web-apis'

/** The table is in another order than the layer, so that only a join by key gives the right rows. */
const FILES = `local({
  nc <- sf::st_read(system.file("shape/nc.shp", package = "sf"), quiet = TRUE)
  shapes <- sf::st_set_crs(sf::st_set_crs(nc[c("NAME", "FIPS")], NA), 4269)
  sf::st_write(shapes, "counties.gpkg", quiet = TRUE)
  write.csv(data.frame(FIPS = nc$FIPS, born = nc$BIR74)[100:1, ], "births.csv", row.names = FALSE)
})`

/**
 * In the order in which the replay must print them, for the comparison is with the joined names.
 */
const RECORDED = ['counties', 'births', 'counties_left', 'counties_left_buffer', 'coast']
/**
 * Finds layers as well as plain tables, because an sf object is a data frame too.
 */
const TABLES = 'names(Filter(is.data.frame, mget(ls(globalenv()), globalenv())))'
/**
 * The counties with more than 10,000 births, in the order of the layer's rows. Wake is the third,
 * which the check of the buffer relies on.
 */
const BUSIEST = 'Forsyth Guilford Wake Mecklenburg Cumberland Onslow'
/**
 * The upper end of the plasma scale, and so the colour of the county with the highest value.
 */
const MOST_BIRTHS = opaque('#f0f921')

let app: App
let map: EditingDriver

beforeAll(async () => {
  // Without a basemap, the colours read from the map come from the layers alone. `no_proxy` keeps
  // requests to the local servers from going through a proxy.
  app = await launchApp({
    size: { width: 1600, height: 900 },
    env: { ...currentPackages(), no_proxy: '127.0.0.1' },
    userDataFiles: { 'basemap.json': { overrideBasemapId: 'none' } },
  })
  map = new EditingDriver(app)
  await cutOffProviders(app)
  // The files are made outside the app's own session, which therefore starts without any of the
  // data.
  await runR(FILES, { cwd: app.dir })
})
afterAll(() => app?.close())

const inDir = (name: string) => join(app.dir, name)
const press = (name: string) => app.page.getByRole('button', { name }).click()
/**
 * `cat` puts a blank between values, so several of them can be compared as one text, such as "sf
 * 100 3 100 2".
 */
const value = (code: string) => app.r(`cat(${code}, "\\n")`)
const plotsPane = () => app.page.getByRole('region', { name: 'Plots' })
/**
 * The address of the image tells one plot from another. Reading it also waits until there is a
 * plot.
 */
const shownPlot = () => plotsPane().getByRole('img', { name: 'R plot' }).getAttribute('src')

/**
 * Looks the county up in `counties`, which no step edits, so the place stays the same after a
 * vertex of `counties_left` has moved.
 */
async function inside(county: string): Promise<Place> {
  const [place] = await placesIn(app, `counties[counties$NAME == ${rStr(county)}, ]`)
  if (!place) throw new Error(`No county is called ${county}`)
  return place
}

/** R code that keeps these objects in a file. */
const keep = (names: string, file: string) => `saveRDS(mget(${names}, globalenv()), ${rStr(inDir(file))})`

/** R code that prints the names of the kept objects which are the same now. */
const unchanged = (file: string) => `local({
  kept <- readRDS(${rStr(inDir(file))})
  cat("\\n", names(kept)[mapply(identical, kept, mget(names(kept), globalenv()))], "\\n")
})`

async function startRecording() {
  // The recording goes to a file that already exists, so there has to be one to choose. What the
  // steps do from here until the replay must be in the script.
  writeFileSync(inDir('road.R'), '# Births by county')
  await press('Record Console')
  await press('Saved file')
  await press('Start Recording')
  await app.chooseFile(inDir('road.R'))
  await app.page.getByRole('button', { name: 'Stop Recording' }).waitFor()
}

async function loadFiles() {
  const { open, browse, button, row, load } = loadData(() => app)
  await open()
  await browse('counties.gpkg')
  await load()
  await open()
  await browse('births.csv')
  await button('Preview Columns').click()
  // The codes consist of digits and would be read as numbers, while the layer has them as text;
  // the join needs the same type on both sides.
  await row('FIPS').getByLabel('Type').selectOption('character')
  await load()
  expect(await value('class(counties)[1], dim(counties), dim(births)')).toBe('sf 100 3 100 2')
}

async function joinThem() {
  const toolbox = new ToolDriver(app, 'Toolbox')
  await toolbox.open('Left Join')
  await toolbox.pick('Left Dataset', 'counties')
  await toolbox.pick('Right Dataset', 'births')
  for (const key of ['Left Key Column', 'Right Key Column']) await toolbox.pick(key, 'FIPS')
  expect(await toolbox.run()).toBe('Done — opened in Data Viewer')
  await toolbox.close()
  // The births of the layer's first two counties. Matched by position, the reversed table would
  // have given those of the last two.
  expect(await value('class(counties_left)[1], counties_left$born[1:2]')).toBe('sf 1091 487')
}

async function colourByBirths() {
  const styles = new StyleDialogs(app)
  await map.add('counties_left')
  await map.toggle('Legend')
  await styles.openForLayer('counties_left')
  await styles.press('By Column', styles.section('Fill Color'))
  await styles.dialog.getByRole('combobox', { name: 'Column' }).selectOption('born')
  await styles.press('plasma')
  // At full opacity nothing below shines through, so the pixel can be compared with the exact
  // colour of the scale.
  await styles.slide('Opacity', 100)
  await styles.close()
  const mecklenburg = await inside('Mecklenburg')
  await expect.poll(() => map.pixel(mecklenburg)).toEqual(MOST_BIRTHS)
}

async function selectBusiest() {
  const query = new ToolDriver(app, 'Select by Query')
  await query.open('Filter Rows')
  await query.addCondition('born', '>', '10000')
  expect(await query.run()).toBe('Selection applied.')
  await query.dialog.waitFor({ state: 'detached' })
  const [wake, ashe] = [await inside('Wake'), await inside('Ashe')]
  await expect.poll(() => map.features('sel-shape-fill', wake)).toHaveLength(1)
  // Needs no wait of its own: the selection is already drawn once Wake is found in it.
  expect(await map.features('sel-shape-fill', ashe)).toEqual([])
}

async function bufferSelection() {
  const toolbox = new ToolDriver(app, 'Toolbox')
  await toolbox.open('Buffer')
  await toolbox.pick('sf Dataset', 'counties_left')
  await toolbox.field('Distance').fill('10')
  await toolbox.field('Units').selectOption('Kilometers')
  // The label proves that the selection from the step before has reached the tool.
  await toolbox.field('Use selected rows only (6 of 100)').waitFor()
  expect(await toolbox.run()).toBe('Done — opened in Data Viewer')
  await toolbox.close()
  expect(await value('counties_left_buffer$NAME')).toBe(BUSIEST)
  // The third row is Wake's buffer. Its edge must lie 10 km from the county, give or take 100
  // metres for the approximation of curves.
  const edge = 'sf::st_boundary(counties_left_buffer[3, ])'
  const metres = await value(`sf::st_distance(counties[counties$NAME == "Wake", ], ${edge})`)
  expect(Math.abs(Number(metres) - 10_000)).toBeLessThan(100)
}

async function correctVertex() {
  const vertices = (layer: string) => `sf::st_coordinates(${layer})[, 1:2]`
  const ashe = await inside('Ashe')
  // Takes the eighth vertex of the first county, Ashe, as the one to drag.
  const [lng = 0, lat = 0] = (await value(`${vertices('counties[1, ]')}[8, ]`)).split(' ').map(Number)
  await map.jumpTo(ashe, 8.5)
  await map.pick(ashe)
  const dropped = await map.dragBy([lng, lat], -20, -20)
  await map.complete()
  await map.save()
  await map.ribbon.getByText('Exit Edit Mode').click()
  // Keeps the vertices that differ from the untouched layer. If more than one had moved, there
  // would be more than two numbers and the comparison would fail. Nine decimals are written out
  // because `cat` alone would round to seven significant digits.
  const moved = `local({
    now <- ${vertices('counties_left')}
    sprintf("%.9f", now[rowSums(now != ${vertices('counties')}) > 0, ])
  })`
  expect((await value(moved)).split(' ').map(Number)).toEqual(dropped.map((degrees) => expect.closeTo(degrees, 6)))
}

async function importFromWfs() {
  const [web, service] = [webApis(app), await serveCounties({ epsg: 32119 })]
  await web.open('WFS')
  await web.addServer(service.url, 'State')
  await web.pick('Feature type', 'Counties')
  await web.previewRows()
  await web.addFilter('NAME', 'is any of', 'Dare', 'Hyde')
  await web.load('coast')
  await map.add('counties_left_buffer', 'coast')
  const hyde = await inside('Hyde')
  await map.jumpTo([-79.5, 35.3], 5.3)
  // At Hyde lie `counties_left` and the new `coast`. The buffers of the six busiest counties don't
  // reach that far, so two is the full count.
  await expect.poll(() => map.features('-fill', hyde)).toHaveLength(2)
}

async function replayRecording() {
  await press('Stop Recording')
  await app.page.getByRole('dialog').getByRole('button', { name: 'Yes' }).click()
  // The import of `coast` was the last recorded step that made an object, so the script is ready
  // once it is mentioned.
  await expect.poll(() => readFileSync(inDir('road.R'), 'utf8')).toContain('coast')
  await app.r(keep(`c(${RECORDED.map(rStr)})`, 'recorded.rds'))
  // The script gets a last part that compares its own objects with those saved from the app and
  // prints the names of the identical ones.
  const script = `${readFileSync(inDir('road.R'), 'utf8')}\n${unchanged('recorded.rds')}`
  const printed = await runR(script, { env: currentPackages() })
  // The script may print other things first, so only the last line is read. A missing name means
  // that the replay gave another result for that object.
  expect(printed.trim().split('\n').at(-1)?.trim()).toBe(RECORDED.join(' '))
}

async function chartBirths() {
  const chart = new ChartDriver(app)
  await app.page.getByRole('button', { name: /^Toggle Plot/ }).click()
  await chart.open()
  await chart.choose('counties_left')
  await chart.button('Histogram').click()
  await chart.drag('born', 'X Axis')
  expect(await chart.previewed()).toBe('')
  await chart.button('Run & Add to Plots').click()
  await chart.dialog.waitFor({ state: 'detached' })
  await shownPlot()
  // The bars must add up to all 100 counties, so none was lost on the way to the chart.
  expect(await value('sum(ggplot2::layer_data(ggplot2::last_plot())$count)')).toBe('100')
}

async function askAboutResult() {
  // The model answers by script: first with code to run, then with a closing text.
  const model = await serveModel({ code: ['cat(counties_left_buffer$NAME)'] }, { text: 'Six counties.' })
  await connectModel(app, model.address)
  await enableAutopilot(app)
  expect(await ask(app, 'Which counties are in [counties_left_buffer]?')).toContain('Six counties.')
  // Mecklenburg's row shows that the model is told of actual values and not just of names. The `s`
  // flag lets the pattern run across lines.
  expect(model.systemPrompt()).toMatch(/- `coast`.*\| Mecklenburg \| 37119 \| 21588 \|/s)
  // What the code printed in R has to come back to the model unchanged.
  expect(model.toolResults()).toEqual([BUSIEST])
  await toggleAssistant(app)
}

async function exportMap() {
  const exports = new ExportDriver(app)
  await app.page.getByRole('tab', { name: 'counties_left [sf]' }).click()
  // The highlight of the selection and the buffer on top would both change the colour that is
  // looked for in the image.
  await press('Clear selection')
  await map.pressInRow('counties_left_buffer', 'Hide')
  await exports.open('IMG')
  await exports.entry('File name').fill('births.png')
  await exports.browse(app.dir)
  await exports.exportImage()
  const { patches } = await findColors(app, inDir('births.png'), [MOST_BIRTHS])
  expect(patches[0]?.count).toBeGreaterThan(50)

  // Remembered so that the wait at the end can tell the exported plot from the chart that was
  // there before.
  const chart = await shownPlot()
  await exports.open('ggplot')
  expect(await exports.code()).toMatch(/counties_left.*born.*coast/s)
  await exports.runInConsole()
  await exports.close()
  await expect.poll(shownPlot).not.toBe(chart)
}

/** What the user would miss. */
async function sights() {
  const layers = (await map.row('coast')).locator('..').getByRole('listitem')
  const listed = await layers.evaluateAll((rows) => rows.map((row) => row.ariaLabel))
  // A button named "Show" means that the layer is still hidden, as the export left it.
  await (await map.row('counties_left_buffer')).getByRole('button', { name: 'Show' }).waitFor()
  await map.press('Escape')
  await map.jumpTo([-79.5, 35.3], 5.3)
  const colours = [await map.pixel(await inside('Mecklenburg')), await map.pixel(await inside('Hyde'))]
  const plots = [await shownPlot()]
  await press('Previous plot')
  plots.push(await shownPlot())
  await press('Next plot')
  const objects = await value(TABLES)
  return { objects, listed, colours, legend: await map.legend.innerText(), plots, tabs: await tabTitles(app) }
}

async function saveAndReopen() {
  const before = await sights()
  expect(before.listed.toSorted()).toEqual(['coast', 'counties_left', 'counties_left_buffer'])
  // Two different plots must be there, or losing one of them would go unnoticed.
  expect(new Set(before.plots).size).toBe(2)
  // A copy kept apart from the project, against which the reopened objects are checked.
  await app.r(keep(TABLES, 'saved.rds'))
  await chooseInProjectMenu(app, 'Save As…')
  await app.chooseFile(inDir('Births.tervikproj'))
  await untilProjectIdle(app)

  await app.relaunch()
  await cutOffProviders(app)
  // The new session starts without the objects, so those found later can only come from the
  // project.
  expect(await value('exists("coast")')).toBe('FALSE')
  await chooseInProjectMenu(app, /^Births/)
  await untilProjectIdle(app)
  await map.drawn()
  expect(await app.page.getByTitle('Unsaved changes').count()).toBe(0)
  // Prints the names of the objects that are identical to the copy; if that equals the full list,
  // none has changed.
  expect(await app.r(unchanged('saved.rds'))).toBe(before.objects)
  expect(await sights()).toEqual(before)
}

/**
 * The order is part of the test: the buffer needs the selection, and the replay needs all that was
 * recorded before it.
 */
const ROAD = [
  startRecording,
  loadFiles,
  joinThem,
  colourByBirths,
  selectBusiest,
  bufferSelection,
  correctVertex,
  importFromWfs,
  replayRecording,
  chartBirths,
  askAboutResult,
  exportMap,
  saveAndReopen,
]

test('two files become a map, a chart, a script and a project that opens as it was left', {
  timeout: 900_000,
}, async () => {
  for (const step of ROAD) {
    // The errors are checked after each step, and the message names the step, so a failure points
    // to where it began.
    await step()
    // The console shows sf's greeting in the colour of errors.
    const errors = (await entriesOf(app, 'error')).filter((text) => !text.startsWith('Linking to GEOS'))
    expect([...app.errors, ...errors], step.name).toEqual([])
  }
})

/*
 * Exercises the map of one running app by moving it, clicking it and reading back its pixels,
 * features and popups, while objects in R are created, changed and removed. R's `counties` is the
 * fixed copy that places and throwaway objects are taken from, whereas `nc` and `elev` are altered
 * by the tests as they go. After each test a selection mode still active is switched off, the
 * layers are removed and the collected errors must be empty. Basemap providers are cut off, which
 * lets a transparent pixel mean that no layer is drawn there.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { GridDriver } from './support/grid'
import { cutOffProviders, LOAD_ELEV, LOAD_NC, MapDriver, type Place, placesIn, watchComplaints } from './support/map'
import { openInViewer } from './support/objects'
import { entriesOf } from './support/panels'

const LUXEMBOURG: Place = [6.1041, 49.7541]
const NOTHING = [0, 0, 0, 0]

let app: App
let map: MapDriver
let wake: Place
let complaints: () => string[]

/**
 * Looks in `counties`, not `nc`, so a place can still be found when `nc` has lost the row or
 * changed its names. An unknown name throws here rather than as a missing coordinate later.
 */
async function county(name: string): Promise<Place> {
  const [place] = await placesIn(app, `counties[counties$NAME == "${name}", ]`)
  if (!place) throw new Error(`No county ${name}`)
  return place
}

/** Does something while R, after that code, computes without a pause. */
async function whileComputing(code: string, act: () => Promise<void>) {
  // The file signals in both directions: R creates it once the code has run, and its removal ends
  // R's loop. That is why it is removed even if the act fails, and why `busy` is awaited only
  // afterwards; awaited any earlier, it would never finish.
  const begun = join(app.dir, 'begun')
  const busy = app.run(`${code}; file.create("begun"); while (file.exists("begun")) NULL`)
  await expect.poll(() => existsSync(begun)).toBe(true)
  await act().finally(() => rmSync(begun))
  await busy
}

/** Runs in the page before React, which reports each of its renders to this hook. */
function countRenders() {
  // React takes up a hook only if it finds it when it loads, with `supportsFiber` set, and
  // `inject` has to hand it an id.
  const onCommitFiberRoot = () => performance.mark('render')
  Object.assign(window, { __REACT_DEVTOOLS_GLOBAL_HOOK__: { supportsFiber: true, inject: () => 1, onCommitFiberRoot } })
}

beforeAll(async () => {
  app = await launchApp()
  map = new MapDriver(app)
  await cutOffProviders(app)
  complaints = watchComplaints(app)
  await app.r(`${LOAD_NC}; counties <- nc; ${LOAD_ELEV}`)
  await app.page.addInitScript(countRenders)
  await openInViewer(app, 'nc')
  wake = await county('Wake')
})
afterEach(async () => {
  if (await map.button(/click to deactivate/).isVisible()) await map.button(/click to deactivate/).click()
  await map.removeAll()
  expect([...app.errors, ...complaints()]).toEqual([])
})
afterAll(() => app?.close())

test('without a network an object is listed, drawn, fitted and identified; the view outlasts the panel', async () => {
  await map.open()
  await map.button('Choose objects…').click()
  const dialog = app.page.getByRole('dialog')
  await dialog.getByText('.GlobalEnv · MULTIPOLYGON · 100 features · EPSG:4267').first().waitFor()
  await dialog.getByText('.GlobalEnv · Raster · 1 band · 90×95 · EPSG:4326').waitFor()
  await app.page.keyboard.press('Escape')

  await map.add('nc')
  const [west = 0, , east = 0] = await map.bounds()
  expect([Math.round(west), Math.round(east)]).toEqual([-85, -75])
  expect(await map.pixel(wake)).not.toEqual(NOTHING)
  // So small on the map that a click also reaches its neighbours, which come first in the table.
  expect(await map.identify(await county('Davie'))).toMatchObject({ NAME: 'Davie', SID74: '1' })
  await map.jumpTo(wake, 7)

  const before = await map.bounds()
  await app.page.getByRole('button', { name: 'Toggle Spatial Editor' }).click()
  await map.open()
  await expect.poll(() => map.pixel(wake)).not.toEqual(NOTHING)
  expect(await map.bounds()).toEqual(before.map((edge) => expect.closeTo(edge, 6)))
})

test('the identify popup keeps numbers and dates on one line, and text within its width', async () => {
  await app.r(`long <- sf::st_sf(
    a_name_that_leaves_no_room = 1234567.12345678, on = as.Date("2024-02-29"), text = strrep("word", 30),
    geometry = sf::st_sfc(sf::st_point(c(8, 47)), crs = 4326))`)
  await map.add('long')
  await map.click([8, 47])
  const values = map.identifyPopup.locator('dd')
  await values.first().waitFor()
  // Height over line height gives the number of lines, 1 for the number and the date. The text is
  // 120 letters without a space, so it may take several, but content wider than its box counts as
  // cut.
  const boxes = await values.evaluateAll((all) =>
    all.map((value) => ({
      lines: Math.round(value.clientHeight / Number.parseFloat(getComputedStyle(value).lineHeight)),
      isCut: value.scrollWidth > value.clientWidth,
    })),
  )
  expect(boxes).toEqual([1, 1, expect.any(Number)].map((lines) => ({ lines, isCut: false })))
  await app.page.keyboard.press('Escape')
})

test('panning and zooming render no component', async () => {
  await map.add('nc')
  await map.drag(wake, [-79, 35])
  await map.drawn()
  const renders = () => app.page.evaluate(() => performance.getEntriesByName('render').length)
  const before = await renders()
  // Zero would mean that the hook is not counting, and the comparison below would then hold
  // without proving anything.
  expect(before).toBeGreaterThan(0)
  await map.drag(wake, [-80, 36], [-78, 35])
  await map.jumpTo(wake, 8)
  expect(await renders()).toBe(before)
})

test('a raster is identified, follows its object, and is stacked, hidden and removed like a vector layer', async () => {
  await app.r('frame <- sf::st_as_sfc(sf::st_bbox(c(xmin = 5.9, ymin = 49.6, xmax = 6.3, ymax = 49.9), crs = 4326))')
  await map.add('elev')
  // The array becomes `6.1041,49.7541` in the template, so `cbind` makes a one-row matrix of it.
  // R's own text for the value is what the popup must show.
  const extracted = await app.r(`cat(terra::extract(elev, cbind(${LUXEMBOURG}))[[1]], "\\n")`)
  await map.jumpTo(LUXEMBOURG, 11)
  expect(await map.identify(LUXEMBOURG)).toEqual({ elevation: extracted })
  const rasterAlone = await map.pixel(LUXEMBOURG)
  expect(rasterAlone[3]).toBe(255)

  await map.add('frame')
  await map.jumpTo(LUXEMBOURG, 11)
  const frameOnTop = await map.pixel(LUXEMBOURG)
  expect(frameOnTop).not.toEqual(rasterAlone)

  await map.toggle('Legend')
  const range = async () => (await map.legend.locator('.tabular-nums > span').allTextContents()).map(Number)
  const doubled = (await range()).map((end) => expect.closeTo(2 * end, 1))
  expect(doubled).toHaveLength(2)
  const newTile = app.page.waitForResponse((response) => response.url().includes('/raster/tile/') && response.ok())
  await app.run('elev <- elev * 2')
  await expect.poll(range).toEqual(doubled)
  await newTile
  await map.drawn()
  // Values and range have both doubled, so each value keeps its colour. New values on the old
  // range, or the reverse, would change the pixel.
  expect(await map.pixel(LUXEMBOURG)).toEqual(frameOnTop)
  await map.toggle('Legend')

  await (await map.row('elev')).getByRole('button', { name: 'Drag to reorder' }).dragTo(await map.row('frame'))
  await expect.poll(() => map.pixel(LUXEMBOURG)).toEqual(rasterAlone)

  await map.pressInRow('elev', 'Hide')
  // Only the frame is left, at an opacity of about 0.3: 76.5 of 255, with a leeway of 5 from the
  // precision of -1.
  await expect.poll(async () => (await map.pixel(LUXEMBOURG))[3]).toBeCloseTo(0.3 * 255, -1)
  await map.pressInRow('frame', 'Hide')
  await expect.poll(() => map.pixel(LUXEMBOURG)).toEqual(NOTHING)
  await map.pressInRow('elev', 'Show')
  await map.pressInRow('frame', 'Show')
  await expect.poll(() => map.pixel(LUXEMBOURG)).toEqual(rasterAlone)

  const unregistered = app.page.waitForResponse('**/raster/unregister')
  await map.pressInRow('elev', 'Remove')
  await unregistered
  await map.pressInRow('frame', 'Remove')
  await expect.poll(() => map.pixel(LUXEMBOURG)).toEqual(NOTHING)
})

test('grid and map share the selection, and identify keeps naming the right row', async () => {
  const grid = new GridDriver(app)
  const isOutlined = async (place: Place) => (await map.features('sel-shape-fill', place)).length > 0
  const [ashe, alleghany, surry] = [await county('Ashe'), await county('Alleghany'), await county('Surry')]
  await map.add('nc')

  await map.button('Selection mode').click()
  await app.page.getByRole('menuitem', { name: 'Lasso Select' }).click()
  await map.drag([-81, 35.7], [-80, 35.7], [-80, 35.2], [-81, 35.2])
  // If the heading does not match, this is NaN and the next check fails. The later counts build on
  // it: with 8 found, 7 are selected after one is unchecked and 9 after two rows are added in the
  // grid.
  const found = Number((await map.pickList.getByRole('heading').innerText()).match(/of (\d+)/)?.[1])
  expect(found).toBeGreaterThan(3)
  await map.pickList.getByRole('checkbox').nth(1).uncheck()
  await map.pickList.getByText(`${found - 1} of ${found} checked`).waitFor()
  await map.button('Apply').click()
  await grid.viewer.getByText(`${found - 1} selected`).waitFor()
  await map.button(/^Lasso Select \(active/).click()

  await grid.scrollTo(0)
  await grid.button('Select rows').click()
  // Rows 1 and 2 are Ashe and Alleghany, both north of the lasso, so each adds one to the
  // selection. The modifier keeps what is already selected.
  for (const row of [1, 2]) await grid.rowNumber(row).click({ modifiers: ['ControlOrMeta'] })
  await grid.viewer.getByText(`${found + 1} selected`).waitFor()
  await expect.poll(() => Promise.all([ashe, alleghany, surry].map(isOutlined))).toEqual([true, true, false])
  await grid.button('Zoom to selected rows').click()
  await map.drawn()
  const [west = 0, , east = 0] = await map.bounds()
  expect(west).toBeLessThan(ashe[0])
  expect(east).toBeGreaterThan(-80)
  expect(east - west).toBeLessThan(4)

  expect(await map.identify(surry)).toMatchObject({ NAME: 'Surry' })
  // Deleting row 1 moves Surry from row 3 to row 2 and Alleghany from 2 to 1. The popup and the
  // outline must follow the county and not the old number.
  await grid.choose(grid.rowNumber(1), 'Delete Row')
  await expect.poll(() => map.pixel(ashe)).toEqual(NOTHING)
  await expect.poll(() => Promise.all([alleghany, surry].map(isOutlined))).toEqual([true, false])
  expect(await map.identify(surry)).toMatchObject({ NAME: 'Surry' })

  await app.run('nc <- nc[order(nc$NAME), ]')
  expect(await map.identify(surry)).toMatchObject({ NAME: 'Surry' })
  expect(await grid.viewer.getByText(/\d+ selected/).count()).toBe(0)
  await app.run('nc$NAME <- toupper(nc$NAME)')
  expect(await map.identify(surry)).toMatchObject({ NAME: 'SURRY' })

  await grid.button('Refresh').click()
  await grid.settled()
  await map.button('Selection mode').click()
  await app.page.getByRole('menuitem', { name: 'Point Select' }).click()
  await map.click(surry)
  await grid.viewer.locator('tr[aria-selected=true]').getByText('SURRY').waitFor()
  // Ashe was deleted, so this click meets no feature and clears the selection.
  await map.click(ashe)
  await grid.viewer.getByText('1 selected').waitFor({ state: 'detached' })
})

// The last column says what a click on Wake gives: a string is the expected `NAME`, null a popup
// without attributes, and undefined skips the click, as border lines leave the inside of a county
// empty.
test.each([
  ['column', 'sf::st_geometry(counties)', 'fill', null],
  ['my data', 'counties', 'fill', 'Wake'],
  ['holes', '{ x <- counties; x$geometry[1:3] <- sf::st_multipolygon(); x }', 'fill', 'Wake'],
  ['valid', 'sf::st_make_valid(sf::st_transform(counties, 32119))', 'fill', 'Wake'],
  ['borders', 'sf::st_cast(counties, "MULTILINESTRING")', 'fill-line', undefined],
  ['shapes', 'geos::as_geos_geometry(sf::st_geometry(counties))', 'fill', null],
])('%s is drawn', async (name, value, element, identified) => {
  await app.run(`\`${name}\` <- ${value}`)
  await map.add(name)
  // That is 100 counties less the three emptied in `holes`.
  expect((await map.features(`-${element}`)).length).toBeGreaterThanOrEqual(97)
  await map.jumpTo(wake, 7)
  if (identified) expect(await map.identify(wake)).toMatchObject({ NAME: identified })
  if (identified !== null) return
  await map.click(wake)
  await map.identifyPopup.getByText('No attributes.').waitFor()
  await map.button('Close').click()
})

test('a layer across the date line is drawn and identified on both sides', async () => {
  await app.r(`fiji <- sf::st_sf(name = "Fiji", geometry = sf::st_as_sfc(crs = 4326,
    "MULTIPOLYGON(((177 -19, 180 -19, 180 -16, 177 -16, 177 -19)), ((-180 -19, -178 -19, -178 -16, -180 -16, -180 -19)))"))`)
  await map.add('fiji')
  // The two parts meet at 180 and span 5 degrees together; a box taken from -180 to 180 would be
  // 360 wide. The 181 used below is -179 counted on past the date line, inside the second part.
  const [west = 0, , east = 0] = await map.bounds()
  expect(east - west).toBeLessThan(10)
  await map.jumpTo([180, -17], 4)
  for (const lng of [178.5, 181]) expect(await map.identify([lng, -17])).toEqual({ name: 'Fiji' })
})

test('what lies round a pole is drawn in its place, and nothing goes round the world', async () => {
  // `round` wraps longitudes into -180 to 180, so 200 becomes -160 and 378 becomes 18. The drift
  // thus runs east from 147 across the date line to 18. The gap from 18 to 147 holds 80 and 130,
  // which would be hit if the line were joined the wrong way round.
  await app.r(`ice <- local({
    round <- function(lng, lat) sf::sf_project("EPSG:4326", "EPSG:3031", cbind((lng + 180) %% 360 - 180, lat))
    coast <- round(c(seq(0, 350, 10), 0), -70)
    sf::st_sf(name = c("shelf", "drift"), geometry = sf::st_sfc(crs = 3031,
      sf::st_polygon(list(coast)), sf::st_linestring(round(seq(147, 378, 3), -55))))
  })`)
  await map.add('ice')
  await map.jumpTo([150, -65], 1)
  for (const lng of [80, 179, 200]) expect(await map.identify([lng, -80])).toEqual({ name: 'shelf' })
  const lines = async (lng: number) => (await map.features('-line', [lng, -55])).length
  expect([await lines(80), await lines(130), await lines(181)]).toEqual([0, 0, 1])
})

test('a raster across the date line is fitted, drawn and identified on both sides', async () => {
  // Two cells of 0.2 degrees that meet at 180: 179.9 lies in the first, with value 1, and 180.1 in
  // the second, with value 2.
  await app.r('isles <- terra::rast(matrix(1:2, 1), extent = terra::ext(179.8, 180.2, -17, -16.8), crs = "EPSG:4326")')
  await map.add('isles')
  const [west = 0, , east = 0] = await map.bounds()
  expect(east - west).toBeLessThan(1)
  await map.jumpTo([179.99, -16.9], 8)
  for (const [i, lng] of [179.9, 180.1].entries()) {
    expect((await map.pixel([lng, -16.9]))[3]).toBe(255)
    expect(await map.identify([lng, -16.9])).toEqual({ 'lyr.1': String(i + 1) })
  }
})

test('Fit shows the whole world, and the north arrow turns with the map', async () => {
  await app.r('globe <- sf::st_as_sfc("POLYGON((-180 -90, 180 -90, 180 84, -180 84, -180 -90))", crs = 4326)')
  await map.add('globe')
  const [west = 0, , east = 0] = await map.bounds()
  expect(east - west).toBeGreaterThan(360)

  await map.toggle('North Arrow')
  const renderer = await map.renderer()
  await renderer.evaluate((shown) => void shown.setBearing(90))
  // With east at the top, north is to the left.
  const arrow = map.panel.getByRole('img', { name: 'North arrow' })
  // `c` is minus the sine of the angle, so a turn by -90 degrees gives 1.
  await expect.poll(() => arrow.evaluate((svg) => new DOMMatrix(getComputedStyle(svg).transform).c)).toBeCloseTo(1)
  await renderer.evaluate((shown) => void shown.setBearing(0))
  await map.toggle('North Arrow')
})

test('Fit shows an object as it is in R by now, but neither waits for a busy R nor takes back a later move', async () => {
  const width = async () => {
    await map.drawn()
    const [west = 0, , east = 0] = await map.bounds()
    return east - west
  }
  await app.run('shown <- counties')
  await map.add('shown')
  await app.run('shown <- shown[shown$NAME == "Wake", ]')
  await map.button('Fit to layers').click()
  await expect.poll(width).toBeLessThan(2)

  await map.jumpTo([0, 0], 2)
  // R now holds all counties again, but while it is busy Fit can go only by the extent known
  // before, that of Wake. Once R is free the new rows arrive, and the view must stay where it was
  // moved in the meantime.
  await app.run('shown <- counties')
  let left: number[] = []
  await whileComputing('NULL', async () => {
    await map.button('Fit to layers').click()
    await expect.poll(width).toBeLessThan(2)
    await map.jumpTo([-75, 30], 3)
    left = await map.bounds()
  })
  await expect.poll(async () => (await map.features('-fill')).length).toBeGreaterThan(50)
  expect(await map.bounds()).toEqual(left)
})

test('clicks answer while R computes, and anew once R has other rows, unless the user has gone on', async () => {
  const [ashe, surry] = [await county('Ashe'), await county('Surry')]
  // By the time `act` runs, R has already reversed the rows and dropped Ashe while the map still
  // shows the old ones: Surry, for one, has gone from row 3 to row 98. Ashe disappearing from the
  // map tells that the new rows have arrived.
  const computeOtherRows = async (act: () => Promise<void>) => {
    await app.run('shown <- counties')
    await map.removeAll()
    await map.add('shown')
    // The first row is Ashe.
    await whileComputing('shown <- shown[nrow(shown):2, ]', act)
    await expect.poll(() => map.features('-fill', ashe)).toEqual([])
    await map.drawn()
  }
  await computeOtherRows(async () => {
    await map.click(wake)
    await map.identifyPopup.getByText('Loading…').waitFor()
  })
  await map.identifyPopup.getByText('Wake').waitFor()
  await computeOtherRows(async () => {
    await map.click(wake)
    await map.identifyPopup.waitFor()
    // Closing the popup withdraws the question; the late answer must not open it again.
    await app.page.keyboard.press('Escape')
  })
  expect(await map.identifyPopup.isVisible()).toBe(false)

  // Counts outlines at Wake, at Surry and, without a place, over the whole map; the last number
  // would betray an outline on a wrong county.
  const outlined = () =>
    Promise.all([wake, surry, undefined].map(async (place) => (await map.features('sel-shape-fill', place)).length))
  await map.button('Point Select').click()
  await computeOtherRows(async () => {
    await map.click(wake)
    await expect.poll(outlined).toEqual([1, 0, 1])
    await app.page.keyboard.down('Shift')
    await map.click(surry)
    await app.page.keyboard.up('Shift')
    await expect.poll(outlined).toEqual([1, 1, 2])
  })
  await expect.poll(outlined).toEqual([1, 1, 2])
})

test('an open pick list outlives code that moves none of its rows, and no other', async () => {
  // Each county is there twice, so one click finds two rows.
  await app.run('shown <- counties[c(1:100, 1:100), ]')
  await map.add('shown')
  await map.button('Point Select').click()
  await map.click(wake)
  await map.pickList.getByText('2 of 2 checked').waitFor()
  await app.run('shown$NAME <- toupper(shown$NAME)')
  // The new names must have reached the map first; a look at the list before that would say
  // nothing.
  await expect.poll(() => map.features('-fill', wake)).toContainEqual(expect.objectContaining({ NAME: 'WAKE' }))
  expect(await map.pickList.isVisible()).toBe(true)
  await app.run('shown <- shown[200:1, ]')
  await map.pickList.waitFor({ state: 'detached' })
})

test('each feature of a mixed layer is drawn as its own kind', async () => {
  await app.r(`mixed <- sf::st_as_sfc(crs = 4326, c("POLYGON((0 0, 1 0, 1 1, 0 0))", "POINT(2 0)",
    "LINESTRING(0 2, 2 2, 2 4)", "GEOMETRYCOLLECTION(MULTIPOINT(3 0, 3 4))"))`)
  await map.add('mixed')
  // The first four lie on the triangle, the point, the line and a member of the collection. The
  // fifth is inside the bend of the line and would be coloured if lines were filled; the sixth is
  // between the two points of the collection and would be if they were joined.
  const places: Place[] = [
    [0.7, 0.3],
    [2, 0],
    [1, 2],
    [3, 4],
    [1.5, 2.5],
    [3, 2],
  ]
  const drawn = await Promise.all(places.map(async (place) => (await map.pixel(place))[3] > 0))
  expect(drawn).toEqual([true, true, true, true, false, false])
})

test('an object that cannot be placed gives a clear error, and the others are still added', async () => {
  await app.r('lost <- sf::st_set_crs(sf::st_transform(counties, 32119), NA)')
  const dialog = await map.chooseObjects('lost')
  await dialog.getByRole('button', { name: 'Add (1)' }).click()
  expect(await dialog.getByRole('alert').innerText()).toMatch(/^Could not add layer: lost: .*CRS/)
  await app.page.keyboard.press('Escape')

  // Chosen alone, the object has its error shown in the dialog; together with one that can be
  // added, the error goes to the console.
  await map.add('counties', 'lost')
  expect(await entriesOf(app, 'error')).toEqual([expect.stringMatching(/^Could not add layer: lost: .*CRS/)])
  expect(await map.pixel(wake)).not.toEqual(NOTHING)
})

/*
 * Edits geometries on the map as a user would and compares the saved R objects with copies taken
 * before or with the places clicked. Most tests begin with `startWith`, which empties the map and
 * resets `nc` and `roads`; they then pick or draw a shape, complete it and save. Until the save an
 * edited shape lives on the map and R keeps its old one, whereas an added row is in R at once. The
 * tests share one app, its map and the two tables opened at the start, so each has to settle its
 * edits before the next begins.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { chooseInProjectMenu, consoleText, untilProjectIdle } from './support/core'
import { EditingDriver } from './support/editing'
import { GridDriver } from './support/grid'
import { cutOffProviders, LOAD_NC, type Place, placesIn } from './support/map'
import { showInViewer } from './support/objects'
import { PanelDriver } from './support/panels'

let app: App
let map: EditingDriver
let grid: GridDriver
let objects: PanelDriver

/**
 * `original` is the copy that each reset starts from. `as_sfc` lets the same checks take sf, bare
 * sfc and geos objects, `vertices` puts them all into longitude and latitude, and `changed_rows`
 * compares with `identical`, so the slightest difference counts as a change.
 */
const R_HELPERS = `
  ${LOAD_NC}
  original <- nc
  as_sfc <- function(x) if (inherits(x, "geos_geometry")) sf::st_as_sfc(x) else sf::st_geometry(x)
  lonlat <- function(x) sf::st_transform(as_sfc(x), 4326)
  vertices <- function(g) sf::st_coordinates(lonlat(g))[, 1:2]
  changed_rows <- function(a, b) which(!mapply(identical, as_sfc(a), as_sfc(b)))
  new_lines <- function() sf::st_sf(id = 1L, geometry = sf::st_sfc(sf::st_linestring(), crs = 4326))
  roads <- new_lines()`

beforeAll(async () => {
  // Without a graphics card every frame costs by the pixel, and each fit to a new layer would take many frames.
  app = await launchApp({ size: { width: 1200, height: 640 } })
  await app.page.emulateMedia({ reducedMotion: 'reduce' })
  objects = new PanelDriver(app, 'Environment')
  map = new EditingDriver(app)
  grid = new GridDriver(app)
  await cutOffProviders(app)
  await app.r(R_HELPERS)
  await objects.show()
  for (const name of ['nc', 'roads']) await objects.choose(name, 'View/Edit')
  await objects.show(false)
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

/**
 * `digits = NA` asks jsonlite for full precision; its default of four decimals would be metres off
 * in degrees. A single R value arrives as an array of one, hence the `[1]` in expectations.
 */
const json = async <T>(code: string): Promise<T> =>
  JSON.parse(await app.r(`cat(jsonlite::toJSON(${code}, digits = NA))`))
const near = (place: Place, digits: number) => place.map((value) => expect.closeTo(value, digits))

async function inside(geometries: string, row: number): Promise<Place> {
  const [place = [0, 0]] = await placesIn(app, `as_sfc(${geometries})[${row}]`)
  return place
}

/** Takes everything off the map, runs the code and puts these objects on it. */
async function startWith(code: string, ...names: string[]) {
  await map.open()
  if (await map.button('Editing').isVisible()) await map.button('Editing').click()
  // Each round takes off one layer, and the Contents button goes with the last. A layer with
  // unsaved edits would ask first and nothing here answers, so tests have to save, undo or discard
  // what they drew.
  while (await map.button(/^Contents/).isVisible()) {
    await map.button(/^Contents/).click()
    await map.panel.getByRole('button', { name: 'Remove' }).first().click()
    await map.press('Escape')
  }
  await app.r(`nc <- original; roads <- new_lines(); ${code}`)
  if (names.length > 0) await map.add(...names)
}

/** Picks a county at close range and drags its first vertex; gives the place where that was dropped. */
async function dragCorner(geometries: string, row: number): Promise<Place> {
  const place = await inside(geometries, row)
  await map.jumpTo(place, 8)
  await map.pick(place)
  return map.dragBy(await json(`vertices(as_sfc(${geometries})[${row}])[1, ]`), 25, 20)
}

async function expectCornerMoved(geometries: string, before: string, row: number, dropped: Place) {
  expect(await json(`changed_rows(${geometries}, ${before})`)).toEqual([row])
  // A ring's first vertex is also its last, so both must be where the pointer let go, within half
  // a millionth of a degree, while those between must be exactly equal. This holds for a feature
  // of one ring; with a hole, the first and last rows would belong to different rings.
  const [now, was] = await Promise.all([geometries, before].map((g) => json<Place[]>(`vertices(as_sfc(${g})[${row}])`)))
  expect(now).toEqual([near(dropped, 6), ...(was ?? []).slice(1, -1), near(dropped, 6)])
  expect(await app.r(`sf::st_crs(as_sfc(${geometries})) == sf::st_crs(as_sfc(${before}))`)).toBe('[1] TRUE')
}

test.each([
  ['as it is read', 'NULL'],
  ['in a projected CRS', 'nc <- sf::st_transform(nc, 32119)'],
])('a dragged vertex of a county is saved, and nothing else: %s', async (_crs, code) => {
  await startWith(`${code}; before <- nc`, 'nc')
  await showInViewer(app, 'nc')
  await grid.button('Refresh').click()
  await grid.settled()
  // Columns out of sight are not drawn, so the geometry at the far right must be scrolled to
  // before its cell can be read.
  await grid.scroller.evaluate((rows) => rows.scrollTo({ left: rows.scrollWidth }))
  const cell = grid.row(1).locator('td').last()
  await expect.poll(() => cell.textContent()).toMatch(/^MULTIPOLYGON/)
  const oldText = await cell.textContent()

  const dropped = await dragCorner('nc', 1)
  await map.press('Enter')
  expect(await json('changed_rows(nc, before)')).toEqual([])
  await map.save()
  await map.ribbon.getByRole('button', { name: /^Finish/ }).click()

  await expectCornerMoved('nc', 'before', 1, dropped)
  expect(await app.r('identical(sf::st_drop_geometry(nc), sf::st_drop_geometry(before))')).toBe('[1] TRUE')
  await grid.settled()
  const [x = 0] = await json<number[]>('sf::st_coordinates(nc[1, ])[1, 1]')
  // Divides the first number after the opening brackets by R's. A ratio near 1 allows for digits
  // cut from the cell's text and works for degrees and metres alike.
  await expect
    .poll(async () => Number(/\(\(\(([-\d.]+)/.exec((await cell.textContent()) ?? '')?.[1]) / x)
    .toBeCloseTo(1, 5)
  expect(await cell.textContent()).not.toBe(oldText)
})

test('the same in a bare sfc, an odd name, a GeoPackage layer, geos, and an environment beside a namesake', async () => {
  // The order counts twice: `before` is built from it, and path i is later compared with
  // `before[[i + 1]]`. Each object holds a different pair of counties, so none lies on top of
  // another on the map.
  const paths = ['shapes', '`my data`', 'packaged$geom', 'fast', 'e1$nc']
  const code = `shapes <- nc$geometry[1:2]
    \`my data\` <- nc[11:12, ]
    sf::st_write(nc[21:22, ], "nc.gpkg", quiet = TRUE); packaged <- sf::st_read("nc.gpkg", quiet = TRUE)
    fast <- geos::as_geos_geometry(sf::st_transform(nc[36:37, ], 32119))
    e1 <- new.env(); e1$nc <- nc[80:81, ]
    before <- list(${paths.join(', ')})`
  await startWith(code)
  const dialog = await map.chooseObjects('shapes', 'my data', 'packaged', 'fast')
  await dialog.getByText(/^e1 · /).click()
  await dialog.getByRole('button', { name: /^Add/ }).click()
  await dialog.waitFor({ state: 'detached' })

  const drops: [string, Place][] = []
  for (const path of paths) {
    drops.push([path, await dragCorner(path, 2)])
    await map.complete()
  }
  await map.save()
  for (const [i, [path, dropped]] of drops.entries()) await expectCornerMoved(path, `before[[${i + 1}]]`, 2, dropped)
  expect(await app.r('rm(e1); identical(nc, original)')).toBe('[1] TRUE')
})

const AT_SEA: Place[] = [
  [-77, 33],
  [-75, 33],
  [-75, 34.5],
  [-77, 34],
]
const attributeForm = () => map.panel.getByRole('dialog', { name: /^New feature/ })

async function drawNewCounty() {
  await showInViewer(app, 'nc')
  await grid.button('Add Feature').click()
  await map.inSession()
  await map.jumpTo([-76, 34.5], 6)
  await map.clickAll(...AT_SEA)
  // The next clicks make a triangular hole. Of the places looked up later, (-76.7, 33.5) lies in
  // the filled part and (-75.7, 33.5) in the hole, which at that longitude reaches from 33.3 up to
  // 33.825.
  await map.press('h')
  await map.clickAll([-76.3, 33.3], [-75.5, 33.3], [-75.5, 34])
  await map.press('Enter')
}

test('a new feature with a hole and a name is saved and stays on the map; another is undone', async () => {
  await startWith('NULL', 'nc')
  await drawNewCounty()
  await attributeForm().getByLabel('SID74').fill('12,500')
  await map.press('Enter')
  await attributeForm().getByText('"12,500" is not a number').waitFor()
  await attributeForm().getByLabel('SID74').fill('12500')
  await attributeForm().getByLabel('NAME').fill('Atlantis')
  await map.press('Enter')
  await attributeForm().waitFor({ state: 'detached' })
  await map.press('Escape')
  await map.save()
  // The 2 counts the rings of the new polygon, outline and hole. The class is that of the whole
  // column, which a plain polygon among multipolygons would have turned into a mixed one.
  expect(await app.r('cat(nrow(nc), nc$NAME[101], class(nc$geometry)[1], length(nc$geometry[[101]][[1]]))')).toBe(
    '101 Atlantis sfc_MULTIPOLYGON 2',
  )
  expect(await map.features('-fill', [-76.7, 33.5])).toMatchObject([{ NAME: 'Atlantis' }])
  expect(await map.features('-fill', [-75.7, 33.5])).toEqual([])

  await startWith('NULL', 'nc')
  await drawNewCounty()
  await attributeForm().getByRole('button', { name: 'Skip', exact: true }).click()
  await map.ribbon.getByRole('button', { name: /^Finish/ }).click()
  // The row is in R as soon as the feature is added, so there are two steps to take back: the
  // shape and the row.
  await map.press('Control+z', 'Control+z')
  await map.saveButton.waitFor({ state: 'detached' })
  expect(await app.r('cat(nrow(nc), length(changed_rows(nc, original)), identical(nc$NAME, original$NAME))')).toBe(
    '100 0 TRUE',
  )
  await map.drawn()
  expect(await map.features('-fill', [-76.7, 33.5])).toEqual([])
})

async function drawRoad() {
  await showInViewer(app, 'roads')
  // `startWith` has put a new `roads` behind the open table, so the grid must load it before a row
  // is chosen.
  await grid.button('Refresh').click()
  await grid.settled()
  await grid.choose(grid.cell(1, 2), 'Draw Geometry')
  await map.inSession()
}

test('arcs are saved as arcs, and each edit starts from the one before', async () => {
  await startWith('NULL', 'roads')
  await drawRoad()
  await map.jumpTo([8, 46], 7)
  await map.clickAll([7.2, 46], [7.6, 46])
  await map.press('a')
  await map.clickAll([7.8, 46.2], [8, 46])
  await map.choose(/^Segment type/, 'Tangent Curve')
  await map.click([8.6, 45.8])
  await map.complete()
  await map.save()
  expect(await app.r('as.character(sf::st_geometry_type(roads))')).toBe('[1] "COMPOUNDCURVE"')
  const pieces = () => json<Place[][]>('lapply(roads$geometry[[1]], unclass)')
  const drawn = await pieces()
  const [start = [0, 0], end = [0, 0]] = [drawn[0]?.[0], drawn[1]?.at(-1)]
  // One straight piece of 2 points and one of arcs with 5: each arc adds a middle and an end to
  // the point before it, so two arcs make 1 + 2 + 2.
  expect(drawn.map((piece) => piece.length)).toEqual([2, 5])

  await map.pick([7.3, 46])
  const newStart = await map.dragBy(start, -20, 0)
  await map.complete()
  // The second edit begins before the first is saved. Had it started from the line as R has it,
  // saving would have lost the moved start.
  await map.pick([7.3, 46])
  const newEnd = await map.dragBy(end, 0, 20)
  await map.complete()
  await map.save()
  expect((await pieces()).flat()).toEqual([near(newStart, 9), ...drawn.flat().slice(1, -1), near(newEnd, 9)])
  await drawRoad()
  await map.choose(/^Segment type/, 'Straight Line')
  // After a menu was used with the pointer, the keys are the drawing's again.
  await map.press('Escape')
  await map.ribbon.waitFor({ state: 'detached' })
})

test('a border is traced the other way round at an offset, and a vertex is typed', async () => {
  const square = 'sf::st_as_sfc("POLYGON((10 60, 10.2 60, 10.2 60.1, 10 60.1, 10 60))", crs = 4326)'
  await startWith(`field <- sf::st_sf(geometry = ${square})`, 'field')
  await drawRoad()
  await map.jumpTo([10.1, 60.05], 9)
  // The line is to follow the border at 500 metres. Tab switches to the other way round, so the
  // trace goes west from (10.05, 60), up the western side and back to (10.05, 60.1).
  await map.press('o')
  await map.ribbon.getByTitle(/^Perpendicular offset/).fill('500')
  await map.click([10.05, 60])
  await map.press('Tab')
  await map.click([10.05, 60.1])
  await map.press('d')
  await map.ribbon.getByPlaceholder('lng,lat · d100 a45').fill('d1000 a90')
  await map.press('Enter')
  await map.ribbon.getByRole('button', { name: /^Complete/ }).click()
  await map.save()
  await map.ribbon.getByRole('button', { name: /^Finish/ }).click()

  // Clockwise along the western border, so the right-hand side is the inside.
  const line = await json<Place[]>('vertices(roads)')
  // Four vertices come from the trace, namely its start, two western corners and its end; the
  // fifth is the typed one.
  expect(line).toHaveLength(5)
  const metres = (a: string, b: string) => json<number[]>(`as.numeric(sf::st_distance(${a}, ${b}))`)
  const point = (rows: string) =>
    `sf::st_sfc(sf::st_point(colMeans(vertices(roads)[${rows}, , drop = FALSE])), crs = 4326)`
  const [offset = 0] = await metres(point('2:3'), 'sf::st_boundary(field)')
  expect(Math.abs(offset - 500)).toBeLessThan(5)
  // At 60 degrees north a degree of longitude is about 55.7 kilometres, so 500 metres are 0.009
  // degrees and the typed 1000 metres 0.018.
  expect(line[1]?.[0]).toBeCloseTo(10.009, 3)
  expect(await metres(point('4'), point('5'))).toEqual([expect.closeTo(1000, 1)])
  expect(line[4]).toEqual([expect.closeTo((line[3]?.[0] ?? 0) + 0.018, 3), expect.closeTo(line[3]?.[1] ?? 0, 4)])
})

test('a dragged vertex snaps to its neighbour, a release outside ends the drag, and Cancel leaves no trace', async () => {
  // The neighbour's corner at 1.5000001 is off a round number only in the seventh decimal, so the
  // saved vertex shows whether snapping took the exact coordinate or one near it.
  const squares = '"POLYGON((0 0, 1 0, 1 1, 0 1, 0 0))", "POLYGON((1.5 0, 2 0, 2 1, 1.5000001 1, 1.5 0))"'
  await startWith(`plots <- sf::st_sf(geometry = sf::st_as_sfc(c(${squares}), crs = 4326))`, 'plots')
  await map.jumpTo([1, 0.5], 6)
  await map.pick([0.5, 0.5])
  await map.ribbon.getByTitle('Toggle snapping').click()
  await map.drag([1, 1], [1.45, 1.05])
  await expect.poll(() => map.features('-fill', [1.2, 0.9])).toHaveLength(1)

  // Escape belongs to the menu, and the right button drags nothing.
  await map.ribbon.getByTitle('Choose tool').click()
  await app.page.getByRole('menu').waitFor()
  await map.press('Escape')
  const { mouse } = app.page
  const corner = await map.point([0, 0])
  await mouse.click(corner.x, corner.y, { button: 'right' })
  await app.page.getByRole('menuitem', { name: 'Delete vertex' }).waitFor()
  await map.press('Escape')
  await app.page.getByRole('menu').waitFor({ state: 'detached' })

  // The pointer still rests on the corner from the right click, so this press grabs that vertex.
  // If the release beyond the map were missed, the moves below would go on dragging it and the
  // saved corner would not be (0, 0).
  await mouse.down()
  await mouse.move(300, corner.y, { steps: 3 })
  await mouse.up()
  await mouse.move(corner.x, corner.y + 100)
  await map.press('Control+z')
  await mouse.move(corner.x, corner.y + 120)
  await map.complete()
  await map.save()
  expect(await json('vertices(plots[1, ])')).toEqual([
    [0, 0],
    [1, 0],
    [1.5000001, 1],
    [0, 1],
    [0, 0],
  ])

  await map.pick([0.5, 0.5])
  // Moves the whole shape off its place. Escape has to bring it back without leaving an edit to
  // save.
  await map.press('m')
  await map.drag([0.5, 0.5], [0.5, -1])
  await expect.poll(() => map.features('-fill', [0.5, 0.5])).toHaveLength(0)
  await map.ribbon.getByTitle('Toggle snapping').click()
  await map.press('Escape')
  await expect.poll(() => map.features('-fill', [0.5, 0.5])).toHaveLength(1)
  expect(await map.saveButton.isVisible()).toBe(false)
})

test('shapes drawn on a repeated copy of the world are stored in the real one, and the map never shifts', async () => {
  // Four empty polygons, one row for each shape. Only the first row is chosen by hand; the drawing
  // goes on to the next by itself.
  await startWith('roads <- sf::st_sf(id = 1:4, geometry = sf::st_sfc(rep(list(sf::st_polygon()), 4), crs = 4326))')
  const { y: top } = (await map.canvas.boundingBox()) ?? {}
  await drawRoad()
  // Longitude 370 is 10 on the next copy of the world, so these shapes must be stored 360 less:
  // 366 to 368 becomes 6 to 8.
  await map.jumpTo([370, 0], 4)
  await map.press('r')
  await map.click([366, 0])
  // Shift makes the rectangle a square: 2 degrees wide, it becomes 2 high although the click is at
  // latitude 1.
  await app.page.keyboard.down('Shift')
  await map.click([368, 1])
  await app.page.keyboard.up('Shift')
  await map.press('c')
  await map.clickAll([371, 0], [372, 0])
  await map.press('f')
  await map.drag([373, -2], [375, -2], [375, 2])
  // A ring across 180° stays in one piece.
  await map.jumpTo([180, 0], 4)
  await map.press('d')
  await map.clickAll([178, 0], [182, 0], [182, 2])
  await map.complete()
  expect(await map.canvas.boundingBox()).toMatchObject({ y: top })
  await map.save()
  const boxes = await json('lapply(roads$geometry, function(g) round(as.numeric(sf::st_bbox(g))))')
  expect(boxes).toEqual([
    [6, 0, 8, 2],
    [10, -1, 12, 1],
    [13, -2, 15, 2],
    [178, 0, 182, 2],
  ])
})

test('clicks add points, whose edits follow a row deleted in the grid; a picked point moves', async () => {
  await startWith('roads <- sf::st_as_sf(data.frame(id = 1:2, x = 7:8, y = 46), coords = 2:3, crs = 4326)', 'roads')
  await map.jumpTo([7.5, 46], 6)
  await map.pick([8, 46])
  const moved = await map.dragBy([8, 46], 0, 40)
  await map.ribbon.getByRole('button', { name: /^Complete/ }).click()
  await map.press('Escape')
  await map.ribbon.getByRole('button', { name: 'Add Point(s)' }).click()
  await map.inSession()
  const clicks = [await map.onPixel([7, 47]), await map.onPixel([8, 47])]
  for (const { x, y } of clicks) {
    await map.press('s', 'd')
    await app.page.mouse.click(x, y)
  }
  // The moved point counts one and each new point two, for its row and its geometry: 1 + 2 * 2 =
  // 5.
  await map.button('Save Edits (5)').waitFor()
  await map.ribbon.getByRole('button', { name: 'End Draw' }).click()

  await showInViewer(app, 'roads')
  await expect.poll(() => grid.column(1)).toEqual(['1', '2', 'NA', 'NA'])
  // The other rows move up by one, so the pending edits of rows 2 to 4 must now be written to rows
  // 1 to 3.
  await grid.choose(grid.rowNumber(1), 'Delete Row')
  await expect.poll(() => grid.column(1)).toEqual(['2', 'NA', 'NA'])
  await map.save()
  expect(await json('vertices(roads)')).toEqual(
    [moved, ...clicks.map(({ place }) => place)].map((place) => near(place, 9)),
  )
})

/** Runs in the page: its requests have a hundredth of their time, until the returned function is called. */
function shortenMinutes(): () => void {
  const { prototype } = XMLHttpRequest
  const timeout = Object.getOwnPropertyDescriptor(prototype, 'timeout') ?? {}
  // Spreading the old descriptor keeps the getter and lets the property be defined again when the
  // original is put back. A timeout of 60000 set meanwhile becomes 600 milliseconds.
  Object.defineProperty(prototype, 'timeout', {
    ...timeout,
    set(ms) {
      timeout.set?.call(this, ms / 100)
    },
  })
  return () => void Object.defineProperty(prototype, 'timeout', timeout)
}

/** Runs in the page: resolves when a request that R doesn't answer has taken a minute. */
const untilTimeout = (url: string) =>
  new Promise<void>((resolve) => {
    const request = new XMLHttpRequest()
    request.open('GET', url)
    // Goes through the shortened setter as well, so the wait is 0.6 seconds while that is in
    // place. The promise settles on a timeout alone; if R answered, the test would hang here until
    // its own limit.
    request.timeout = 60_000
    request.ontimeout = () => resolve()
    request.send()
  })

test('a point that is clicked while R computes for more than a minute waits for it', async () => {
  await startWith('roads <- sf::st_as_sf(data.frame(x = 7:8, y = 46), coords = 1:2, crs = 4326)', 'roads')
  await map.button('Edit').click()
  await map.ribbon.getByRole('button', { name: 'Add Point(s)' }).click()
  await map.inSession()

  // A handle keeps the returned function in the page, where it is called later; a plain `evaluate`
  // could not bring a function back.
  const restore = await app.page.evaluateHandle(shortenMinutes)
  const running = app.run('while (!file.exists("go")) Sys.sleep(0.02)')
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  // Listening begins before the click, or the request could be missed. The minute below starts
  // only once this request is out, so a limit of a minute on it has run out first.
  const asked = app.page.waitForRequest('**/spatial/column')
  await map.click([7.5, 46.2])
  await asked
  await app.page.evaluate(untilTimeout, `${(await app.rServer()).address}/health`)
  writeFileSync(join(app.dir, 'go'), '')
  await running
  await restore.evaluate((restore) => restore())
  await map.button('Save Edits (2)').waitFor()
  await map.ribbon.getByRole('button', { name: 'End Draw' }).click()

  // Who waits for R must be able to end what it computes.
  const again = app.run('while (!file.exists("end")) Sys.sleep(0.02)')
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  await map.saveButton.click()
  await map.saveDialog.getByRole('button', { name: 'Save selected' }).click()
  await map.press('Escape')
  await map.saveDialog.waitFor({ state: 'detached' })
  writeFileSync(join(app.dir, 'end'), '')
  await again
  await map.save()
})

test('an edited line stays as it is when the question for another is left for a session', async () => {
  const lines = 'c("LINESTRING(7 46, 8 46)", "LINESTRING(7 47, 8 47)")'
  await startWith(`roads <- sf::st_sf(id = 1:2, geometry = sf::st_as_sfc(${lines}, crs = 4326))`, 'roads')
  await map.pick([7.5, 46])
  const moved = await map.dragBy([8, 46], 0, -40)
  await map.press('Enter')
  await map.panel.getByTitle('Session Manager').click()
  await app.page.getByRole('dialog', { name: 'Sessions' }).locator('[aria-current=true]').click()
  await map.press('Escape', 'd')
  await map.clickAll([7.2, 46.5], [7.8, 46.5])
  await map.press('Enter')
  await map.save()
  // Only the dragged end of the first line differs from the start. The line drawn at latitude 46.5
  // must not have replaced either of the two.
  const left: Place[] = [[7, 46], moved, [7, 47], [8, 47]]
  expect(await json('vertices(roads)')).toEqual(left.map((place) => near(place, 9)))
})

test('a double click draws the point of one row', async () => {
  await startWith(
    'roads <- before <- sf::st_as_sf(data.frame(id = 1:3, x = 7:9, y = 46), coords = 2:3, crs = 4326)',
    'roads',
  )
  await drawRoad()
  const { x, y } = await map.point([7.5, 46.2])
  // A double click is two clicks, and the second must not go on to draw the point of row 2.
  await app.page.mouse.dblclick(x, y)
  await map.press('Escape')
  await map.save()
  expect(await json('changed_rows(roads, before)')).toEqual([1])
})

test.each(['Remove Layer', 'Delete Session'])('%s takes added rows out of R, or removes nothing', async (title) => {
  await startWith('NULL')
  const menu = map.panel.getByTitle('Session Manager')
  if (await menu.isVisible()) {
    await menu.click()
    await app.page.getByRole('button', { name: 'New Session' }).click()
  }
  await map.add('nc')
  await drawNewCounty()
  await attributeForm().getByRole('button', { name: 'Skip', exact: true }).click()
  await map.ribbon.getByRole('button', { name: /^Finish/ }).click()
  // Reversing the rows puts the added one first, so taking out row 101 would remove a county. The
  // question stays open with its refusal and all 101 rows remain; reversing once more restores the
  // order, and the same button then succeeds.
  await app.r('nc <- nc[101:1, ]')

  const question = app.page.getByRole('dialog', { name: title })
  if (title === 'Remove Layer') await (await map.row('nc')).getByRole('button', { name: 'Remove' }).click()
  else {
    await menu.click()
    await app.page.getByRole('button', { name: 'Delete session' }).last().click()
    await question.getByText('nc (1 geometry edit · 1 row added)').waitFor()
  }
  const confirm = question.getByRole('button', { name: /^(OK|Delete)$/ })
  await confirm.click()
  await question.getByText('nc has changed in R').waitFor()
  expect(await app.r('nc <- nc[101:1, ]; nrow(nc)')).toBe('[1] 101')
  await confirm.click()
  await question.waitFor({ state: 'detached' })
  expect([await map.saveButton.isVisible(), await app.r('nrow(nc)')]).toEqual([false, '[1] 100'])
})

test('a session is renamed, and deleted with the layers that only it holds', async () => {
  await startWith('NULL', 'nc')
  const menu = map.panel.getByTitle('Session Manager')
  const list = app.page.getByRole('dialog', { name: 'Sessions' })
  await menu.click()
  await list.getByRole('button', { name: 'New Session' }).click()
  await map.add('roads')
  await menu.click()
  // Enter keeps the name without its outer blanks, and Escape drops the one typed, so `Survey` is
  // what remains.
  for (const [name, key] of [
    [' Survey ', 'Enter'],
    ['Other', 'Escape'],
  ] as const) {
    await list.getByRole('button', { name: 'Rename session' }).last().click()
    await list.getByLabel('Session name').fill(name)
    await map.press(key)
  }
  expect(await menu.textContent()).toBe('Survey')

  await list.getByRole('button', { name: 'Delete session' }).last().click()
  await app.page.getByRole('dialog', { name: 'Delete Session' }).getByRole('button', { name: 'Delete' }).click()
  await (await map.row('nc')).waitFor()
  expect(await map.button(/^Contents/).textContent()).toBe('Contents (1)')
  await map.press('Escape')
})

test('ice round a pole is drawn up to there again once its edited coast was saved', async () => {
  // The ring runs round the pole at 70 degrees south. In the polar projection it encloses the
  // pole, but in longitude and latitude it is a line across the map, which has to be closed along
  // the pole before it can contain (30, -78).
  await startWith(
    `ice <- sf::st_sf(geometry = sf::st_sfc(sf::st_polygon(list(
      sf::sf_project("EPSG:4326", "EPSG:3031", cbind(c(seq(5, 175, 10), seq(-175, 5, 10)), -70))
    )), crs = 3031))`,
    'ice',
  )
  const isShown = async () => (await map.features('-fill', [30, -78])).length > 0
  await map.jumpTo([0, -70], 2)
  await map.pick([30, -78])
  await map.dragBy([5, -70], 0, -25)
  await map.complete()
  await map.save()
  await expect.poll(isShown).toBe(true)
  // One more object would push a later test's out of the panel's sight.
  await app.r('rm(ice)')
})

test('after sorting in place, Save refuses and no county changes; removing the layer asks first', async () => {
  // `setorder` sorts columns in memory, and after a reset `nc` shares them with `original`. The
  // deep copy keeps the starting point of later tests from being sorted as well.
  await startWith('nc <- data.table::copy(nc)', 'nc')
  await dragCorner('nc', 1)
  await map.complete()
  await app.run('data.table::setorder(nc, NAME); before <- data.table::copy(nc)')
  await map.saveButton.click()
  await map.saveDialog.getByRole('button', { name: 'Save selected' }).click()
  await map.saveDialog.getByRole('alert').waitFor()
  expect((await app.consoleEntries()).at(-1)).toEqual({
    type: 'error',
    text: expect.stringContaining('nc has changed in R'),
  })
  expect(await app.r('identical(nc, before)')).toBe('[1] TRUE')
  await map.saveDialog.getByRole('button', { name: 'Cancel' }).click()

  const question = app.page.getByRole('dialog', { name: 'Remove Layer' })
  // The second round finds the edit still counted, which shows that Cancel kept the layer. After
  // OK the edit is gone and R's table is as it was.
  for (const answer of ['Cancel', 'OK']) {
    await map.button('Save Edits (1)').waitFor()
    await (await map.row('nc')).getByRole('button', { name: 'Remove' }).click()
    await question.getByText('This layer has 1 unsaved geometry edit(s).').waitFor()
    await question.getByRole('button', { name: answer }).click()
  }
  await map.saveButton.waitFor({ state: 'detached' })
  expect([await map.button(/^Contents/).isVisible(), await app.r('identical(nc, before)')]).toEqual([false, '[1] TRUE'])
})

test('another project is opened only after the edits are settled, and no undo reaches into it', async () => {
  const other = join(app.dir, 'other.tervikproj')
  // The other project gets a doubled `nc` of 200 rows, which tells it from the one edited here
  // with 100.
  await startWith('nc <- rbind(nc, nc)')
  await chooseInProjectMenu(app, 'Save As…')
  await app.chooseFile(other)
  await untilProjectIdle(app)

  await startWith('NULL', 'nc')
  for (const row of [1, 2]) {
    await dragCorner('nc', row)
    await map.complete()
  }
  await showInViewer(app, 'nc')
  await grid.button('Add Feature').click()
  await map.inSession()
  await app.page.getByRole('button', { name: 'Toggle Spatial Editor' }).click()

  await chooseInProjectMenu(app, /^other/)
  await map.saveDialog.getByText('2 geometry edits · 1 row added').waitFor()
  await map.discard()
  await app.page.getByRole('button', { name: "Don't Save" }).click()
  await expect.poll(() => consoleText(app)).toContain('Project loaded: other')
  await untilProjectIdle(app)
  await map.open()
  await map.click([0, 0])
  // As many undos as there were steps before, two shapes and one row. None may touch the loaded
  // `nc`, which has the same name as the table they belonged to.
  await map.press('Control+z', 'Control+z', 'Control+z')
  expect(await app.r('cat(nrow(nc), length(changed_rows(nc, rbind(original, original))))')).toBe('200 0')
  expect(await map.saveButton.isVisible()).toBe(false)
})

test('a drawing outlives R: the advised line brings its project back, and Save Edits works', async () => {
  // `outline` holds a pointer into terra's memory, which plain saving in R does not carry over.
  // Its one row at the end shows that such objects come back too.
  await startWith('before <- nc; outline <- terra::vect(nc[1, ])', 'nc')
  await chooseInProjectMenu(app, 'Save As…')
  // The quotes, the blank and the letter beyond ASCII have to survive in the line that the console
  // advises.
  await app.chooseFile(join(app.dir, `it's "mine" ü.tervikproj`))
  await untilProjectIdle(app)
  const dropped = await dragCorner('nc', 1)
  await map.press('Enter')
  await app.killR()
  await expect.poll(() => consoleText(app)).toContain('bring only the objects back')
  // Runs the advised line just as the console shows it. The dragged corner was completed but not
  // saved, so it has to come from the map and not from the project.
  await app.run(/^load\(.*\)$/m.exec(await consoleText(app))?.[0] ?? '')
  await map.save()
  await expectCornerMoved('nc', 'before', 1, dropped)
  expect(await app.r('nrow(outline)')).toBe('[1] 1')
})

test('a database feature is saved under its key although other tiles were loaded meanwhile', async () => {
  await startWith('NULL')
  const filePath = join(app.dir, 'counties.Tvik')
  await app.request('/db/create', { filePath })
  const { handle } = await app.request('/db/open', { filePath })
  await app.request('/db/import-object', { handle, sourceVarName: 'original', targetName: 'counties' })
  await app.request('/db/connect-object', { handle, name: 'counties', varName: 'counties', mode: 'connect' })
  await objects.show()
  await objects.search('counties')
  await objects.choose('counties', 'Send to spatial editor')
  await objects.show(false)
  // The fit comes once R has told the table's extent.
  await expect.poll(() => map.features('-fill')).not.toEqual([])
  await map.drawn()

  const [wake, cherokee] = [await inside('original', 37), await inside('original', 81)]
  await map.jumpTo(wake, 8)
  await expect.poll(() => map.features('-fill', wake)).toMatchObject([{ NAME: 'Wake' }])
  const dropped = await dragCorner('original', 37)
  // Leaves Wake with its edit still open, so that tiles round Cherokee are loaded. The edit has to
  // keep the key of its own row, or the save could miss it.
  await map.jumpTo(cherokee, 8)
  await expect.poll(() => map.features('-fill', cherokee)).toMatchObject([{ NAME: 'Cherokee' }])
  await map.press('Enter')
  await map.save()

  expect(await consoleText(app)).toContain("[Tvik] Saved 1 geometry edit(s) to 'counties'.")
  // Row 37 alone may differ; the other counties must come back from the database identical to
  // `original`.
  await expectCornerMoved('tvik_materialize(counties)', 'original', 37, dropped)
})

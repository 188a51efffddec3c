/** Basemaps, sending to the map, and layers that come back: after a reload, from a project and after R has died. */
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { SpatialLayer } from '../ui/layers/types'
import { type App, launchApp } from './support/app'
import { chooseInProjectMenu, openSettings, seedUserFile, untilProjectIdle, userFile } from './support/core'
import {
  cutOffProviders,
  LOAD_ELEV,
  LOAD_NC,
  MapDriver,
  type Place,
  placesIn,
  STAND_IN_COLOR,
  standInProviders,
} from './support/map'
import { entriesOf, PanelDriver } from './support/panels'
import { opaque, StyleDialogs } from './support/styling'

/**
 * Each place is longitude, then latitude. `AT_SEA` lies off the coast with no county over it, so
 * its pixel shows the basemap by itself.
 */
const WAKE: Place = [-78.6, 35.8]
const AT_SEA: Place = [-76, 34]
const LUXEMBOURG: Place = [6.1, 49.75]

let app: App
let map: MapDriver
let objects: PanelDriver
let styles: StyleDialogs

// One app serves the tests in turn, and the map is not cleared between them: `nc`, added and
// labelled in the first test, still counts in the second and comes back with the project in the
// third.
beforeAll(async () => {
  app = await launchApp({ userDataFiles: { 'basemap.json': { overrideBasemapId: 'mapbox-satellite' } } })
  map = new MapDriver(app)
  objects = new PanelDriver(app, 'Environment')
  styles = new StyleDialogs(app)
  await cutOffProviders(app)
  await app.r(`${LOAD_NC}; ${LOAD_ELEV}`)
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

async function setMapboxKey(key: string) {
  const section = await openSettings(app, 'Basemaps')
  await section.getByLabel('Mapbox', { exact: true }).fill(key)
  await app.page.keyboard.press('Tab')
  await app.page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
}

test('a keyed basemap is slid beneath the layers, and keys stay out of the log', async () => {
  // The listener has to be in place before a key is typed, or the line about the refused request
  // could be missed.
  const logged: string[] = []
  app.page.on('console', (message) => logged.push(message.text()))
  await map.add('nc')
  const withoutBasemap = await map.pixel(WAKE)
  const asked = await standInProviders(app, 'pk.valid')

  await setMapboxKey('pk.refused')
  await expect.poll(() => logged.filter((line) => line.includes('(401)'))).not.toEqual([])
  expect([...logged, app.log].join('\n')).not.toContain('pk.refused')
  expect(await map.pixel(WAKE)).toEqual(withoutBasemap)

  // A handle keeps the source object itself in the page, so that a later `===` can tell whether it
  // is still the same one; a value copied out to the test would have lost its identity.
  const source = await (await map.renderer()).evaluateHandle((m) =>
    m.getSource(Object.keys(m.getStyle().sources)[0] ?? ''),
  )
  await setMapboxKey('pk.valid')
  await expect.poll(() => map.pixel(AT_SEA)).toEqual(STAND_IN_COLOR)
  expect(asked).toContain('https://api.mapbox.com/v4/mapbox.satellite.json?secure&access_token=pk.valid')
  const [, , blue, alpha] = await map.pixel(WAKE)
  expect([blue > 50, alpha]).toEqual([true, 255])
  // The same source as before: the features were not sent again.
  expect(await (await map.renderer()).evaluate((m, old) => m.getSource(old?.id ?? '') === old, source)).toBe(true)

  await styles.openForLayer('nc', 'Label settings')
  await styles.dialog.getByRole('switch').click()
  await styles.dialog.getByRole('textbox', { name: 'Label template' }).fill('{NAME}')
  await styles.close()
  // Labels need glyphs, which are asked for with the key in the URL. Waiting for the failed glyph
  // makes sure that such a message is logged before the log is searched for the key.
  await expect.poll(() => map.features('-labels')).not.toEqual([])
  await expect.poll(() => logged.join('\n')).toContain('Unable to load glyph')
  expect(asked).toContainEqual(expect.stringMatching(/\/fonts\/v1\/.*access_token=pk.valid$/))
  expect([...logged, app.log].join('\n')).not.toContain('pk.valid')
})

/**
 * Reads the file anew at each call, so a poll sees what the app has written since. Gives undefined
 * while the file or the layer is missing.
 */
const storedLayer = (name: string): SpatialLayer | undefined =>
  userFile(app, 'spatial-layers.json')?.layers.find((layer: SpatialLayer) => layer.name === name)

test('a sent object keeps its column and its curves; what cannot be sent is told in the console', async () => {
  // `arcs` has a geometry column not called `geometry` and a true curve; `lost` has projected
  // coordinates but no CRS; `parts` holds an element that shares its name with the object `arcs`.
  await app.run(`arcs <- sf::st_sf(geom = sf::st_as_sfc("CIRCULARSTRING(0 0, 1 1, 2 0)", crs = 4326))
    lost <- sf::st_set_crs(sf::st_transform(nc, 32119), NA); parts <- list(arcs = nc)`)
  await objects.show()
  await objects.choose('arcs', 'Send to spatial editor')
  await expect
    .poll(() => storedLayer('arcs'))
    .toMatchObject({ columnName: 'geom', geometryType: 'CIRCULARSTRING', colLib: 'sf' })
  await map.pressInRow('arcs', 'Remove')

  await objects.unfold(objects.row('parts'))
  await objects.choose(objects.row('arcs', 4), 'Send to spatial editor')
  await objects.choose('lost', 'Send to spatial editor')
  await expect
    .poll(() => entriesOf(app, 'error'))
    .toEqual([expect.stringContaining('parts$arcs is part of a list'), expect.stringContaining('CRS')])
  // Only `nc` is left: `arcs` was removed above, and neither refused object has become a layer.
  await map.button('Contents (1)').waitFor()
})

/** Stores 200,000 points of a projected grid, 100 m apart, and connects them as `points`; gives the place of one. */
async function connectPoints(): Promise<Place> {
  // `expand.grid` varies x fastest, so row 100250 is 200 full runs of 500 plus 250: x = 625000, y
  // = 220100. That is within 100 m of the middle of the grid, so one place serves as both a point
  // and the centre. `coords` uses up x and y, which leaves `label` as the only attribute.
  await app.run(`grid <- expand.grid(x = 600000 + 100 * 1:500, y = 200000 + 100 * 1:400)
    grid <- sf::st_as_sf(cbind(grid, label = paste0("p", seq_len(nrow(grid)))), coords = 1:2, crs = 32119)`)
  const [place = WAKE] = await placesIn(app, 'grid[100250, ]')
  const databases = new PanelDriver(app, 'Databases')
  seedUserFile(app, 'database-prefs.json', { workspaceFolder: app.dir })
  await databases.show()
  await databases.button('Create').click()
  await styles.dialog.getByRole('textbox', { name: 'Database name' }).fill('survey')
  await styles.press('Create')
  await databases.row('(empty)').first().waitFor()

  await objects.search('grid')
  await objects.choose('grid', 'Save to database', '• survey')
  await databases.choose(databases.row('grid').first(), 'Connect to dataset…')
  await styles.dialog.getByRole('textbox').fill('points')
  await styles.press('Connect')
  // With the object gone from R, the points can come only from the database.
  await app.r('rm(grid)')
  return place
}

test('a database layer is there at every zoom, and all layers come back with a project and after a crash', async () => {
  await map.add('elev')
  const centre = await connectPoints()
  await objects.search('points')
  await objects.choose('points', 'Send to spatial editor')
  await expect.poll(async () => (await map.features('-circle')).length).toBeGreaterThan(0)
  await expect.poll(() => storedLayer('points')?.tileSource?.fullBbox).toHaveLength(4)
  const [west = 0, south = 0, east = 0, north = 0] = storedLayer('points')?.tileSource?.fullBbox ?? []
  expect([(west + east) / 2, (south + north) / 2]).toEqual(centre.map((degrees) => expect.closeTo(degrees, 1)))
  await styles.openForLayer('points')
  await styles.press('By Column', styles.section('Fill Color'))
  expect(await styles.dialog.getByRole('option').allTextContents()).toEqual(['label (cat)'])
  // From here on the points are drawn by a `-symbol` layer instead of the `-circle` one, which is
  // why `showsPoints` looks there.
  await styles.press('square')
  await styles.slide('Size', 10)
  await styles.section('Fill Color').getByRole('textbox').fill('#ff0000')
  await styles.close()

  const showsPoints = async (zoom: number) => {
    // The wait for the tile starts before the jump, as the answer could otherwise come first.
    // Below zoom 13 the tile is cut short and the panel says so, as at 1 and 8; at 15, 16 and 17
    // it is complete and the notice must be gone.
    const tile = app.page.waitForResponse(
      (response) => response.url().endsWith('/spatial-tile') && response.request().postDataJSON()?.zoom === zoom,
    )
    await map.jumpTo(centre, zoom)
    expect(await (await tile).json()).toMatchObject({ success: true, truncated: zoom < 13 })
    await expect.poll(async () => (await map.features('-symbol')).length).toBeGreaterThan(0)
    await expect.poll(() => map.panel.getByText('points: only the first 5,000 features').isVisible()).toBe(zoom < 13)
  }
  for (const zoom of [1, 8, 17]) await showsPoints(zoom)
  await expect.poll(() => map.pixel(centre)).toEqual(opaque('#ff0000'))
  await map.click(centre)
  await map.button('Next layer').click()
  await map.identifyPopup.getByText('p100250').waitFor()
  await map.button('Close').click()

  const bundle = join(app.dir, 'maps.tervikproj')
  await chooseInProjectMenu(app, 'Save As…')
  await app.chooseFile(bundle)
  await untilProjectIdle(app)
  await app.relaunch()
  await cutOffProviders(app)
  await chooseInProjectMenu(app, /^maps/)
  await untilProjectIdle(app)

  // The three are `nc`, `elev` and `points`. The labels looked for below were set in the first
  // test, so they show that styling is restored too.
  await map.button('Contents (3)').waitFor()
  await showsPoints(15)
  await map.jumpTo(WAKE, 6)
  await expect.poll(() => map.features('-labels')).toContainEqual(expect.objectContaining({ NAME: 'Wake' }))
  await map.jumpTo(LUXEMBOURG, 8)
  await expect.poll(async () => (await map.pixel(LUXEMBOURG))[3]).toBe(255)

  // The raster died with R; the database is opened again.
  const reopened = app.page.waitForResponse('**/db/open')
  await app.killR()
  await reopened
  // `nc` and `points` outlive R. Zoom 16 was not visited before, so its tile has to be asked for
  // after the crash.
  await map.button('Contents (2)').waitFor()
  await showsPoints(16)
}, 300_000)

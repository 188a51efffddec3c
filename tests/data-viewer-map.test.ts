/*
 * Drives one launched app through the data grid and the map together, checking that a pick on the
 * map reaches the grid and that row commands in the grid reach the map. The tests share that app
 * and its R objects and run in order: the sorting of `sites` in the second test is still in force
 * when the third adds a feature. After each test the app must have collected no errors.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { GridDriver } from './support/grid'
import { cutOffProviders, MapDriver } from './support/map'
import { openInViewer, showInViewer } from './support/objects'

let app: App
let grid: GridDriver
let map: MapDriver

beforeAll(async () => {
  app = await launchApp()
  grid = new GridDriver(app)
  map = new MapDriver(app)
  await cutOffProviders(app)
  await app.r(`
    sites <- sf::st_as_sf(data.frame(id = 1:60, x = 1:60, y = 10), coords = c("x", "y"), crs = 4326)
    plain <- data.frame(id = 1)
    plain$g <- geos::as_geos_geometry("POINT (1 2)")`)
  await openInViewer(app, 'sites', 'plain')
  await map.add('sites')
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const centreLongitude = async () => {
  const [west = 0, , east = 0] = await map.bounds()
  return (west + east) / 2
}

test('a feature picked on the map is scrolled into view in the grid', async () => {
  await map.button(/^Point Select/).click()
  await map.jumpTo([50, 10], 6)
  await map.click([50, 10])
  await expect.poll(() => grid.viewer.locator('tr[aria-selected="true"] th').allTextContents()).toEqual(['50'])
  await grid.button('Clear selection').click()
  await map.button(/^Point Select/).click()
})

test('zooming finds a row where it is now, after the console has sorted the layer', async () => {
  await app.run('sites <- sites[60:1, ]')
  await grid.button('Refresh').click()
  await grid.scrollTo(0)
  // Sorting from 60 down to 1 has put id 59 into row 2, and its x is 59, so the map must centre
  // there. Going by the old order would give 2.
  await grid.choose(grid.rowNumber(2), 'Zoom to this row')
  await expect.poll(centreLongitude).toBeCloseTo(59, 3)
  await grid.button('Zoom to layer extent').click()
  // The points span 1 to 60, hence (1 + 60) / 2 = 30.5.
  await expect.poll(centreLongitude).toBeCloseTo(30.5, 3)
})

test('the grid follows a new feature to its row, also under a renamed geometry column', async () => {
  await grid.rename(2, 'place')
  await expect.poll(() => grid.headers()).toEqual(['id integer', 'place sfc_POINT'])
  await grid.button('Add Feature').click()
  await grid.cell(61, 2).locator('[aria-current]').waitFor()
  await map.drawn()
  await map.click([30, 20])
  await expect.poll(async () => (await map.features('circle', [30, 20])).length).toBeGreaterThan(0)
})

test('a column that does not tell its geometry type asks for one', async () => {
  await showInViewer(app, 'plain')
  // This column is a geos vector whose class names no geometry type, so Draw Geometry leads to a
  // further list.
  await grid.button('Redraw geometry for this row').click()
  await app.page.getByRole('menuitem', { name: 'Draw Geometry' }).click()
  await app.page.getByRole('menuitem', { name: 'Multipolygon' }).click()
  await grid.cell(1, 2).locator('[aria-current]').waitFor()
})

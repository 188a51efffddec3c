/*
 * Drives raster styling through the dialog and checks the result at both ends: the pixels drawn on
 * the map and the requests sent to R's server. One application serves the tests in turn; a page
 * listener collects tile addresses and registration bodies, and the R session holds the rasters
 * `elev`, `photo` and `cover`. Each test adds the layer it needs, and the styling is cleared after
 * it.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { RasterSymbologyPayload } from '@/core/r/protocol'
import { type App, launchApp } from './support/app'
import { cutOffProviders, LOAD_ELEV, MapDriver, type Place } from './support/map'
import { opaque, StyleDialogs } from './support/styling'

/** In the lowest valley of `elev`, beneath its stretch. */
const VALLEY: Place = [6.3708, 49.5125]
/**
 * One point in the middle of each half of the 10 by 10 degree rasters made below: the halves meet
 * at longitude 5.
 */
const [WEST, EAST]: [Place, Place] = [
  [2.5, 5],
  [7.5, 5],
]

let app: App
let map: MapDriver
let styles: StyleDialogs
let registrations: { layerId: string; symbology: RasterSymbologyPayload }[] = []
let tiles: string[] = []

beforeAll(async () => {
  app = await launchApp()
  map = new MapDriver(app)
  styles = new StyleDialogs(app)
  await cutOffProviders(app)
  // Listens before the map is opened, so the first registration is seen too. The handler reads the
  // variables anew at each request, which is why tests can replace the arrays.
  app.page.on('request', (request) => {
    if (request.url().includes('/raster/tile/')) tiles.push(request.url())
    if (request.url().endsWith('/raster/register') && request.method() === 'POST') {
      registrations.push(request.postDataJSON())
    }
  })
  // `halves` fills ten rows with five west and five east cells. In `photo` the west is (200, 0, 0)
  // and the east (0, 100, 50).
  await app.r(`${LOAD_ELEV}
    halves <- function(west, east) terra::rast(terra::ext(0, 10, 0, 10), nrows = 10, ncols = 10, crs = "EPSG:4326",
      vals = rep(c(west, east), each = 5, times = 10))
    photo <- setNames(c(halves(200, 0), halves(0, 100), halves(0, 50)), c("red", "green", "blue"))
    cover <- halves(1, 2)
    levels(cover) <- data.frame(id = 1:2, kind = c("forest", "water"))
    terra::coltab(cover) <- data.frame(value = 1:2, color = c("#228833", "#4477aa"))`)
  await map.open()
  await map.toggle('Legend')
})
beforeEach(() => {
  registrations = []
})
afterEach(async () => {
  await styles.clear()
  expect(app.errors).toEqual([])
})
// If the launch itself fails, `app` is still undefined here.
afterAll(() => app?.close())

const entry = (name: string) => styles.dialog.getByRole('spinbutton', { name })
const halves = () => Promise.all([map.pixel(WEST), map.pixel(EAST)])

/** Runs in the page, all in one go, so that even a slow machine stays within the delay. */
function typeInTurn(input: Element, texts: string[]) {
  // Calls the prototype's setter on the input, past a `value` property that a UI library may have
  // put on the element itself, then reports the change as typing would.
  for (const text of texts) {
    Reflect.set(HTMLInputElement.prototype, 'value', text, input)
    input.dispatchEvent(new Event('input', { bubbles: true }))
  }
}

test('a ramp is one request under the same id, a run of changes too, and opacity is none', async () => {
  await map.add('elev')
  expect(await map.pixel(VALLEY)).toEqual(opaque('#440154'))
  await styles.openForLayer('elev')
  await styles.dialog.getByRole('img', { name: 'Histogram' }).waitFor()
  expect(await styles.dialog.getByRole('button', { name: 'RGB' }).isDisabled()).toBe(true)

  // Forgets the tiles of the first drawing, so the set below holds only the queries that follow
  // the new ramp.
  tiles = []
  await styles.press('terrain')
  await expect.poll(() => map.pixel(VALLEY)).toEqual(opaque('#00a600'))
  expect(new Set(tiles.map((url) => new URL(url).search))).toEqual(new Set(['?v=2']))
  expect(await styles.dialog.getByRole('figure').textContent()).toMatch(/INT2S.*min 141.*max 547/)

  await styles.slide('Opacity', 50)
  // Half of 255 is 127.5, so either rounding is accepted.
  await expect.poll(async () => (await map.pixel(VALLEY))[3]).toBeOneOf([127, 128])
  await entry('Low %').evaluate(typeInTurn, ['5', '10', '0'])
  await styles.dialog.getByText('Rendering 141 – 502.86').waitFor()
  const layerId = registrations[0]?.layerId
  // Three registrations in all: adding the layer (2), the ramp (still 2) and the typed run, of
  // which only the last value, 0, is sent. The opacity adds none.
  expect(registrations).toMatchObject([2, 2, 0].map((pLow) => ({ layerId, symbology: { stretch: { pLow } } })))
})

test('a custom range starts at what is rendered, takes negative numbers, and is sent by a closed dialog', async () => {
  await map.add('elev')
  await styles.openForLayer('elev')
  await styles.dialog.getByRole('combobox', { name: 'Stretch' }).selectOption('Custom Range')
  expect(await entry('Min').inputValue()).toBe('200')
  await entry('Min').selectText()
  // Key by key, the text passes through "-" and "-10.", which the field must not rewrite on the
  // way.
  await entry('Min').pressSequentially('-10.5')
  // An emptied maximum is sent as 0. The range is then -10.5 to 0, and the valley, at 141 or more,
  // lies above it and takes the ramp's top colour.
  await entry('Max').fill('')
  await styles.press('Done')
  await expect.poll(() => map.pixel(VALLEY)).toEqual(opaque('#fde725'))
  await expect.poll(() => registrations.at(-1)?.symbology.stretch).toMatchObject({ min: [-10.5], max: [0] })
})

test('a refused change is told in the dialog, and the map keeps its styling', async () => {
  await map.add('elev')
  await styles.openForLayer('elev')
  // Empties the body of one registration, so that R refuses it; the next one passes unchanged.
  await app.page.route('**/raster/register', (route) => route.continue({ postData: '{}' }), { times: 1 })
  await styles.press('reds')
  await styles.dialog.getByRole('alert').getByText('name is required').waitFor()
  expect(await map.pixel(VALLEY)).toEqual(opaque('#440154'))

  // Dark red at the low end is the inverted `reds`: the dialog has kept the refused choice, and
  // the next change sends it along.
  await styles.dialog.getByLabel('Invert').check()
  await expect.poll(() => map.pixel(VALLEY)).toEqual(opaque('#67000d'))
  expect(await styles.dialog.getByRole('alert').count()).toBe(0)
})

test('three bands are drawn as red, green and blue, in the chosen order', async () => {
  await map.add('photo')
  // Each band is stretched on its own, so 200, 100 and 50 all become 255 in their half: red in the
  // west, cyan in the east.
  expect(await halves()).toEqual([opaque('#ff0000'), opaque('#00ffff')])
  await map.legend.getByText('RGB (red, green, blue)').waitFor()
  await styles.openForLayer('photo')
  // Waits from before the selection, as the request could otherwise be over before anyone listens.
  const histogram = app.page.waitForRequest((request) => !!request.postData()?.includes('"band":3'))
  await styles.dialog.getByRole('combobox', { name: 'R', exact: true }).selectOption('3: blue')
  await styles.dialog.getByRole('combobox', { name: 'B', exact: true }).selectOption('1: red')
  await histogram
  await expect.poll(halves).toEqual([opaque('#0000ff'), opaque('#ffff00')])
})

test('a factor raster is drawn in the colours of its levels, and as numbers once it has none', async () => {
  const byCategory = [opaque('#228833'), opaque('#4477aa')]
  await map.add('cover')
  expect(await halves()).toEqual(byCategory)
  expect(await map.legend.locator('span').allTextContents()).toEqual(['forest', 'water'])
  await styles.openForLayer('cover')
  expect(await styles.dialog.getByRole('listitem').allTextContents()).toEqual(['forest', 'water'])
  await styles.press('Singleband')
  // Taken as numbers, the two codes 1 and 2 are the ends of the range and so of the ramp.
  await expect.poll(halves).toEqual([opaque('#440154'), opaque('#fde725')])
  await styles.press('Reset to defaults')
  await expect.poll(halves).toEqual(byCategory)

  await styles.close()
  // The new raster has neither levels nor a colour table. The map has to follow the changed
  // variable by itself, with the dialog closed.
  await app.run('cover <- halves(5, 9)')
  await expect.poll(halves).toEqual([opaque('#440154'), opaque('#fde725')])
})

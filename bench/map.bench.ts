/*
 * Measures two things on the map: adding 20,000 polygons, and identifying a point among 200,000
 * after R has evaluated something. The first is held against the sum of R writing the layer to a
 * file and a bare page drawing that file in a browser of its own, fed by a small local server. The
 * second is held against the same click without an evaluation before it. Both tests use one app,
 * and each loads its own data.
 */
import { createReadStream } from 'node:fs'
import { basename, join } from 'node:path'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { findBrowser } from '../scripts/browser.mjs'
import { type App, launchApp } from '../tests/support/app'
import { cutOffProviders, MapDriver } from '../tests/support/map'
import { serve } from '../tests/support/web-server'
import { median, report, timeOf } from './figure'

const RUNS = 3
const RENDERER = join(import.meta.dirname, '../node_modules/maplibre-gl/dist')

let app: App
beforeAll(async () => {
  app = await launchApp()
  await cutOffProviders(app)
})
afterAll(() => app?.close())

/** Draws the file as a fill and an outline, like a new layer; its title becomes the time that took. */
const barePage = ({ width, height }: { width: number; height: number }) => `<!doctype html>
<div id="map" style="width: ${width}px; height: ${height}px"></div>
<script type="module">
  import { Map } from './maplibre-gl.mjs'
  const start = performance.now()
  const sources = { cells: { type: 'geojson', data: location.origin + '/cells.geojson' } }
  const layers = ['fill', 'line'].map((type) => ({ id: type, type, source: 'cells' }))
  new Map({ container: 'map', bounds: [0, 45, 10, 50], fitBoundsOptions: { padding: 40 }, style: { version: 8, sources, layers } })
    .once('idle', () => (document.title = performance.now() - start))
</script>`

async function bareDrawing(file: string, size: { width: number; height: number }): Promise<number> {
  const address = await serve((request, response) => {
    // Three kinds of request are told apart: the data, the renderer's modules, and the page for
    // the rest. The basename looks up each module directly in the dist folder.
    const [url = ''] = request.url?.split('?') ?? []
    if (url.endsWith('.geojson')) return createReadStream(file).pipe(response)
    if (!url.endsWith('.mjs')) return response.setHeader('Content-Type', 'text/html').end(barePage(size))
    return createReadStream(join(RENDERER, basename(url))).pipe(response.setHeader('Content-Type', 'text/javascript'))
  })
  // A browser of its own: the application's lets no foreign page in.
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    headless: false,
    args: ['--ozone-platform=headless'],
  })
  const page = await browser.newPage()
  await page.goto(address)
  // Until the drawing is done the title converts to 0, which is falsy, so the wait goes on.
  const time = await (await page.waitForFunction(() => Number(document.title))).jsonValue()
  await browser.close()
  return time
}

test('adding a layer', async () => {
  const map = new MapDriver(app)
  const file = join(app.dir, 'cells.geojson')
  // Centres lie about 0.0503 apart and the radius is 0.024, so the 200 × 100 polygons do not
  // touch. They are buffered before the coordinate system is set, which keeps the radius in plain
  // coordinate units.
  await app.run(`cells <- local({
    centres <- sf::st_as_sf(expand.grid(x = seq(0, 10, length.out = 200), y = seq(45, 50, length.out = 100)), coords = 1:2)
    shapes <- sf::st_set_crs(sf::st_geometry(sf::st_buffer(centres, 0.024, nQuadSegs = 4)), 4326)
    sf::st_sf(id = seq_along(shapes), name = paste("Cell", seq_along(shapes)), value = sqrt(seq_along(shapes)), geometry = shapes)
  })`)
  await map.open()
  // The bare page gets the size of the app's canvas, so both draw the same area.
  const size = (await map.canvas.boundingBox()) ?? { width: 0, height: 0 }

  const times = { ours: [] as number[], writing: [] as number[], drawing: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    const dialog = await map.chooseObjects('cells')
    // With the button focused beforehand, the time starts at Enter and leaves out choosing the
    // object.
    await dialog.getByRole('button', { name: 'Add (1)' }).focus()
    const add = async () => {
      await app.page.keyboard.press('Enter')
      await dialog.waitFor({ state: 'detached' })
      await map.drawn()
    }
    times.ours.push(await timeOf(add, 1))
    // This place lies in the polygon centred near 5.0251, 47.5253, so an empty answer means that
    // the layer is missing.
    if ((await map.features('-fill', [5.025, 47.525])).length === 0) throw new Error('The layer was not drawn')
    // The layer is taken off and the view moved away, so the next run adds it afresh.
    await map.pressInRow('cells', 'Remove')
    await map.jumpTo([0, 20], 2)

    // With delete_dsn the later runs can replace the file that the first one wrote.
    const write = `sf::st_write(cells, ${rStr(file)}, delete_dsn = TRUE, quiet = TRUE)`
    times.writing.push(1000 * Number(await app.r(`cat(system.time(${write})[["elapsed"]])`)))
    times.drawing.push(await bareDrawing(file, size))
  }

  // Writing and drawing add up to one baseline: with 400 and 600 ms, the app may take 1,500 ms.
  const [ours, writing, drawing] = [median(times.ours), median(times.writing), median(times.drawing)]
  const detail = `${ours.toFixed(0)} ms; R writes the file in ${writing.toFixed(0)} ms, a bare page draws it in ${drawing.toFixed(0)} ms`
  report({
    name: '20,000 polygons from "Add" to drawn',
    value: ours / (writing + drawing),
    limit: 1.5,
    unit: 'times',
    detail,
  })
})

test('identify after an evaluation', async () => {
  const map = new MapDriver(app)
  await app.run(
    `wells <- sf::st_as_sf(cbind(id = 1:2e5, expand.grid(x = 1:500 / 50, y = 45 + 1:400 / 50)), coords = 2:3, crs = 4326)`,
  )
  await map.add('wells')
  await map.jumpTo([5, 48], 11)
  // Wells lie 0.02 apart, and the clicks walk over them four to a row: click 0 at 4.96, 47.98,
  // click 3 at 5.02, 47.98, click 4 at 4.96, 48. The eleven clicks hit eleven different wells.
  let clicks = 0
  async function identify() {
    // Another point each time: the popup keeps the rows it has read.
    const { x, y } = await map.point([4.96 + (clicks % 4) / 50, 47.98 + Math.floor(clicks++ / 4) / 50])
    const time = await timeOf(async () => {
      await app.page.mouse.click(x, y)
      // Looks at every frame; a locator looks ever more rarely.
      await app.page.waitForFunction(() => document.querySelector('[aria-label=Identify] dl > div') !== null)
    }, 1)
    await app.page.keyboard.press('Escape')
    await map.drawn()
    return time
  }
  // The first identify only warms up, and its time is dropped.
  await identify()
  const times = { before: [] as number[], after: [] as number[] }
  for (let run = 0; run < 5; run++) {
    times.before.push(await identify())
    // The expression leaves wells as it was, so a slower identify after it comes from the
    // evaluation and not from changed data.
    await app.run('1 + 1')
    times.after.push(await identify())
  }
  const [before, after] = [median(times.before), median(times.after)]
  const detail = `${after.toFixed(0)} ms against ${before.toFixed(0)} ms`
  report({
    name: 'identify among 200,000 points after 1 + 1, against before',
    value: after / before,
    limit: 1.2,
    unit: 'times',
    detail,
  })
})

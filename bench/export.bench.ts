/*
 * Measures two parts of exporting a map: saving a full HD picture, against the renderer drawing
 * and encoding the same size alone, and typing a title while the R code preview follows. Functions
 * handed to evaluate do the timing in the page, so the driver's round trips stay out of it. The
 * setup puts the nc layer, a legend and a north arrow on the map; the second test later swaps nc
 * for 20,000 polygons to see whether typing slows with the data.
 */
import type { MapLibreMap } from 'maplibre-gl'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { ExportDriver } from '../tests/support/export'
import { cutOffProviders, LOAD_NC, MapDriver } from '../tests/support/map'
import { median, report } from './figure'

const RUNS = 5
const KEYSTROKES = 200

let app: App
let map: MapDriver
let exports: ExportDriver

beforeAll(async () => {
  app = await launchApp()
  map = new MapDriver(app)
  exports = new ExportDriver(app)
  await cutOffProviders(app)
  await app.r(LOAD_NC)
  await map.add('nc')
  await map.toggle('Legend')
  await map.toggle('North Arrow')
})
afterAll(() => app?.close())

/** Runs in the page: the renderer alone draws at full HD and encodes its canvas. */
async function drawBare(renderer: MapLibreMap): Promise<number> {
  const { style } = renderer.getContainer()
  const { cssText } = style
  const start = performance.now()
  Object.assign(style, { width: '1920px', height: '1080px' })
  // Idle comes once the renderer has finished drawing at the new size, so the canvas encoded next
  // is complete.
  await renderer.resize().once('idle')
  renderer.getCanvas().toDataURL('image/png')
  const time = performance.now() - start
  // Brings back the old size and waits for it outside the time, so the export that follows starts
  // from a settled map.
  style.cssText = cssText
  await renderer.resize().once('idle')
  return time
}

/** Runs in the page: from the press on "Export" until the dialog has gone. */
async function timeExport(dialog: Element): Promise<number> {
  const start = performance.now()
  dialog.querySelector<HTMLElement>('[type=submit]')?.click()
  // Only changes among the direct children of the body are seen; at each one the check is whether
  // the dialog is still in the document.
  await new Promise((resolve) =>
    new MutationObserver(() => dialog.isConnected || resolve(null)).observe(document.body, { childList: true }),
  )
  return performance.now() - start
}

test('a picture of the map', async () => {
  const times = { ours: [] as number[], bare: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    times.bare.push(await (await map.renderer()).evaluate(drawBare))
    await exports.open('IMG')
    if (run === 0) await exports.browse(app.dir)
    await exports.choosePreset('16:9')
    // The run's number makes a new file name each time, so no run meets the file of another.
    await exports.entry('File name').fill(`${run}.png`)
    times.ours.push(await exports.dialog.evaluate(timeExport))
    await map.drawn()
  }
  const [ours, bare] = [median(times.ours), median(times.bare)]
  const detail = `${ours.toFixed(0)} ms; the renderer draws and encodes in ${bare.toFixed(0)} ms`
  report({ name: 'a 1920 × 1080 PNG with legend and arrow', value: ours / bare, limit: 3, unit: 'times', detail })
})

/** Runs in the page: the mean time from a keystroke to the preview that holds it, laid out. */
async function timeKeystrokes(input: HTMLInputElement, count: number): Promise<number> {
  const preview = document.querySelector<HTMLElement>('[aria-label="R code"]')
  input.focus()
  const start = performance.now()
  for (let i = 0; i < count; i++) {
    // Inserts and deletes in turn, so an even count leaves the title as long as it was.
    document.execCommand(i % 2 === 0 ? 'insertText' : 'delete', false, 'x')
    // The preview gets only this short wait on the microtask queue, so an update put off to a
    // later task or frame throws below. Reading scrollHeight forces the layout, which brings it
    // into the time.
    await Promise.resolve()
    if (!preview?.scrollHeight || !preview.textContent.includes(`"${input.value}"`))
      throw new Error('The preview did not follow')
  }
  return (performance.now() - start) / count
}

async function keystroke(): Promise<number> {
  await exports.open('Tmap')
  await exports.dialog.getByLabel('Show title').check()
  const type = () => exports.dialog.getByPlaceholder('Map Title').evaluate(timeKeystrokes, KEYSTROKES)
  // This round is a warm-up and is not counted. The three after it are, and the page must send no
  // request during them.
  await type()
  const asked: string[] = []
  const note = (request: { url(): string }) => asked.push(request.url())
  app.page.on('request', note)
  const times = [await type(), await type(), await type()]
  app.page.off('request', note)
  expect(asked).toEqual([])
  await exports.close()
  return median(times)
}

test('a keystroke in the title', async () => {
  const few = await keystroke()
  await map.removeAll()
  // The grid divides the bounds of nc into 200 × 100 = 20,000 cells.
  await app.r(
    'cells <- sf::st_sf(id = 1:20000, geometry = sf::st_make_grid(sf::st_as_sfc(sf::st_bbox(nc)), n = c(200, 100)))',
  )
  await map.add('cells')
  const many = await keystroke()
  const detail = `${many.toFixed(2)} ms; with nc ${few.toFixed(2)} ms`
  report({ name: 'a keystroke in the title, 20,000 polygons', value: many / few, limit: 1.5, unit: 'times', detail })
})

/** Styling vector layers, and the legend and north arrow over them. */
import type { Locator } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { SpatialLayer } from '../ui/layers/types'
import { type App, launchApp } from './support/app'
import { userFile } from './support/core'
import {
  cutOffProviders,
  LOAD_NC,
  MapDriver,
  type Place,
  placesIn,
  standInProviders,
  watchComplaints,
} from './support/map'
import { opaque, StyleDialogs } from './support/styling'

/**
 * What the tests expect of a newly added layer, and also of NA, which keeps the fixed colour when
 * a column decides the rest.
 */
const FIRST_LAYER_COLOR = opaque('#4493f8')

let app: App
let map: MapDriver
let styles: StyleDialogs
let complaints: () => string[]

beforeAll(async () => {
  app = await launchApp()
  map = new MapDriver(app)
  styles = new StyleDialogs(app)
  await cutOffProviders(app)
  // Watches from before the map opens; the function it gives is read after each test together with
  // the uncaught errors.
  complaints = watchComplaints(app)
  // `squares` divides 10 degrees of longitude into the given number of columns; the cells are
  // square, so the rows only decide how far north the grid goes. `gaps` is one row of four cells,
  // 2.5 degrees wide, with the awkward values: an empty text and an NA in each column.
  await app.r(`${LOAD_NC}
    squares <- function(columns, rows) sf::st_make_grid(cellsize = 10 / columns, offset = c(0, 0), n = c(columns, rows), crs = 4326)
    gaps <- sf::st_sf(text = c("a", "", NA, "b"), number = c(NA, 1, 5, 3), geometry = squares(4, 1))`)
  await map.open()
  await map.toggle('Legend')
})
afterEach(async () => {
  await styles.clear()
  expect([...app.errors, ...complaints()]).toEqual([])
})
afterAll(() => app?.close())

/**
 * Undefined as long as there is no file or no layer in it, so it can be polled. Only the first
 * stored layer is looked at.
 */
const storedLayer = (): SpatialLayer | undefined => userFile(app, 'spatial-layers.json')?.layers[0]
const pixels = (places: readonly Place[]) => Promise.all(places.map((place) => map.pixel(place)))
/**
 * The whole canvas as one string, so two pictures are equal only if every pixel is.
 */
const picture = async () => (await map.renderer()).evaluate((renderer) => renderer.getCanvas().toDataURL())

async function box(element: Locator) {
  // An element that is not visible has no box. NaN then makes the comparisons below fail, where
  // zeros could pass by chance.
  const { x = Number.NaN, y = Number.NaN, width = 0, height = 0 } = (await element.boundingBox()) ?? {}
  return { left: x, top: y, right: x + width, bottom: y + height }
}

async function fillBy(column: string): Promise<void> {
  // Expects the layer's styling dialog to be open. The column list is used only after the switch
  // to "By Column".
  await styles.press('By Column', styles.section('Fill Color'))
  await styles.dialog.getByRole('combobox', { name: 'Column' }).selectOption(column)
}

test('counties are filled by a column and labelled, and look the same after a reload', async () => {
  await map.add('nc')
  await styles.openForLayer('nc')
  await fillBy('SID74')
  await styles.press('plasma')
  // At full opacity the pixel is the ramp's own colour, with nothing of the basemap mixed in.
  await styles.slide('Opacity', 100)
  // Mecklenburg has the highest SID74, the 44 at the legend's end, and so takes the last colour of
  // the ramp.
  await expect
    .poll(async () => pixels(await placesIn(app, 'nc[nc$NAME == "Mecklenburg", ]')))
    .toEqual([opaque('#f0f921')])
  await styles.close()
  expect(await map.legend.locator('span').allTextContents()).toEqual(['0', '44'])

  // The same view is set again after the reload; without that the two pictures could not be
  // compared.
  await map.jumpTo([-79, 35.5], 6)
  const unlabelled = await picture()
  await styles.openForLayer('nc', 'Label settings')
  await styles.dialog.getByRole('switch').click()
  await styles.press('+ Field')
  await styles.press('NAME categorical')
  await styles.press('Done')
  await expect.poll(() => map.features('-labels')).toContainEqual(expect.objectContaining({ NAME: 'Wake' }))
  await map.drawn()
  const names = (await map.features('-labels')).map(({ NAME }) => NAME)
  // Fails if a name is among the labels twice: Wake, Wake would be compared with a single Wake.
  expect(names).toEqual([...new Set(names)])
  const labelled = await picture()
  expect(labelled).not.toBe(unlabelled)

  // The reload has to wait for the stored template, or it might bring back the state before the
  // labels.
  await expect.poll(() => storedLayer()?.labelSettings?.field).toBe('{NAME}')
  await app.reload()
  await map.jumpTo([-79, 35.5], 6)
  // Compares inside the poll, so that a failure reports false and not two long data URLs.
  await expect.poll(async () => (await picture()) === labelled).toBe(true)
  expect(await map.legend.locator('span').allTextContents()).toEqual(['0', '44'])
})

test('NA takes the fixed colour under both kinds of column, and the empty text is a category', async () => {
  await map.add('gaps')
  const places = await placesIn(app, 'gaps')
  await styles.openForLayer('gaps')
  await styles.slide('Opacity', 100)

  await fillBy('text')
  // Colours are given in order of appearance: "a" gets the first, the empty text the second and
  // "b" the third. NA uses up none.
  await expect
    .poll(() => pixels(places))
    .toEqual([opaque('#4e79a7'), opaque('#f28e2b'), FIRST_LAYER_COLOR, opaque('#e15759')])
  await fillBy('number')
  // The numbers run from 1 to 5, so 3 lies at (3 - 1) / (5 - 1) = 0.5 and gets the middle of the
  // ramp.
  await expect
    .poll(() => pixels(places))
    .toEqual([FIRST_LAYER_COLOR, opaque('#440154'), opaque('#fde725'), opaque('#21908d')])
  await styles.press('Reset to defaults')
  // Turns alpha into tenths: 76 and 77 both give 3, an opacity of 0.3, whichever way it was
  // rounded.
  await expect
    .poll(async () => (await pixels(places)).map(([, , , alpha]) => Math.round(alpha / 25.5)))
    .toEqual([3, 3, 3, 3])
})

test('a column computed a moment ago can be chosen, even with a name or a number that the renderer chokes on', async () => {
  await app.r('teams <- gaps')
  await map.add('teams')
  // Typed into the console after the layer was added, so the dialog must learn of the new columns.
  // Every plain JavaScript object inherits a `constructor`, and -3.4e38 is close to the limit of a
  // 32-bit float.
  await app.run('teams$constructor <- c("a", "b", "a", "b"); teams$depth <- c(-3.4e38, 1, 2, 3)')
  await styles.openForLayer('teams')
  await styles.slide('Opacity', 100)
  await fillBy('constructor')
  const places = await placesIn(app, 'teams[1:2, ]')
  await expect.poll(() => pixels(places)).toEqual([opaque('#4e79a7'), opaque('#f28e2b')])
  // Next to -3.4e38 the difference between 1 and 3 vanishes, so the second cell gets the ramp's
  // last colour.
  await fillBy('depth')
  await expect.poll(() => pixels(places)).toEqual([opaque('#440154'), opaque('#fde725')])
})

test('nothing is stored before the first change, and a layer stays drawn while its colour is typed', async () => {
  await map.add('gaps')
  const places = await placesIn(app, 'gaps[1, ]')
  await styles.openForLayer('gaps')
  await styles.close()
  // Hiding the layer gets it stored. Only then does the missing symbology show that opening and
  // closing the dialog has changed nothing.
  await map.pressInRow('gaps', 'Hide')
  await expect.poll(() => storedLayer()).toMatchObject({ name: 'gaps', visible: false })
  expect(storedLayer()?.symbology).toBeUndefined()
  await map.pressInRow('gaps', 'Show')

  await styles.openForLayer('gaps')
  await styles.slide('Opacity', 100)
  const color = styles.section('Fill Color').getByRole('textbox')
  await color.fill('#1a')
  // "g" is no hexadecimal digit and must be dropped: the stored text stays "#1a". That is not yet
  // a colour, so the layer keeps its last valid one.
  await color.press('g')
  await expect.poll(() => storedLayer()?.symbology).toMatchObject({ fillColor: '#1a', borderWidth: 1.5, pointSize: 4 })
  await map.drawn()
  expect(await pixels(places)).toEqual([FIRST_LAYER_COLOR])
  // The first four characters complete #1a2b3c; the extra 4 must not alter the colour.
  await color.pressSequentially('2b3c4')
  await expect.poll(() => pixels(places)).toEqual([opaque('#1a2b3c')])
})

test('one picker is open at a time, and a click on the title bar closes it', async () => {
  await map.add('gaps')
  await styles.openForLayer('gaps')
  // The hue slider is part of an open picker, so counting these sliders counts the open pickers.
  const hue = { name: 'Hue' }
  await styles.press('Pick color', styles.section('Fill Color'))
  await styles.press('Pick color', styles.section('Halo Color'))
  // A click on another control of the dialog leaves the picker open.
  await styles.dialog.getByRole('slider', { name: 'Border Thickness' }).click()
  expect(await styles.dialog.getByRole('slider', hue).count()).toBe(1)
  expect(await styles.section('Halo Color').getByRole('slider', hue).count()).toBe(1)
  await styles.dialog.getByText('Symbology — gaps').click()
  await styles.dialog.getByRole('slider', hue).waitFor({ state: 'detached' })
})

test('a column is inserted at the caret, or at the end of a template that was not entered', async () => {
  await map.add('gaps')
  // A locator looks its element up at each use, so this one also serves the dialog opened a second
  // time.
  const template = styles.dialog.getByRole('textbox', { name: 'Label template' })
  const insert = async (column: string) => {
    await styles.press('+ Field')
    await styles.press(column)
  }
  await styles.openForLayer('gaps', 'Label settings')
  await styles.dialog.getByRole('switch').click()
  await template.fill('x')
  // Puts the caret before the "x". The blank typed after the insertion shows that the caret then
  // stands behind the new field: "{number} x".
  await template.press('Home')
  await insert('number numeric')
  await app.page.keyboard.type(' ')
  await styles.close()

  await styles.openForLayer('gaps', 'Label settings')
  // The template has not been entered since the dialog was reopened, so the field goes to the end.
  await insert('text categorical')
  expect(await template.inputValue()).toBe('{number} x{text}')
  await styles.press('Reset to defaults')
  expect(await template.inputValue()).toBe('')
})

/** Runs in the page: marks each message that carries a source's features to one of the renderer's workers. */
function markFeatureTransfers() {
  // Patches the prototype, so workers that already run are covered as well. The message goes on
  // with its own worker and arguments, and the mark stays in the page to be counted later.
  Worker.prototype.postMessage = new Proxy(Worker.prototype.postMessage, {
    apply(post, worker, args) {
      const [{ type, data }] = args
      if (type === 'LD' && String(data?.source).startsWith('layer-')) performance.mark('features')
      return Reflect.apply(post, worker, args)
    },
  })
}

test('dragging a slider or a colour over 20,000 polygons sends no features to the renderer again', async () => {
  const transfers = () => app.page.evaluate(() => performance.getEntriesByName('features').length)
  const drag = async (control: Locator) => {
    const { left, top, right, bottom } = await box(control)
    const y = (top + bottom) / 2
    await app.page.mouse.move(left + 20, y)
    await app.page.mouse.down()
    // Several steps make the control change more than once during one drag, as a hand would.
    await app.page.mouse.move(right - 2, y, { steps: 4 })
    await app.page.mouse.up()
    await map.drawn()
  }
  // 200 by 100 squares of 0.05 degrees. The point [5.025, 2.525] is the middle of one, away from
  // its borders.
  await app.r('many <- sf::st_sf(value = 1:20000, geometry = squares(200, 100))')
  // Has to come before the layer is added, or its first transfer would go uncounted.
  await app.page.evaluate(markFeatureTransfers)
  await map.add('many')
  await map.jumpTo([5.025, 2.525], 9)
  const sentOnce = await transfers()
  // Without this check, a marker that never fires would pass the comparison at the end as 0 equal
  // to 0.
  expect(sentOnce).toBeGreaterThan(0)

  await styles.openForLayer('many')
  const fill = styles.section('Fill Color')
  await drag(fill.getByRole('slider', { name: 'Opacity' }))
  await styles.press('Pick color', fill)
  await drag(fill.getByRole('slider', { name: 'Color' }))
  // Where the drag ends on the colour slider is not known beforehand, so the field tells which
  // colour to expect.
  const picked = opaque(await fill.getByRole('textbox').inputValue())
  expect(picked).not.toEqual(FIRST_LAYER_COLOR)
  expect(await map.pixel([5.025, 2.525])).toEqual(picked)
  await fillBy('value')
  await drag(styles.dialog.getByRole('slider', { name: 'Halo Strength' }))
  // Covers the choice of a column too: that must change only how the features are drawn.
  expect(await transfers()).toBe(sentOnce)
})

test("offline the cards show no broken picture, and choosing the theme's own basemap clears the choice", async () => {
  const choose = async (card: string) => {
    // Pressing a card closes the dialog, which must be gone before it is opened again for the next
    // choice.
    await styles.press(card)
    await styles.dialog.waitFor({ state: 'detached' })
    await map.button('Change basemap').click()
  }
  await map.button('Change basemap').click()
  expect(await styles.dialog.getByRole('button', { pressed: true }).allTextContents()).toEqual(['Dark MatterCARTO'])
  // A preview that failed to load must be hidden; the last step shows that previews do appear once
  // the providers answer.
  expect(await styles.dialog.locator('img:visible').count()).toBe(0)

  await choose('Voyager CARTO')
  await expect.poll(() => userFile(app, 'basemap.json')).toEqual({ overrideBasemapId: 'carto-voyager' })
  await choose('Dark Matter CARTO')
  // The theme's own basemap is stored as null, meaning no override, and not under its id.
  await expect.poll(() => userFile(app, 'basemap.json')).toEqual({ overrideBasemapId: null })

  await styles.close()
  await standInProviders(app)
  await map.button('Change basemap').click()
  await styles.section('ESRI').locator('img:visible').first().waitFor()
})

test('legend and north arrow go to each corner, in sight beside their dialog even in a small window', async () => {
  await app.page.setViewportSize({ width: 850, height: 600 })
  await map.add('gaps')
  await map.toggle('North Arrow')
  // Measured after the resize, as the gaps and the dialog's place are judged by it.
  const canvas = await box(map.canvas)
  const arrow = styles.behind.locator('[aria-label="North arrow"]')
  const overlays = [
    ['Legend', styles.behind.locator('[aria-label="Legend"]')],
    ['North Arrow', arrow],
  ] as const

  for (const [name, overlay] of overlays) {
    await styles.openSettings(name)
    expect((await box(styles.dialog)).right).toBeLessThan(canvas.left)
    // Differs from the vertical offset of 16, so a mix-up of the two axes would show.
    await styles.slide('Offset X', 40)
    for (const [corner, y, x] of [
      ['Top left', 'top', 'left'],
      ['Top right', 'top', 'right'],
      ['Bottom left', 'bottom', 'left'],
      ['Bottom right', 'bottom', 'right'],
    ] as const) {
      await styles.press(corner)
      const placed = await box(overlay)
      // Right and bottom gaps come out negative, such as -40, because the overlay ends before the
      // canvas does; only their size counts.
      expect([placed[x] - canvas[x], placed[y] - canvas[y]].map((gap) => Math.round(Math.abs(gap)))).toEqual([40, 16])
    }
    await styles.press('Reset to defaults')
    await styles.close()
  }

  // With so little height the legend must still begin inside the map, 8 pixels below its top edge.
  await app.page.setViewportSize({ width: 850, height: 160 })
  await expect.poll(async () => (await box(map.legend)).top - (await box(map.canvas)).top).toBe(8)
  await app.page.setViewportSize({ width: 850, height: 600 })

  await styles.openSettings('North Arrow')
  // Equal markup collapses in the set, so a style that draws the same arrow as another leaves
  // fewer than five.
  const drawings = new Set<string>()
  for (const style of ['Split', 'Solid', 'Open', 'Dot', 'Compass']) {
    await styles.press(style)
    drawings.add(await arrow.innerHTML())
  }
  expect(drawings.size).toBe(5)
})

/** The map as a picture, and as scripts that the session runs. */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { hexChannels } from '@/styling/colors'
import { DEFAULT_LEGEND_SETTINGS, DEFAULT_NORTH_ARROW_SETTINGS } from '../ui/layers/decorations'
import { LAYER_COLORS } from '../ui/layers/layers'
import { type App, launchApp } from './support/app'
import { ExportDriver, findColors } from './support/export'
import { cutOffProviders, LOAD_ELEV, MapDriver } from './support/map'
import { entriesOf, PanelDriver } from './support/panels'
import { currentPackages } from './support/r'
import { StyleDialogs } from './support/styling'

/**
 * These are the names under which the export dialogs are opened, and they also go into the names
 * of the files written.
 */
const DIALECTS = ['Tmap', 'ggplot'] as const
const [WHITE, RED] = [hexChannels('#ffffff'), hexChannels('#ff0000')]
/**
 * In milliseconds, for polls that wait until R has drawn a map.
 */
const SLOW = { timeout: 100_000 }

/**
 * One app serves both groups of tests. The map's layers, the dialogs' remembered entries and the R
 * session carry over, so a test that changes a setting has to put it back.
 */
let app: App
let map: MapDriver
let styles: StyleDialogs
let exports: ExportDriver

beforeAll(async () => {
  // Starts without a basemap, so that the pictures contain flat colours that can be counted.
  app = await launchApp({ env: currentPackages(), userDataFiles: { 'basemap.json': { overrideBasemapId: 'none' } } })
  map = new MapDriver(app)
  styles = new StyleDialogs(app)
  exports = new ExportDriver(app)
  // Comes before the map is opened, so that its very first requests are cut off as well.
  await cutOffProviders(app)
  // Turning off the network for PROJ keeps reprojections from depending on downloads. square makes
  // a polygon 0.1 degrees wide with its lower left corner at x and y; later tests place their
  // objects with it. lux is reprojected so that the map also gets a layer that isn't in degrees.
  await app.r(`${LOAD_ELEV}; sf::sf_proj_network(FALSE)
    lux <- sf::st_transform(sf::st_read(system.file("ex/lux.shp", package = "terra"), quiet = TRUE), 2169)
    square <- function(x, y) sf::st_sf(id = 1, geometry = sf::st_as_sfc(sf::st_bbox(c(xmin = x, ymin = y, xmax = x + 0.1, ymax = y + 0.1), crs = 4326)))`)
  await map.open()
  // Both calls flip a switch, so they turn the decorations on here. A test that flips the legend
  // off must flip it back.
  await map.toggle('Legend')
  await map.toggle('North Arrow')
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const inDir = (name: string) => join(app.dir, name)
/**
 * Needs the pdfinfo command on the machine that runs the tests.
 */
const pdfInfo = (name: string) => execFileSync('pdfinfo', [inDir(name)], { encoding: 'utf8' })
/**
 * Gives each "Saved to:" line in the console since it was last cleared. match returns null when
 * there is none, so the empty list is put in its place for comparisons.
 */
const saved = async () => (await entriesOf(app, 'output')).join('\n').match(/Saved to: .*/g) ?? []

/**
 * Needed at the start of tests that judge the console as a whole, because entries of earlier tests
 * would count too.
 */
async function clearConsole() {
  await app.page.getByRole('button', { name: /^Clear console/i }).click()
}

async function render(fileName: string, format = 'PNG') {
  // The button is pressed just when the file entry is hidden, since the section may still be open
  // from an earlier render in the same dialog.
  if (!(await exports.entry('File').isVisible())) await exports.press('Export to File')
  await exports.press(format)
  await exports.entry('File').fill(fileName)
  await exports.press('Render & Save')
}

/**
 * The console line gives the full path, so this also tells in which folder the file has landed.
 */
const untilSaved = (path: string) => expect.poll(saved, SLOW).toContain(`Saved to: ${inDir(path)}`)

async function sendToMap(row: string) {
  const objects = new PanelDriver(app, 'Environment')
  // Counted before the object is sent. As nth starts at 0, nth(before) is the entry that doesn't
  // exist yet: with five layers it waits for the sixth. The legend must be switched on for this,
  // because the wait is for a visible entry.
  const before = await map.legend.locator('> ul > li').count()
  await objects.show()
  await objects.search(row)
  await objects.choose(objects.row(row).first(), 'Send to spatial editor')
  await map.legend.locator('> ul > li').nth(before).waitFor()
  await map.drawn()
}

async function newDatabase() {
  const filePath = inDir('layers.Tvik')
  // The file has to be created before it can be opened; the handle from opening is what later
  // requests go by.
  await app.request('/db/create', { filePath })
  return (await app.request('/db/open', { filePath })).handle
}

/**
 * Shared by both groups, so the database is created once, on first use, and the layers of the
 * later tests go into the same one.
 */
let handle: unknown

/** Stores the object in the project database and puts a variable that reads from there on the map. */
async function addFromDatabase(object: string, varName: string) {
  handle ??= await newDatabase()
  // Import copies the session's object into the database under its own name; connect then makes a
  // second variable that reads from there. The map gets that second one, so its data takes the way
  // through the database.
  await app.request('/db/import-object', { handle, sourceVarName: object, targetName: object })
  await app.request('/db/connect-object', { handle, name: object, varName, mode: 'connect' })
  await sendToMap(varName)
}

describe('scripts', () => {
  // The order fixes the colours: lux comes second and so gets LAYER_COLORS[1], which the drawing
  // test looks for.
  beforeAll(() => map.add('elev', 'lux'))

  test('a missing package is an error in the console and in the dialog, which covers it', async () => {
    // Takes the library folders that contain tmap off R's search path and keeps the full path in
    // .paths. Without include.site = FALSE, R would add the site library again, and tmap could
    // still be found there.
    await app.r(
      '.paths <- .libPaths(); .libPaths(.paths[!dir.exists(file.path(.paths, "tmap"))], include.site = FALSE)',
    )
    await exports.open('Tmap')
    await exports.runInConsole()
    expect(await exports.dialog.getByRole('alert').innerText()).toContain('tmap')
    await render('never.png')
    // One error from running in the console and one from rendering, so both ways must report it.
    await expect
      .poll(() => entriesOf(app, 'error'))
      .toEqual([expect.stringContaining('tmap'), expect.stringContaining('tmap')])
    // Put back before the last checks, because the tests below need tmap.
    await app.r('.libPaths(.paths)')
    // A script that can't run must leave no output and must not be echoed as input either.
    expect([await saved(), await entriesOf(app, 'input')]).toEqual([[], []])
    await exports.close()
  })

  test.each(DIALECTS)(
    '%s draws the view, saves it, is copied and becomes a widget',
    { timeout: 300_000 },
    async (dialect) => {
      await clearConsole()
      await exports.open(dialect)
      await exports.dialog.getByLabel('Show title').check()
      await exports.dialog.getByPlaceholder('Map Title').fill('Cantons')
      await (await exports.section('Subtitle')).getByLabel('Show subtitle').check()
      await exports.dialog.getByPlaceholder('Map subtitle').fill('and "heights"')
      // The pattern wants the north arrow, the title and the subtitle in this order, and the
      // quotation marks of the subtitle escaped as an R string needs them.
      expect(await exports.code()).toMatch(
        /(tm_compass|annotation_north_arrow)[\s\S]*"Cantons"[\s\S]*"and \\"heights\\""/,
      )

      await exports.press('Copy Code')
      await exports.dialog.getByText('Copied!').waitFor()
      // Compared with the code on show, so the clipboard must hold the text as displayed, with its
      // line breaks.
      expect(await app.page.evaluate(() => navigator.clipboard.readText())).toBe(await exports.code())

      const plot = app.page.locator('section[aria-label="Plots"] img')
      // getAttribute would wait for an image that may not exist before the first plot, so the
      // count is asked first.
      const before = (await plot.count()) > 0 ? await plot.getAttribute('src') : null
      await exports.runInConsole()
      await expect.poll(() => plot.getAttribute('src')).not.toBe(before)
      // The image is a data URL; what follows the comma is the picture in base64.
      const [, shown = ''] = ((await plot.getAttribute('src')) ?? '').split(',')
      const { height, patches } = await findColors(app, Buffer.from(shown, 'base64'), [hexChannels(LAYER_COLORS[1])])
      // The country fills the narrow pane's width, and so about two thirds of its height.
      expect((patches[0]?.height ?? 0) / height).toSatisfy((share: number) => share > 0.45 && share < 0.75)

      // Gives the user's session variables called p and tm, which must come through the rendering
      // unchanged. The plain plot replaces the map in the pane, so that the change awaited below
      // can come from the render alone.
      await app.r('p <- tm <- "mine"; plot(1)')
      const plain = await plot.getAttribute('src')
      await render(`${dialect}.png`)
      await untilSaved(`${dialect}.png`)
      await expect.poll(() => plot.getAttribute('src')).not.toBe(plain)
      expect(await app.r('cat(p, tm)')).toBe('mine mine')
      expect((await findColors(app, inDir(`${dialect}.png`), [])).width).toBe(1200)
      await render(`${dialect}.pdf`, 'PDF')
      await untilSaved(`${dialect}.pdf`)
      // A second page would mean that the script had drawn more than the map into the file.
      expect(pdfInfo(`${dialect}.pdf`)).toMatch(/Pages: +1\n/)

      // A widget isn't written to a picture file, so the file entry must go. The widget's own
      // class shows which library drew it: leaflet for Tmap and plotly for ggplot.
      await exports.dialog.getByLabel('Active View').check()
      expect(await exports.entry('File').isVisible()).toBe(false)
      await exports.runInConsole()
      await app.page
        .frameLocator('iframe[title="Active View"]')
        .locator(dialect === 'Tmap' ? '.leaflet' : '.plotly')
        .first()
        .waitFor()
      // Unticked again so that the next opening starts from a still map.
      await exports.dialog.getByLabel('Active View').uncheck()
      await exports.close()
      await app.page.locator('section[aria-label="Plots"]').getByText('Plots', { exact: true }).click()
    },
  )

  test.each(DIALECTS)('%s says so when the file cannot be written', async (dialect) => {
    await clearConsole()
    // An ordinary file is given as the folder, so nothing can be written below it.
    writeFileSync(inDir('plain'), '')
    await exports.open(dialect)
    await exports.press('Export to File')
    await exports.entry('Directory').fill(inDir('plain'))
    await render('map.png')
    // The wording depends on who notices first, so several messages are accepted; what matters is
    // that an error shows and no "Saved to:" line does.
    await expect
      .poll(async () => (await entriesOf(app, 'error')).join('\n'), SLOW)
      .toMatch(/Could not write|could not open|Cannot find directory/)
    expect(await saved()).toEqual([])
    // Emptied again, because later tests expect their files in R's working folder.
    await exports.entry('Directory').fill('')
    await exports.close()
  })

  test('without a network, the console says which map needs none', async () => {
    await clearConsole()
    // Points the proxy at a local port where no server is expected, so downloads fail quickly,
    // whether or not the machine has a network.
    await app.r('Sys.setenv(https_proxy = "http://127.0.0.1:1")')
    const chooseBasemap = async (card: string) => {
      await map.button('Change basemap').click()
      await styles.dialog.getByRole('button', { name: card }).click()
      // Waits until the dialog is gone, since it would otherwise lie over the map's buttons.
      await styles.dialog.waitFor({ state: 'detached' })
    }
    await chooseBasemap('Voyager CARTO')
    await exports.open('Tmap')
    await exports.runInConsole()
    // The message has to name the card just as the basemap dialog does, so that the user can find
    // it.
    await expect.poll(() => entriesOf(app, 'error')).toContainEqual(expect.stringContaining('"No Basemap"'))
    await exports.close()
    // The basemap and the proxy setting are both undone; with either left in place, later scripts
    // could fail for want of a network.
    await chooseBasemap('No Basemap')
    await app.r('Sys.unsetenv("https_proxy")')
  })

  test("a file in R's working folder is replaced only when the user says so", async () => {
    mkdirSync(inDir('work'))
    writeFileSync(inDir('work/map.png'), 'older')
    // The file name is given without a folder, so the question about replacing must be decided by
    // where R works now, not by the app's folder.
    await app.r('setwd("work")')
    await exports.open('ggplot')
    await render('map.png')
    await exports.press('Cancel', exports.question)
    // A round trip to R. If the cancelled render had been sent after all, R would have dealt with
    // it before this call, and the file would already differ.
    await app.r('1')
    expect(readFileSync(inDir('work/map.png'), 'latin1')).toBe('older')
    await render('map.png')
    await exports.press('Replace', exports.question)
    await untilSaved('work/map.png')
    // The signature at the start of a PNG file contains these letters, so the old text has been
    // replaced by a picture.
    expect(readFileSync(inDir('work/map.png'), 'latin1')).toContain('PNG')
    await exports.close()
    await app.r('setwd("..")')
  })

  test('the panel corrects numbers once they are typed, and remembers what it should', async () => {
    await exports.open('Tmap')
    const title = await exports.section('Title')
    const size = exports.entry('Size', title)
    // The code holds the size divided by 12. Typing 12 gives 1; 100 is limited to 72 and gives 6;
    // 0 falls back to 16 and gives 1.333. The digits are typed one by one, as a correction made at
    // the first digit would spoil the second. The title "Cantons" is still there from the drawing
    // test.
    for (const [typed, written] of [
      ['12', '1,'],
      ['100', '6,'],
      ['0', '1.333,'],
    ] as const) {
      await size.clear()
      await size.pressSequentially(typed)
      expect(await exports.code()).toContain(`"Cantons",\n    size     = ${written}`)
    }
    // During typing the field keeps what the user wrote; the corrected 16 appears when the field
    // is left.
    await size.blur()
    expect(await size.inputValue()).toBe('16')

    // The colour picker is opened and its section folded. When the section is unfolded, the picker
    // must still be open, whereas closing the dialog forgets it, as checked at the end.
    await title.getByTitle('Pick color').click()
    await exports.press('Title', title)
    await (await exports.section('Title')).locator('.color-picker').waitFor()

    const legend = await exports.section('Legend')
    // The justification runs along the chosen edge: at the top it picks left or right. Moving the
    // legend to the left edge drops the old choice and centres it vertically.
    await exports.press('Top', legend)
    await exports.press('Right', legend.getByRole('group', { name: 'Justify' }))
    expect(await exports.code()).toContain('tm_pos_in("right", "top")')
    await exports.press('Left', legend.getByRole('group', { name: 'Position' }))
    expect(await exports.code()).toContain('tm_pos_in("left", "center", pos.v="center")')

    const outer = (await exports.section('Layout')).getByRole('group', { name: 'Outer margins' })
    // The button bears the name of the present mode, so pressing Uniform gives separate sides and
    // pressing Sides goes back. The 45 typed for the top is limited to 0.3, the third of the four
    // numbers. On the way back, that largest value is taken for each side.
    await exports.press('Uniform', outer)
    await exports.entry('Top', outer).fill('45')
    expect(await exports.code()).toContain('outer.margins   = c(0, 0, 0.3, 0)')
    await exports.press('Sides', outer)
    expect(await exports.code()).toContain('outer.margins   = c(0.3, 0.3, 0.3, 0.3)')
    await exports.entry('All sides', outer).fill('')
    await exports.close()

    await exports.open('Tmap')
    // After reopening, the legend is back in its usual corner and the title has been kept.
    expect(await exports.code()).toMatch(/tm_pos_in\("left", "bottom"\)[\s\S]*"Cantons"/)
    expect(await exports.dialog.locator('.color-picker').count()).toBe(0)
    await exports.close()
  })

  test('every kind of object is drawn, and none is overwritten', { timeout: 300_000 }, async () => {
    await map.removeAll()
    await clearConsole()
    // Each object is a trap of its own. There are two called twin, and the global one lies far
    // away, so a script that took the wrong one would show nothing. p and tm bear names used for
    // the plots, my data needs backticks, shapes isn't an sf object, arcs holds a true curve, and
    // away lies outside the view. The list .before keeps p and tm for the comparison at the end.
    await app.r(`rm(p, tm); e <- new.env(); e$twin <- square(6, 49); twin <- square(60, 0)
      \`my data\` <- square(6.2, 49); shapes <- geos::as_geos_geometry(square(6, 49.2)$geometry)
      p <- square(6.2, 49.2); tm <- square(6, 49.4); .before <- list(p, tm)
      arcs <- sf::st_sf(geometry = sf::st_as_sfc(c("LINESTRING(0 0, 1 1)", "CIRCULARSTRING(6.2 49.4, 6.25 49.5, 6.3 49.4)"), crs = 4326))
      stored <- sf::st_transform(square(6, 49.6), 2169); away <- square(40, 10)`)
    await map.add('my data', 'shapes', 'p', 'tm', 'arcs')
    const dialog = await map.chooseObjects()
    // The last of the two entries is the one inside the environment e, which the check for e$twin
    // confirms.
    await dialog.getByText('twin', { exact: true }).last().click()
    await dialog.getByRole('button', { name: /^Add/ }).click()
    await addFromDatabase('stored', 'parcel')
    await addFromDatabase('away', 'far')
    // The extent of a database layer comes after the layer, and the map is fitted only then.
    await expect.poll(async () => (await map.bounds())[2]).toBeGreaterThan(40)
    // Switched off after the last layer was added, because sending an object to the map waits for
    // its legend entry.
    await map.toggle('Legend')
    await map.jumpTo([6.15, 49.35], 8)
    // Reads the layer names from the list around the row of p. This fixes which colour belongs to
    // which layer without assuming the order in which they were added.
    const names = await (await map.row('p'))
      .locator('..')
      .getByRole('listitem')
      .evaluateAll((rows) => rows.map((row) => row.ariaLabel))
    await app.page.keyboard.press('Escape')
    // Lines are translucent; the last layer is out of sight.
    const inOrder = names[0] === 'far' ? names.toReversed() : names
    // Seven colours for eight layers: far gets none, as it can't be seen. For arcs the colour is
    // mixed with white at 70 percent, so a channel of 0 becomes 0.3 * 255 = 76.5 and one of 255
    // stays 255.
    const colors = LAYER_COLORS.slice(0, 7).map((hex, i) =>
      hexChannels(hex).map((value) => (inOrder[i] === 'arcs' ? 0.7 * value + 76.5 : value)),
    )

    for (const dialect of DIALECTS) {
      await exports.open(dialect)
      // Polled, since the code gets the helper for curves some time after the dialog has opened.
      await expect.poll(() => exports.code()).toContain('tervik_linearize(arcs)')
      expect(await exports.code()).toContain('e$twin')
      if (dialect === 'ggplot') await exports.press('None', await exports.section('Legend'))
      await render(`kinds-${dialect}.png`)
      await untilSaved(`kinds-${dialect}.png`)
      const { patches } = await findColors(app, inDir(`kinds-${dialect}.png`), colors, 1)
      // A layer with fewer than 100 pixels counts as missing. far has no patch, counts as 0 and so
      // must be the one name left.
      expect(inOrder.filter((_, i) => (patches[i]?.count ?? 0) < 100)).toEqual(['far'])
      await exports.close()
    }
    // Rendering used plots under the names p and tm in its scripts' world; the user's layers of
    // those names must be the same objects as before.
    expect(await app.r('cat(identical(.before, list(p, tm)))')).toBe('TRUE')
    await map.toggle('Legend')
  })
})

describe('pictures', () => {
  const toast = () => app.page.getByText('Canvas export limitations')
  // A toast goes by itself, so on a busy machine looking for it may come too late.
  const watchToasts = () =>
    app.page.evaluateHandle(() => {
      // The list lives in the page, and the caller gets a handle to it. Each jsonValue() therefore
      // reads it afresh, with toasts that came and went in the meantime.
      const texts: (string | null)[] = []
      const note = ({ addedNodes }: MutationRecord) => texts.push(...[...addedNodes].map((node) => node.textContent))
      new MutationObserver((records) => records.forEach(note)).observe(document.body, { childList: true })
      return texts
    })
  const ground = async () => {
    // Reads the colour behind the canvas, which changes with the theme, and turns it into numbers
    // that compare with those of hexChannels.
    const color = await map.canvas.evaluate(
      (canvas) => getComputedStyle(canvas.closest('.bg-canvas') ?? canvas).backgroundColor,
    )
    return color.match(/\d+/g)?.map(Number) ?? []
  }

  // Remembers the theme between the four cases, so the settings are opened twice instead of four
  // times. The empty start makes the first call set a theme.
  let shownTheme = ''
  async function showTheme(theme: string) {
    if (theme === shownTheme) return
    await app.page.getByRole('button', { name: 'Settings', exact: true }).click()
    await styles.press(theme)
    await styles.close()
    shownTheme = theme
  }

  // Builds a scene with known measures: a circle of radius 20 in the centre, and a square 1.2
  // degrees to the east that the narrow pane doesn't show but the wide picture does. The square
  // comes from the database, so its data must be fetched for the export. The red north arrow can't
  // be confused with either.
  beforeAll(async () => {
    await map.removeAll()
    await app.r(
      `spot <- sf::st_sf(name = "Spot", geometry = sf::st_sfc(sf::st_point(c(6, 49)), crs = 4326)); aside <- square(7.2, 49)`,
    )
    await map.add('spot')
    await addFromDatabase('aside', 'beside')
    await styles.openForLayer('spot')
    await styles.slide('Size', 20)
    await styles.close()
    await styles.openSettings('North Arrow')
    await styles.dialog.getByRole('textbox', { name: 'Primary color' }).fill('#ff0000')
    await styles.close()
    await map.jumpTo([6, 49], 8)
    // The dialog remembers the folder.
    await exports.open('IMG')
    await exports.browse(app.dir)
    await exports.close()
  })

  test.each([
    ['Dark', 'PNG'],
    ['Dark', 'JPG'],
    ['Heaven', 'PNG'],
    ['Heaven', 'JPG'],
  ])('a wide picture from the narrow pane: %s, %s', async (theme, format) => {
    await showTheme(theme)
    // Opens the popup on the spot, to see that the export leaves it open.
    await map.click([6, 49])
    await map.identifyPopup.waitFor()
    // Taken before the export, because the view, the pane's size and its ground are compared with
    // the result afterwards.
    const [bounds, canvas, under] = [await map.bounds(), await map.canvas.boundingBox(), await ground()]
    const name = `${theme}.${format.toLowerCase()}`

    await exports.open('IMG')
    expect(await exports.entry('Width').inputValue()).toBe(String(canvas?.width))
    await exports.choosePreset('16:9')
    await exports.press(format)
    await exports.entry('File name').fill(name)
    // Starts watching before the export, as a toast that appears earlier than the watcher would be
    // missed.
    const toasts = await watchToasts()
    await exports.exportImage()
    await expect.poll(() => toasts.jsonValue()).toContainEqual(expect.stringContaining('Canvas export limitations'))
    expect(await map.identifyPopup.isVisible()).toBe(true)

    // The colour that results when a translucent one lies on the ground: at 70 percent, a channel
    // of 255 on a ground of 0 gives 178.5.
    const over = (hex: string, opacity: number) =>
      hexChannels(hex).map((value, i) => opacity * value + (1 - opacity) * (under[i] ?? 0))
    // The order is that of the names taken out of patches below: ground, spot, square, arrow.
    const colors = [under, over(LAYER_COLORS[0], 0.7), over(LAYER_COLORS[1], 0.3), RED]
    const { width, height, patches } = await findColors(app, inDir(name), colors, 4)
    const [plain, spot, fetched, arrow] = patches
    // The picture shows the pane's height enlarged to 1080, so lengths on screen grow by this
    // factor. For a pane 540 high it would be 2, and the circle's radius 40.
    const scale = 1080 / (canvas?.height ?? 0)
    expect([width, height]).toEqual([1920, 1080])
    expect(plain?.count).toBeGreaterThan(0.95 * width * height)
    // The precision of -3 allows a difference of 500 pixels, which leaves room for the blended
    // edge of the circle.
    expect(spot?.count).toBeCloseTo(Math.PI * (20 * scale) ** 2, -3)
    // Out of the pane's view, and so fetched for the picture.
    expect(fetched?.count).toBeGreaterThan(1000)
    expect(arrow?.left).toBeGreaterThan(width - (DEFAULT_NORTH_ARROW_SETTINGS.offsetX + 30) * scale)

    const part = (left: number, top: number, right: number, bottom: number) =>
      findColors(app, inDir(name), [under, colors[1] ?? []], 4, { left, top, right, bottom })
    // A box of 500 by 400 around the centre at 960, 540. The fallbacks 0 and 9 differ by more than
    // 2, so a missing circle fails the test of roundness. Beyond 12 pixels around the circle there
    // must be plain ground, so no popup has been drawn in.
    const [aroundSpot, round] = (await part(760, 340, 1260, 740)).patches
    expect(Math.abs((round?.width ?? 0) - (round?.height ?? 9))).toBeLessThanOrEqual(2)
    expect(aroundSpot?.count).toBeGreaterThan(500 * 400 - Math.PI * (20 * scale + 12) ** 2)
    // The lower right corner is 120 by 180, and each of its pixels must be ground, so no control
    // of the screen map shows there.
    expect((await part(1800, 900, 1920, 1080)).patches[0]?.count).toBe(120 * 180)
    const corner = DEFAULT_LEGEND_SETTINGS.offsetX * scale
    // This box of 100 by 50 lies in the lower left corner. Less than half of its 5000 pixels may
    // be ground, as the legend must cover it.
    expect(
      (await part(corner + 5, 1080 - corner - 55, corner + 105, 1080 - corner - 5)).patches[0]?.count,
    ).toBeLessThan(2500)

    // The map must not have been moved or resized for good, and below, its pixel ratio must again
    // be that of the screen.
    expect([await map.bounds(), await map.canvas.boundingBox()]).toEqual([bounds, canvas])
    expect(await (await map.renderer()).evaluate((map) => map.getPixelRatio() / devicePixelRatio)).toBe(1)
    await app.page.keyboard.press('Escape')
  })

  test('A4 at 72 DPI is a PDF page of 595 by 842 points', async () => {
    await exports.open('IMG')
    await exports.choosePreset('A4 Portrait')
    for (const name of ['72', 'PDF']) await exports.press(name)
    await exports.exportImage()
    // A4 is 210 by 297 mm, which at 72 points to 25.4 mm makes 595 by 842. The name is left over
    // from the last case above, with its ending changed to that of the format.
    expect(pdfInfo('Heaven.pdf')).toMatch(/Pages: +1\n[\s\S]*595 x 842 pts/)
  })

  test('the largest side margin is carved from a size beyond that of the renderer', async () => {
    await exports.open('IMG')
    // Lock ratio is released so that width and height can be set apart, and Expand brings up the
    // entries for single margins.
    for (const name of ['PNG', 'Lock ratio', 'Expand']) await exports.press(name)
    const entries = { Width: '9000', Height: '1000', Top: '10', Right: '20', 'File name': 'long.png' }
    for (const [label, text] of Object.entries(entries)) await exports.entry(label).fill(text)
    await exports.exportImage()
    const { width, height, patches } = await findColors(app, inDir('long.png'), [await ground(), WHITE], 0)
    expect([width, height]).toEqual([9000, 1000])
    // Of the margins 10 and 20 the larger counts on each side: the map starts at 20, 20 and
    // measures 9000 - 40 = 8960 by 1000 - 40 = 960. The white of the margins reaches round the
    // whole picture.
    expect(patches[0]).toMatchObject({ left: 20, top: 20, width: 8960, height: 960 })
    expect(patches[1]).toMatchObject({ width, height })
  })

  test('a picture of the world holds it once, and whole a legend that scrolls on screen', async () => {
    // A strip of land 20 degrees wide that ends at the 180th meridian, in three layers of eight
    // classes each. Each class is the same green, so the land and the legend's swatches can be
    // found by one colour.
    await app.r(`land1 <- terra::rast(nrows = 120, ncols = 20, extent = terra::ext(160, 180, -60, 60), crs = "EPSG:4326", vals = 1:8)
      levels(land1) <- data.frame(id = 1:8, name = 1:8); terra::coltab(land1) <- data.frame(1:8, "#00ff00"); land2 <- land3 <- land1`)
    await map.add('land1', 'land2', 'land3')
    await map.jumpTo([-175, 40], -1)
    // The legend's whole HTML is compared, so a style or a height left behind by the export would
    // show up.
    const onScreen = async () => [await map.bounds(), await map.legend.evaluate((box) => box.outerHTML)]
    const before = await onScreen()
    // Makes sure that the legend really overflows on screen; otherwise the test would prove
    // nothing about the hidden entries.
    const entries = await map.legend.locator('> ul').evaluate((list) => list.scrollHeight - list.clientHeight)
    expect(entries).toBeGreaterThan(100)

    await exports.open('IMG')
    await exports.choosePreset('16:9')
    await exports.press('PNG')
    await exports.entry('File name').fill('world.png')
    await exports.exportImage()
    // Splits the picture at 420: the legend's swatches lie to the left and the land to the right.
    // Positions are counted from the left edge of the part, hence the 420 added below.
    const greenIn = async (left: number, right: number) =>
      (await findColors(app, inDir('world.png'), [hexChannels('#00ff00')], 3, { left, right, top: 0, bottom: 1080 }))
        .patches[0]
    // The world is as high as the picture, and 160° E lies 25° to the west of the centre.
    const land = await greenIn(420, 1920)
    // The world's 360 degrees fill 1080 pixels, so a degree takes 3. The land must start at 960 -
    // 75 = 885 and be 60 wide.
    expect(Math.abs((land?.left ?? 0) + 420 - (960 - 25 * 3))).toBeLessThanOrEqual(2)
    expect(Math.abs((land?.width ?? 0) - 20 * 3)).toBeLessThanOrEqual(2)
    const swatches = await greenIn(0, 420)
    // Three layers of eight swatches, with at least 100 pixels for each, so the entries that
    // needed scrolling must be drawn too.
    expect(swatches?.count).toBeGreaterThan(3 * 8 * 100)
    expect(await onScreen()).toEqual(before)
    await map.removeAll()
  })

  test('a refusal and a failure write nothing, and leave the dialog and the view as they were', async () => {
    // Waits for a toast from earlier exports to go, because the count of 0 at the end is meant for
    // this test alone.
    await toast().waitFor({ state: 'detached' })
    await map.jumpTo([0, 0], -0.5)
    const bounds = await map.bounds()
    // Known content, to show that the file was left alone after the question was cancelled.
    writeFileSync(inDir('kept.png'), 'older')
    await exports.open('IMG')
    await exports.entry('File name').fill('kept.png')
    await exports.press('Export')
    await exports.press('Cancel', exports.question)

    await exports.entry('Width').fill('200')
    // The folder doesn't exist, so the export fails at writing. The dialog must stay open, as the
    // next attempt goes on in it.
    await exports.entry('File name').fill('nowhere/map.png')
    await exports.press('Export')
    await exports.dialog.getByText(/^Export failed: .*no such file/).waitFor()
    await exports.entry('File name').fill('tight.png')
    // A margin of 100 on both sides uses up the whole width of 200, so no map is left to draw.
    await exports.entry('Top').fill('100')
    await exports.press('Export')
    await exports.dialog.getByText('Export failed: The margins leave no room for the map.').waitFor()

    // Checked together after the three attempts: the old file is unchanged, the failed one doesn't
    // exist, and no toast came up.
    expect([readFileSync(inDir('kept.png'), 'latin1'), existsSync(inDir('tight.png')), await toast().count()]).toEqual([
      'older',
      false,
      0,
    ])
    await exports.close()
    expect(await map.bounds()).toEqual(bounds)
  })
})

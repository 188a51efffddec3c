/*
 * Runs R code through the window and checks what reaches the console, the Plots pane and the
 * windows popped out of it. All tests share one app, so output and plots of earlier tests are
 * still there. Later checks therefore look at the newest output, or compare with a picture taken
 * in the same test. Each test closes the windows that it pops out, because others search for a
 * window by its address or list those that are open.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

/**
 * The split also drops blanks before a line end: `cat("round", 4, "\n")` prints `round 4 ` with a
 * trailing blank, and this gives `round 4`.
 */
const outputs = async () =>
  (await app.consoleEntries()).filter(({ type }) => type === 'output').flatMap(({ text }) => text.split(/\s*\n/))
const shownPlot = () => app.page.getByRole('img', { name: 'R plot' }).getAttribute('src')
const popOut = () => app.page.getByRole('button', { name: 'Open in separate window' }).click()

async function openPlotsPane() {
  // The button toggles the pane, so a click while it is visible would close it.
  if (!(await app.page.getByRole('region', { name: 'Plots' }).isVisible())) {
    await app.page.getByRole('button', { name: 'Toggle Plotting Preview' }).click()
  }
}

test('the window answers code, and R works in the home folder like the shell', async () => {
  expect(await app.page.title()).toBe('Tervik — Spatial IDE for R')
  await app.run('x <- 1:3; x')
  // This compares the whole console, so it holds only as long as no earlier test has printed
  // anything.
  expect(await outputs()).toEqual(['[1] 1 2 3'])
  // R and the bridge both get a bare file name, so the text comes back only if they resolve it in
  // the same folder. The umlaut and the ß would show a difference in encoding.
  await app.r('writeLines("Größe", "bare.txt")')
  expect(await app.page.evaluate(() => desktopBridge.file.read('bare.txt'))).toBe('Größe\n')
})

test('a loop prints while it runs, and an interrupt ends it', async () => {
  // The full loop would take 300 seconds. `round 4` is printed after three pauses, about 0.9
  // seconds, so it can appear in time only if output arrives while the code runs.
  const running = app.run('for (i in 1:1000) { cat("round", i, "\\n"); Sys.sleep(0.3) }')
  await expect.poll(outputs).toContain('round 4')
  await app.page.evaluate(() => desktopBridge.r.interrupt())
  await running
  await app.run('1+1')
  expect((await outputs()).at(-1)).toBe('[1] 2')
})

test('the server survives an emptied global environment', async () => {
  // `all.names` includes names that begin with a dot. The routes below must therefore not need any
  // object in the global environment.
  await app.run('rm(list = ls(all.names = TRUE))')
  expect(await app.r('1+1')).toBe('[1] 2')
  for (const route of ['/health', '/env/list', '/packages/list', '/spatial/list', '/db/proxies']) {
    expect(await app.request(route), route).toMatchObject({ success: true })
  }
})

test('a killed R comes back with a new token, and plots arrive again', async () => {
  // The old token has to be read before the kill, since `rServer` afterwards describes the new
  // process.
  const old = await app.rServer()
  await app.killR()
  const { address, token } = await app.rServer()
  expect((await fetch(`${address}/env/list`, { headers: { 'X-Session-Token': old.token } })).status).toBe(403)
  await app.run('plot(1)')
  await openPlotsPane()
  expect(await shownPlot()).toMatch(/^data:image\/png/)
  for (const secret of [old.token, token]) expect(app.log).not.toContain(secret)
})

test('a plot can be added to in a later run, and its pop-out follows', async () => {
  await openPlotsPane()
  await app.run('plot(1:10); lines(10:1)')
  const both = await shownPlot()
  await app.run('plot(1:10)')
  const points = await shownPlot()
  // The source holds the picture itself as a data URL, so equal strings mean equal pictures. If
  // these two were the same, the comparison with `both` below would prove nothing.
  expect(points).not.toBe(both)

  await popOut()
  const window = await app.window('#plot-popout')
  const poppedOut = () => window.getByRole('img', { name: 'Plot' }).getAttribute('src')
  expect(await poppedOut()).toBe(points)
  expect(await window.title()).toBe('Plot Preview')
  // Adds to the plot of the previous run. The result has to equal the picture that one single run
  // drew.
  await app.run('lines(10:1)')
  await expect.poll(poppedOut).toBe(both)
  await window.close()
})

test('a chart fills the Active View window, and has no bridge there or in the pane', async () => {
  await openPlotsPane()
  await app.run('plotly::plot_ly(x = 1:3, y = c(2, 1, 3), type = "bar")')
  await popOut()
  const window = await app.window('/widget/')
  const chart = window.locator('.main-svg').first()
  // The smaller share counts, so the chart has to fill both directions: full width at half the
  // height gives 0.5.
  const shareOfWindow = () =>
    chart.evaluate((svg) => Math.min(svg.clientWidth / innerWidth, svg.clientHeight / innerHeight))
  await expect.poll(shareOfWindow).toBeGreaterThan(0.9)
  expect(await window.title()).toBe('Active View')

  // The main page's own frame is left out, because it does have the bridge. More than one frame
  // shows that the list holds more than the window's main frame.
  const frames = [...window.frames(), ...app.page.mainFrame().childFrames()]
  expect(frames.length).toBeGreaterThan(1)
  for (const frame of frames) {
    // `typeof` gives `undefined` for a name that doesn't exist, where reading the name would
    // throw.
    expect(await frame.evaluate('[typeof desktopBridge, typeof tervikToShell]')).toEqual(['undefined', 'undefined'])
  }
  await window.close()
})

test('the Active View window hands other sites to the browser, however its page asks for them', async () => {
  // Each key is also the last part of its address, and the order of the entries is the order of
  // the elements on the page. So an index finds the element, and the key tells which address to
  // expect.
  const ways = {
    link: '<a href="https://example.org/link">',
    tab: '<a href="https://example.org/tab" target="_blank">',
    form: '<form action="https://example.org/form" method="post"><button>',
    window: `<button onclick="window.open('https://example.org/window')">`,
    script: `<button onclick="location = 'https://example.org/script'">`,
  }
  await openPlotsPane()
  // The HTML stands in a single-quoted R string, so its own single quotes need a backslash.
  await app.run(
    `htmltools::browsable(htmltools::HTML('${Object.values(ways).join('</a></form>').replaceAll("'", "\\'")}'))`,
  )
  await popOut()
  const window = await app.window('/widget/')
  const home = window.url()
  for (const [index, way] of Object.keys(ways).entries()) {
    const before = app.opened().length
    // A locator would wait for ever for the navigation that the shell refuses.
    await window.evaluate((index) => document.querySelectorAll<HTMLElement>('a, button')[index]?.click(), index)
    // Compares everything opened since the click, so an address that is handed over twice fails
    // too.
    await expect.poll(() => app.opened().slice(before)).toEqual([`https://example.org/${way}`])
  }
  expect(app.windows().map((page) => page.url())).toEqual([app.page.url(), home])
  await window.close()
})

/*
 * Drives the R console and the help panel of one running app through its page, as a user would.
 * The app is launched once and shared, so R objects, console entries and input history carry over
 * from one test to the next, and tests that look at the console as a whole clear it first. Output
 * arrives after a key press has returned, which is why entries are mostly polled for. After each
 * test the list of errors that the app has collected must still be empty.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { tabTitles } from './support/core'
import { offered } from './support/editor'
import { GridDriver } from './support/grid'

let app: App
beforeAll(async () => {
  app = await launchApp()
})
// If the launch failed, `app` is undefined here, and without `?.` a second error would join the
// real one.
afterAll(() => app?.close())
afterEach(() => expect(app.errors).toEqual([]))

/**
 * Playwright ignores `exact` when the name is a regular expression, so such patterns need their
 * own anchors.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
const lastEntry = async () => (await app.consoleEntries()).at(-1)

describe('the console', () => {
  const input = () => app.page.getByLabel('R console input')

  // Reads the value once, without polling, so the effect of the key must be there as soon as the
  // press resolves.
  async function textAfter(key: string) {
    await input().press(key)
    return input().inputValue()
  }

  test('recalls earlier input, also after it was cleared', async () => {
    await app.run('a <- 1')
    await app.run('b <- c(1,\n2)')
    await button('Clear console').click()
    await app.page.getByText('R console ready.').waitFor()
    // The two-line entry stays for two presses, while the one-line entry after it is reached with
    // the third.
    expect(await textAfter('ArrowUp')).toBe('b <- c(1,\n2)')
    expect(await textAfter('ArrowUp')).toBe('b <- c(1,\n2)')
    expect(await textAfter('ArrowUp')).toBe('a <- 1')
    // Nothing older exists, so a further press keeps the oldest entry. Going down past the newest
    // one ends in an empty input.
    expect(await textAfter('ArrowUp')).toBe('a <- 1')
    expect(await textAfter('ArrowDown')).toBe('b <- c(1,\n2)')
    expect(await textAfter('ArrowDown')).toBe('')
  })

  test('completes a name with Tab, and sends what is typed with Enter', async () => {
    await app.run('answer <- 42')
    await input().pressSequentially('answ')
    // Tab takes the offered name, so the offer has to be there first; a Tab pressed too early
    // would complete nothing.
    await expect.poll(async () => (await offered(app))[0]).toBe('answer')
    expect(await textAfter('Tab')).toBe('answer')
    expect(await textAfter('Enter')).toBe('')
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 42' })
  })

  test('shows output as R does: blank lines, continued lines, a progress bar', async () => {
    await button('Clear console').click()
    // The doubled backslashes reach R as single ones. The first cat ends in the middle of a line,
    // which the second finishes as "Fitting...done". Each "\r" starts the line again, so of 1, 2
    // and 3 only the last remains.
    await app.run('cat("a\\n\\nFitting..."); cat("done\\n"); for (i in 1:3) { cat("\\r", i); flush.console() }')
    // Drops the echoed command, and trims the space that cat puts between "\r" and the number.
    const texts = async () => (await app.consoleEntries()).slice(1).map(({ text }) => text.trim())
    await expect.poll(texts).toEqual(['a', '', 'Fitting...done', '3'])
  })

  test('opens a table that has a name with View(), and names the call of an error', async () => {
    await app.run('towns <- data.frame(n = 1:2); View(towns)')
    await expect.poll(() => tabTitles(app)).toContain('towns [data.frame]')
    const firstCell = () => new GridDriver(app).cell(1, 1).innerText()
    await expect.poll(firstCell).toBe('1')
    // The second View() uses the same name with changed data, so the first cell has to turn from 1
    // into 7.
    await app.run('towns$n[1] <- 7L; View(towns)')
    await expect.poll(firstCell).toBe('7')
    await app.run('towns$n + "a"')
    const text = 'Error in towns$n + "a" : non-numeric argument to binary operator'
    expect(await lastEntry()).toEqual({ type: 'error', text })
  })

  test('sends nothing while an input method composes', async () => {
    await input().fill('1')
    // The event is built by hand to set `isComposing`. During composition Enter belongs to the
    // input method, so the text must stay in the box.
    await input().dispatchEvent('keydown', { key: 'Enter', isComposing: true })
    expect(await input().inputValue()).toBe('1')
  })

  test('counts the seconds of an evaluation, and interrupts it and what waits behind it', async () => {
    // The message proves that the evaluation has begun before the menu is used, and the sleep is
    // far longer than the test would wait.
    await input().fill('message("asleep"); Sys.sleep(600)')
    await input().press('Enter')
    await expect.poll(lastEntry).toMatchObject({ text: 'asleep' })
    // The pattern does not match "0s", so the click waits until the counter has reached at least
    // one second.
    await button(/^Running — [1-9]\d*s$/).click({ button: 'right' })
    await app.page.getByRole('menuitem', { name: 'Kill process' }).click()
    await expect.poll(lastEntry).toEqual({ type: 'error', text: expect.stringMatching(/interrupt/i) })
    expect(await input().evaluate((box) => box === document.activeElement)).toBe(true)
    await button('Idle').waitFor()

    // The loop never ends by itself, so the second command waits behind it. If the interrupt left
    // that command queued, it would write the file whose absence is checked below.
    for (const code of ['n <- 0; repeat n <- n + 1', 'saveRDS(n, "partial.rds")']) {
      await input().fill(code)
      await input().press('Enter')
    }
    await button(/^Running — [1-9]\d*s$/).click({ button: 'right' })
    await app.page.getByRole('menuitem', { name: 'Kill process' }).click()
    await expect.poll(lastEntry).toEqual({ type: 'error', text: expect.stringContaining('Not run') })
    await app.run('file.exists("partial.rds")')
    expect(await lastEntry()).toEqual({ type: 'output', text: '[1] FALSE' })
    await app.run('1 + 1')
    expect(await lastEntry()).toEqual({ type: 'output', text: '[1] 2' })
  })

  // The commands start their child in different ways. With "; true" a shell must stay alive as
  // parent of the sleep, and `intern` makes R read the output of the child.
  test.each(['system("sleep 600; true")', 'system2("sleep", "600")', 'system("sleep 600", intern = TRUE)'])(
    'interrupts %s and the code behind it, but no background job',
    async (command) => {
      // Compares the whole command line, so a shell that runs "sleep 600; true" is not mistaken
      // for the sleep itself.
      const sleeping = (seconds: number) => app.shell.processes().some(({ command }) => command === `sleep ${seconds}`)
      await app.r('system("sleep 900", wait = FALSE)')
      await input().fill(`${command}; print("went on")`)
      await input().press('Enter')
      // An interrupt sent before the child exists would not show that the child gets stopped.
      await expect.poll(() => sleeping(600)).toBe(true)
      await button(/^Running/).click({ button: 'right' })
      await app.page.getByRole('menuitem', { name: 'Kill process' }).click()
      await expect.poll(lastEntry).toEqual({ type: 'error', text: 'Interrupted' })
      await button('Idle').waitFor()
      // The two durations tell the processes apart: the one in the foreground is gone, the
      // background one still runs.
      expect([sleeping(600), sleeping(900)]).toEqual([false, true])
    },
  )

  test('draws only a part of a long output, but scrolls to and copies all of it', async () => {
    const log = app.page.getByRole('log')
    await button('Clear console').click()
    await app.run('writeLines(paste("line", 1:5000))')
    await expect.poll(lastEntry).toEqual({ type: 'output', text: 'line 5000' })
    expect((await app.consoleEntries()).length).toBeLessThan(500)

    // Scroll positions in this list are negative, with zero at the newest entry. The browser
    // limits the value to the oldest one.
    await log.evaluate((list) => list.scrollTo({ top: -list.scrollHeight }))
    // Clicking inside the log first makes Control+a select the log and not the input.
    await log.getByText('line 1', { exact: true }).click()
    await app.page.keyboard.press('Control+a')
    await app.page.keyboard.press('Control+c')
    const lines = Array.from({ length: 5000 }, (_, i) => `line ${i + 1}`)
    // Pasting into the input reads the clipboard back: the echoed command with its prompt, then
    // all 5000 lines, including those that were not drawn.
    expect((await textAfter('Control+v')).split('\n')).toEqual(['> writeLines(paste("line", 1:5000))', ...lines])
    await input().clear()
  })
})

/**
 * Builds and attaches a small package. It contains a finished HTML page but no vignette source, so
 * the index that lists the vignette is written by hand. The margin of 4000px puts the heading far
 * below the first screen, and the link to it is percent-encoded while the id is not.
 */
const ATTACH_PACKAGE_WITH_VIGNETTE = `local({
  dir.create("tour/inst/doc", recursive = TRUE)
  dir.create("library")
  write.dcf(list(Package = "tour", Version = "1.0", Title = "Tour", Description = "A tour."), "tour/DESCRIPTION")
  file.create("tour/NAMESPACE")
  writeLines(con = "tour/inst/doc/tour.html", '<!DOCTYPE html>
    <a href="index.html">Sibling page</a> <a href="#gr%C3%B6%C3%9Fe">Größe</a>
    <h2 id="größe" style="margin-top: 4000px">Far down</h2> <a href="https://example.org/">Website</a>')
  install.packages("tour", lib = "library", repos = NULL, type = "source", quiet = TRUE, INSTALL_opts = "--no-test-load")
  index <- data.frame(File = "tour.Rmd", Title = "A tour", PDF = "tour.html", R = "")
  saveRDS(index, "library/tour/Meta/vignette.rds")
  .libPaths(c("library", .libPaths()))
  library(tour)
})`

describe('the help panel', () => {
  const help = () => app.page.getByRole('region', { name: 'Help' })
  // Playwright refuses to click when several elements match, so the first one is taken.
  const helpButton = (name: string | RegExp) => help().getByRole('button', { name, exact: true }).first()
  const frame = () => app.page.frameLocator('[title="Help content"]')

  beforeAll(() => button('Help').click())

  test('finds a page, runs its examples and walks its history', async () => {
    await help().getByRole('searchbox').fill('median')
    await helpButton('median').click()
    await frame().getByText('Median Value').first().waitFor()
    await helpButton('Run Examples').click()
    // The examples include median(1:4), which is (2 + 3) / 2 = 2.5.
    await expect.poll(() => app.consoleEntries()).toContainEqual({ type: 'output', text: '[1] 2.5' })

    await helpButton('Back').click()
    await help().getByText('Search: "median"').waitFor()
    await helpButton('Forward').click()
    await help().getByText('stats::median').waitFor()
    await helpButton('Home').click()
    await help().getByText('Popular Packages').waitFor()
    // Home was added as the newest step of the history, so nothing lies ahead of it and Back leads
    // to the median page.
    expect(await helpButton('Forward').isDisabled()).toBe(true)
    await helpButton('Back').click()
    await help().getByText('stats::median').waitFor()
  })

  test("a vignette's links scroll it or open the browser, and never leave it", async () => {
    await app.r(ATTACH_PACKAGE_WITH_VIGNETTE)
    await helpButton('Home').click()
    await helpButton('tour').click()
    await helpButton(/^A tour/).click()
    const link = (name: string) => frame().getByRole('link', { name })
    const page = frame().locator('html')
    await link('Sibling page').waitFor()
    await expect.poll(() => page.evaluate(() => document.readyState)).toBe('complete')

    // This click must have no effect. The link being there at the end shows that the page was not
    // left, and the list of opened addresses shows that no browser was started for it.
    await link('Sibling page').click()
    await link('Größe').click()
    // The heading sits at least 4000px down, so a position above 2000 can only come from the jump
    // to it.
    await expect.poll(() => page.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(2000)
    await link('Website').click()
    await expect.poll(() => app.opened()).toEqual(['https://example.org/'])
    expect(await link('Sibling page').count()).toBe(1)

    await help().getByRole('searchbox').fill('A tour')
    await helpButton('tour').click()
    await help().getByText('tour / tour').waitFor()
  })

  test('leads to the guide', async () => {
    await helpButton('Home').click()
    await helpButton('Learn about Tervik →').click()
    await helpButton('Toolbox').click()
    await help().getByRole('heading', { name: 'Chaining tools' }).waitFor()
    await helpButton('Back').click()
    await helpButton('R Console').click()
    await help().getByText('Tervik — R Console').waitFor()
    await help().getByRole('heading', { name: 'Earlier commands' }).waitFor()
  })
})

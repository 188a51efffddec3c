/*
 * Puts one app through reloads, a killed R, a failing profile, sleep, a crashed page and quits,
 * and checks what comes back each time. Expectations compare what the window shows with the files
 * the app stores in its user data. The tests share `app` and build on each other: the edit made to
 * `f` in the crash test has to turn up after the later quit, and so does the tab of `recorded.R`.
 * Just the last test starts an app of its own, with its own profile.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import { PER_RUN_FILES } from '../shell/application'
import { App } from './support/app'
import { consoleText, projectButton, seedUserFile, storedObjectTab, tabTitles, userFile } from './support/core'
import { editorText, newScript, openScript } from './support/editor'

const POINT = { type: 'Feature', id: 0, properties: { n: 1 }, geometry: { type: 'Point', coordinates: [8, 47] } }
const LAYER = {
  id: 'layer-1',
  name: 'places',
  envName: '.GlobalEnv',
  geometryType: 'POINT',
  colLib: 'sf',
  columnName: 'geometry',
  geojson: { type: 'FeatureCollection', features: [POINT] },
  color: '#4493f8',
  opacity: 0.7,
  visible: true,
}

let app: App
beforeAll(async () => {
  app = new App({
    userDataFiles: { 'session.json': '{"tabs": [null, 7', 'recent-projects.json': { recents: [1] } },
  })
  // Stands in for the system bus: it tells what a test writes into the file "bus".
  const monitor = '#!/bin/sh\nuntil [ -s ~/bus ]; do sleep 0.2; done; cat ~/bus; rm ~/bus\n'
  // Has to be in place and executable before the launch. The script waits until `~/bus` has
  // content, prints it once and ends. `wake` writes that file into `app.dir`, so `app.dir` must be
  // the home directory the script sees.
  writeFileSync(`${app.dir}/.bin/gdbus`, monitor, { mode: 0o755 })
  await app.relaunch()
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const isPressed = (name: string) => app.page.getByRole('button', { name }).getAttribute('aria-pressed')
const showTab = (name: string) => app.page.getByRole('tab', { name }).click()

test('the window connects by itself, whatever damaged files it finds', async () => {
  expect(await app.page.title()).toBe('Tervik — Spatial IDE for R')
  expect(await consoleText(app)).toBe('R session ready.')
  expect(await projectButton(app).getAttribute('title')).toBe('R connected')
  expect(await tabTitles(app)).toEqual(['Untitled-1'])
  await app.run('6 * 7')
  expect(await app.consoleEntries()).toContainEqual({ type: 'output', text: '[1] 42' })
})

test('a reload brings back layers, object tabs, plots and console lines', async () => {
  await app.r('towns <- data.frame(n = 1); f <- function(x) x; lst <- list(part = towns)')
  seedUserFile(app, 'spatial-layers.json', { layers: [LAYER] })
  seedUserFile(app, 'spatial-ui.json', { viewState: null, isOpen: false, showLegend: true })
  const tabs = [storedObjectTab('data-viewer', 'towns'), storedObjectTab('function-editor', 'f', 'f <- function(x) x')]
  // `part` is no object of its own and is reached through `lst$part`, while `iris` lies in a
  // package and not in the global environment.
  seedUserFile(app, 'object-tabs.json', {
    tabs: [
      ...tabs,
      { ...storedObjectTab('data-viewer', 'part'), accessPath: 'lst$part' },
      { ...storedObjectTab('data-viewer', 'iris'), envName: 'package:datasets' },
      // Gone, although a package has one of that name.
      storedObjectTab('data-viewer', 'df'),
    ],
  })
  await app.reload()
  await app.run('plot(1); for (i in 1:20) cat("line", i, fill = TRUE)')
  await expect.poll(() => userFile(app, 'console.json')?.history.at(-1).text).toContain('line 20')
  // Lists the files that are missing or still marked `seeded`, and waits until none is left.
  // Reloading earlier could bring back what the test wrote instead of what the app stored.
  await expect
    .poll(() => PER_RUN_FILES.filter((name) => userFile(app, name)?.seeded ?? !userFile(app, name)))
    .toEqual([])
  const before = await consoleText(app)

  await app.reload()
  expect(await consoleText(app)).toBe(`${before}\nR session ready.`)
  await expect.poll(() => tabTitles(app)).toEqual(['Untitled-1', 'towns', 'f', 'part', 'iris'])
  await app.page.getByAltText('R plot').waitFor()
  expect(await isPressed('Toggle Spatial Editor')).toBe('false')
  expect(userFile(app, 'spatial-layers.json')).toEqual({ layers: [LAYER] })
  expect(userFile(app, 'spatial-ui.json')).toMatchObject({ showLegend: true, viewState: { zoom: 2 } })

  await expect.poll(() => userFile(app, 'console.json').history.at(-1).text).toBe('R session ready.')
  const ids = userFile(app, 'console.json').history.map(({ id }: { id: string }) => id)
  expect(new Set(ids).size).toBe(ids.length)
})

test('after a crash of R the session is back, and so is an edited function', async () => {
  await showTab('f')
  await app.page.locator('.view-line').first().click()
  await app.page.keyboard.insertText(' + 1')
  await app.page.getByRole('button', { name: 'Clear console' }).click()
  // The first keeps R busy and the other two wait behind it. The kill leaves all three unanswered,
  // and a single error line stands for them.
  const unanswered = ['Sys.sleep(600)', '2', '3']
  for (const code of unanswered) {
    await app.page.getByLabel('R console input').fill(code)
    await app.page.keyboard.press('Enter')
  }
  await app.killR()
  await app.run('1 + 1')

  expect(await app.consoleEntries()).toEqual([
    ...unanswered.map((code) => ({ type: 'input', text: `> ${code}` })),
    { type: 'error', text: 'R ended before it answered.' },
    { type: 'error', text: 'R ended and was started anew. The objects of its session are gone.' },
    { type: 'info', text: 'R session ready.' },
    { type: 'input', text: '> 1 + 1' },
    { type: 'output', text: '[1] 2' },
  ])
  // `towns` and `part` went with the session. `f` stays for its unsaved edit, and `iris` because
  // its package provides it again.
  await expect.poll(() => tabTitles(app)).toEqual(['Untitled-1', 'f*', 'iris'])
  expect(await editorText(app)).toBe('f <- function(x) x + 1')
})

test("when R can't be started anew, the next code tells why, and a mended profile brings R back", async () => {
  const profile = `${app.dir}/.Rprofile`
  const send = async (code: string) => {
    await app.page.getByLabel('R console input').fill(code)
    await app.page.keyboard.press('Enter')
  }
  // Also runs when the test fails midway; a profile left behind would keep R from starting in
  // later tests. `force` covers the file having been removed already.
  onTestFinished(() => rmSync(profile, { force: true }))
  writeFileSync(profile, 'message("no licence"); quit()\n')
  await send('quit()')
  await expect.poll(() => app.log).toMatch(/R restart failed/)
  await send('1 + 1')
  await expect.poll(() => consoleText(app)).toMatch(/Rprofile:\nno licence/)
  rmSync(profile)
  // No code is sent after the profile is gone, so R has to return without further input.
  await expect.poll(() => consoleText(app)).toMatch(/started anew\. .*\nR session ready\.$/)
  await app.run('1 + 1')
})

test('a recording appends code and output to a saved file', async () => {
  const path = `${app.dir}/recorded.R`
  writeFileSync(path, '# earlier')
  await app.page.getByRole('button', { name: 'Record Console' }).click()
  await app.page.getByRole('button', { name: 'Saved file' }).click()
  await app.page.getByLabel('Return Output').check()
  await app.page.getByRole('button', { name: 'Start Recording' }).click()
  await app.chooseFile(path)
  await app.page.getByRole('button', { name: 'Stop Recording' }).waitFor()
  await app.run('x <- 1:3')
  // Clearing the console during a recording must not drop `x <- 1:3`, recorded before it. In the
  // file, the first code starts on a new line although `# earlier` had no line break, and output
  // follows its code as comments.
  await app.page.getByRole('button', { name: 'Clear console' }).click()
  await app.run('writeLines(c("a", "b"))')
  await app.page.getByRole('button', { name: 'Stop Recording' }).click()
  await app.page.getByText('Save changes to recorded.R?').waitFor()
  await app.page.getByRole('button', { name: 'Yes' }).click()

  await expect
    .poll(() => readFileSync(path, 'utf8'))
    .toMatch(/^# earlier\nx <- 1:3\nwriteLines\(c\("a", "b"\)\)\n# a\n# b(\n# )?$/)
})

test.runIf(process.platform === 'linux')('after a sleep the socket is replaced, and carries output', async () => {
  const sockets = () => app.log.split('[WS] Client connected').length
  const before = sockets()
  wake()
  await expect.poll(sockets).toBe(before + 1)
  await app.run('cat("awake\\n")')
  await expect.poll(() => consoleText(app)).toMatch(/\nawake$/)
})

/**
 * The boolean of this logind signal is true before a sleep and false after it, so this line
 * announces a wake-up.
 */
const WAKE = '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (false,)\n'
/** Computes until the test lets it go on: during `Sys.sleep`, R would accept a new socket. */
const LONG_RUN = `
  await <- function(file) { while (!file.exists(file)) {}; unlink(file) }
  htmltools::browsable(htmltools::HTML("<p>view"))
  plot(1)
  { plot(2); cat("first\\nhalf a "); message("aside"); cat("50%"); flush.console(); await("go") }
  { cat("\\r100%\\n"); for (i in 1:60) cat(i, fill = TRUE); plot(3); cat("then\\n"); await("go") }
  stop("the\\nend")`

const wake = () => writeFileSync(`${app.dir}/bus`, WAKE)

test.runIf(process.platform === 'linux')(
  'nothing is lost or doubled when the computer sleeps or the page ends while R computes',
  async () => {
    const shown = (text: string) => expect.poll(() => consoleText(app), { timeout: 60_000 }).toContain(text)
    const plots = () => userFile(app, 'plots.json')?.plots ?? []
    // Waits until R has deleted the file. Otherwise the second call could write it before the
    // first was used up, and R would be left waiting at its second `await`.
    const goOn = async () => {
      writeFileSync(`${app.dir}/go`, '')
      await expect.poll(() => existsSync(`${app.dir}/go`)).toBe(false)
    }

    // Runs `LONG_RUN` and calls `disturb` while R waits at the first `await`, with an unfinished
    // line, a message and `50%` already out. `isStillHeard` demands that new output shows while R
    // still computes; without it, the final error is the first text waited for. Info lines are
    // left out of the result because a new page adds its own `R session ready.`, which would spoil
    // the comparison with the undisturbed run.
    async function outcome(disturb: () => unknown, isStillHeard = false) {
      const plotsBefore = plots().length
      const begun = Date.now()
      await app.page.getByRole('button', { name: 'Clear console' }).click()
      await app.page.getByLabel('R console input').fill(LONG_RUN)
      await app.page.keyboard.press('Enter')
      await shown('50%')
      // The input is stored a moment later.
      await expect.poll(() => userFile(app, 'console.json').history.at(-1)?.timestamp).toBeGreaterThan(begun)
      await disturb()
      await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
      await goOn()
      if (isStillHeard) await shown('then')
      await goOn()
      await shown('the\nend')
      await expect.poll(() => plots().length).toBeGreaterThan(plotsBefore + 2)
      const entries = (await app.consoleEntries()).filter(({ type }) => type !== 'info')
      return { entries, plots: plots().slice(plotsBefore) }
    }

    const undisturbed = await outcome(() => {}, true)
    expect(undisturbed.plots).toHaveLength(3)
    expect(await outcome(wake, true)).toEqual(undisturbed)
    expect(await outcome(() => app.page.reload())).toEqual(undisturbed)
    expect(await outcome(() => app.crashPage())).toEqual(undisturbed)
    // Each of the four runs shows one HTML view, so a count of 4 means that none was lost or
    // doubled.
    expect(await app.page.getByRole('tab', { name: /^Active Views/ }).textContent()).toBe('Active Views (4)')
  },
)

test('unsaved text of scripts and functions outlives a quit, and the files of the run do not', async () => {
  const path = await openScript(app, 'edited.R', 'saved')
  await app.page.keyboard.insertText('typed ')
  await newScript(app)
  await app.page.keyboard.insertText('größe <- 1')
  await app.quit()
  const left = readdirSync(app.userData)
  expect(left).toContain('session.json')
  expect(left.filter((name) => PER_RUN_FILES.includes(name))).toEqual([])
  writeFileSync(`${app.dir}/recorded.R`, 'changed elsewhere')

  await app.relaunch()
  // `Untitled-3` is the edited function `f`: its session is gone, so its text returns as a script,
  // here the active one. The tab of `iris` held no text to keep and does not come back.
  expect(await tabTitles(app)).toEqual(['Untitled-1', 'recorded.R', 'edited.R*', 'Untitled-2*', 'Untitled-3*'])
  await expect.poll(() => editorText(app)).toBe('f <- function(x) x + 1')
  await showTab('Untitled-2')
  await expect.poll(() => editorText(app)).toBe('größe <- 1')
  await showTab('edited.R')
  await expect.poll(() => editorText(app)).toBe('typed saved')
  expect(readFileSync(path, 'utf8')).toBe('saved')
  // This tab had no unsaved text, so it takes the file as it now is on disk. `edited.R` keeps its
  // typed text and leaves its file alone.
  await showTab('recorded.R')
  await expect.poll(() => editorText(app)).toBe('changed elsewhere')
})

test('text that is typed without a pause is stored within seconds', async () => {
  await newScript(app)
  // Each poll types one more letter, so pauses stay around 200 ms. Storing that waited for the
  // typing to stop would run into the limit of 12 s.
  const typeOn = async () => {
    await app.page.keyboard.insertText('x')
    return userFile(app, 'session.json').tabs.at(-1).content
  }
  await expect.poll(typeOn, { interval: 200, timeout: 12_000 }).toContain('x')
})

test("scratch text that can't be written holds the quit back once", async () => {
  await newScript(app)
  await app.page.keyboard.insertText('precious')
  await expect.poll(() => userFile(app, 'session.json').tabs.at(-1).content).toBe('precious')
  rmSync(`${app.userData}/session.json`)
  // A directory under the file's name makes writing it fail. The first request to close has to be
  // held back with a message; the quit after it goes through although the cause is still there.
  mkdirSync(`${app.userData}/session.json`)
  await app.requestClose()
  await expect.poll(() => consoleText(app)).toContain('The open scripts could not be kept')
  await app.quit()
})

test("an error in the user's profile is told in R's words, and R starts with what ran before it", async () => {
  const typed = { id: '1', fileName: 'a.R', filePath: null, content: 'precious', savedContent: '', isDirty: true }
  const other = new App({
    waitForR: false,
    userDataFiles: { 'open-project.json': { path: '/lost.tervikproj', identity: 'R before', unkept: [typed] } },
  })
  onTestFinished(() => other.close())
  // The first line proves that what ran before the failing third one counts: with three digits
  // `pi` prints as 3.14 and not as 3.141593.
  writeFileSync(`${other.dir}/.Rprofile`, 'options(digits = 3)\nglobalCallingHandlers(own = \\(c) 1)\nlibary(sf)\n')
  await other.relaunch()
  await expect.poll(() => consoleText(other)).toMatch(/\nError.* could not find function "libary"\n/)
  expect(await other.r('pi')).toBe('[1] 3.14')
  await expect.poll(() => editorText(other)).toBe('precious')
})

/*
 * Ends the application in many ways, by closing its window, by signals and by killing single
 * processes, and checks what goes with it and what stays. Processes, per-run files and temporary
 * folders have to go, while settings and typed text have to survive. Most tests share one app,
 * which is started again before a test if the previous one ended it. Tests that need a special
 * start or a hard kill use an app of their own.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { PER_RUN_FILES } from '../shell/application'
import { App, launchApp } from './support/app'
import { userFile } from './support/core'
import { editorText, newScript } from './support/editor'
import { scratchFolder, writeFiles } from './support/scratch'
import { ShellProcess } from './support/shell-process'
import { serve } from './support/web-server'

let app: App
beforeAll(async () => {
  // This settings file is also the one that has to be there still when the per-run files are gone.
  app = await launchApp({ userDataFiles: { 'r-config.json': { rscriptPath: null } } })
})
beforeEach(async () => {
  if (app.shell.hasExited) await app.relaunch()
  // Puts each per-run file in place, so that the later check for their absence can't pass merely
  // because one was never written.
  writeFiles(app.userData, Object.fromEntries(PER_RUN_FILES.map((name) => [name, '{}'])))
})
afterAll(() => app?.close())

/**
 * `expect.unreachable` throws, so a pattern that matches no process fails the test here and no
 * undefined pid reaches `process.kill`.
 */
const pidOf = (pattern: RegExp) =>
  app.shell.processes().find(({ command }) => pattern.test(command))?.pid ?? expect.unreachable(`no ${pattern}`)

async function expectNothingLeft() {
  await app.shell.exited()
  // Other processes may outlast the shell for a moment, so this polls. The folders are read once,
  // after the last process is gone and nothing can write to them any more.
  await expect.poll(() => app.shell.processes()).toEqual([])
  const files = readdirSync(app.userData)
  expect(files).toContain('r-config.json')
  expect(files.filter((name) => PER_RUN_FILES.includes(name))).toEqual([])
  expect(readdirSync(join(app.dir, '..', 'tmp')).filter((name) => /^(tervik-|Rtmp)/.test(name))).toEqual([])
}

test('a second start on the same settings says so and ends, and a killed first one holds nobody back', async () => {
  // Home and settings are those of the running app. Only the temporary folder is new.
  const sandbox = { home: app.dir, userData: app.userData, temp: scratchFolder() }
  const second = new ShellProcess(sandbox, { width: 800, height: 600 }, {})
  onTestFinished(() => second.kill())
  await expect.poll(() => second.log).toMatch(/already running.* close/)
  await second.exited()
  // The second process must not clear away the files of the first as it ends.
  expect(readdirSync(app.userData)).toEqual(expect.arrayContaining(PER_RUN_FILES))

  const killed = await launchApp()
  onTestFinished(() => killed.close())
  // A killed shell can't tidy up after itself, so the relaunch has to cope with whatever it left
  // in its settings folder.
  await killed.shell.kill()
  await killed.relaunch()
})

test('closing the window ends everything', async () => {
  // As a save leaves it when the disk is full.
  writeFileSync(await app.page.evaluate(() => desktopBridge.project.tempEnvPath()), '')
  await app.quit()
  await expectNothingLeft()
})

test('the window can be closed while R is still starting', async () => {
  const slow = new App({ waitForR: false })
  onTestFinished(() => slow.close())
  writeFileSync(join(slow.dir, '.bin', 'Rscript'), '#!/bin/sh\nexec sleep 600\n', { mode: 0o755 })
  await slow.relaunch()
  await slow.requestClose()
  await expect.poll(() => slow.shell.processes()).toEqual([])
})

// The endings are functions because `app` isn't set yet when this table is built. A negative pid
// signals the whole process group, as a terminal does on Ctrl+C. The pattern finds the browser's
// main process: its helpers carry `--type=` in their command line, and the lookahead rules those
// out.
test.each([
  ['Ctrl+C', () => process.kill(-app.shell.pid, 'SIGINT')],
  ['SIGTERM', () => process.kill(app.shell.pid, 'SIGTERM')],
  ['a killed browser', () => process.kill(pidOf(/^(?!.*--type=).*--remote-debugging-pipe/), 'SIGKILL')],
])('%s leaves nothing behind, even while R is busy', async (_, end) => {
  // The loop never ends by itself, so this call can't succeed. The empty catch keeps its failure
  // from counting as an unhandled rejection.
  app.r('cat("busy\\n"); repeat try(Sys.sleep(1))').catch(() => {})
  await app.page.getByText('busy', { exact: true }).waitFor()
  end()
  await expectNothingLeft()
})

test('what was just typed outlives SIGTERM, as at a logout', async () => {
  await newScript(app)
  // Waits until the new tab is in the saved session. After that only the text is unsaved, and the
  // signal follows it at once, so the text has to be saved on the way out.
  await expect.poll(() => userFile(app, 'session.json')?.tabs).toHaveLength(2)
  await app.page.keyboard.insertText('# last words')
  process.kill(app.shell.pid, 'SIGTERM')
  await app.shell.exited()
  await app.relaunch()
  await expect.poll(() => editorText(app)).toBe('# last words')
})

test("R starts in the folder that the user's profile chooses, and doesn't outlive a killed shell", async () => {
  // The constructor makes the folders without starting anything, so the profile is in place before
  // R first reads it.
  const other = new App({})
  onTestFinished(() => other.close())
  mkdirSync(join(other.dir, 'work'))
  writeFileSync(join(other.dir, '.Rprofile'), 'setwd("~/work")\n')
  await other.relaunch()
  expect(await other.r('cat(getwd())')).toBe(join(other.dir, 'work'))
  // SIGKILL can't be handled, so the shell gets no chance to stop R here.
  process.kill(other.shell.pid, 'SIGKILL')
  await expect.poll(() => other.shell.processes().filter(({ command }) => command.includes('server.R'))).toEqual([])
})

test('a crashed page is loaded again, on the same R', async () => {
  const sockets = () => app.log.match(/Client connected/g)?.length
  for (const { pid, command } of app.shell.processes())
    if (command.includes('--type=renderer')) process.kill(pid, 'SIGKILL')
  // One connection comes from the first page and the second from the reloaded one. A single
  // `Spawning R` in the log shows that both reached the same process.
  await expect.poll(sockets).toBe(2)
  expect(app.log).toContain('[Main] Renderer process gone: crashed')
  expect(app.log.match(/Spawning R/g)).toHaveLength(1)
  process.kill(app.shell.pid, 'SIGTERM')
  await expectNothingLeft()
})

test('a page that nobody touched since its reload is still asked, each time, and stays until it confirms', async () => {
  // The page reports by requests: to evaluate anything in it would count as touching it.
  const told: string[] = []
  const address = await serve((request, response) => {
    told.push(request.url ?? '')
    response.end()
  })
  await app.page.addInitScript((address) => {
    const tell = (what: string) => fetch(`${address}/${what}`, { mode: 'no-cors' })
    // Registers a handler that only reports, then replaces the registration function with one that
    // does nothing. The page's own handler never gets registered, so nothing confirms the quit
    // until the test does.
    const takeOver = () => {
      desktopBridge.app.onBeforeQuit(() => tell('asked'))
      desktopBridge.app.onBeforeQuit = () => () => {}
    }
    // The shell's own first script, which makes the bridge, may come after this one. The page's modules come later still.
    document.addEventListener('readystatechange', takeOver, { once: true })
    addEventListener('load', () => tell('loaded'))
  }, address)
  await app.page.reload()
  await expect.poll(() => told).toEqual(['/loaded'])
  // `told` already holds `/loaded`, so the first request to close makes two entries and the second
  // makes three.
  for (const count of [2, 3]) {
    await app.requestClose()
    await expect.poll(() => told).toHaveLength(count)
  }
  // After two requests without a confirmation, R has to be working still.
  expect(await app.r('1+1')).toBe('[1] 2')
  await app.page.evaluate(() => void desktopBridge.app.confirmQuit())
  await expectNothingLeft()
})

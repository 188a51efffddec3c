/*
 * Starts the application through its launcher in a pseudo terminal made by `script`, then closes
 * the terminal, presses Ctrl+C or kills the launcher. Each test gets an app of its own, because
 * each one destroys it. The processes form a chain, `script`, launcher, shell, and `ps` follows it
 * from parent to child.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { chooseInProjectMenu, consoleText, untilProjectIdle } from './support/core'

const LAUNCHER = fileURLToPath(new URL('../scripts/launch.mjs', import.meta.url))

/**
 * The `=` after the field leaves out the heading, so a selection without a match gives an empty
 * string.
 */
const ps = (field: string, ...selection: string[]) =>
  spawnSync('ps', [...selection, '-o', `${field}=`], { encoding: 'utf8' }).stdout.trim()

/**
 * Works for a process with exactly one child. None gives 0, and several give NaN.
 */
const childOf = (pid: number) => Number(ps('pid', '--ppid', String(pid)))

describe.runIf(process.platform === 'linux')('in a terminal', () => {
  let app: App
  let launcher: number
  /** Its session holds R and the browser too. */
  let shell: number
  beforeEach(async () => {
    // `exec` replaces the `sh` that `script` starts, which makes the launcher a direct child of
    // `script`.
    app = await launchApp({ command: ['script', '-qfc', `exec '${process.execPath}' '${LAUNCHER}'`, '/dev/null'] })
    launcher = childOf(app.shell.pid)
    shell = childOf(launcher)
  })
  afterEach(async () => {
    // `app.shell` is the `script` process here, and the launcher can outlive it, so it has to be
    // ended separately.
    if (ps('pid', '-p', String(launcher))) process.kill(launcher, 'SIGKILL')
    await app.close()
  })

  async function expectNothingLeft() {
    await expect.poll(() => ps('args', '--sid', String(shell))).toBe('')
    expect(readdirSync(join(app.dir, '..', 'tmp')).filter((name) => /^(tervik-browser|Rtmp)/.test(name))).toEqual([])
  }

  async function closeTerminal() {
    await app.shell.kill()
    // `ps` shows `?` for a process without a terminal. Without this wait, the test could go on
    // before the terminal is really gone.
    await expect.poll(() => ps('tty', '-p', String(launcher))).toBe('?')
  }

  test('closing it leaves R with its objects, until the launcher is told to end', async () => {
    await app.r('x <- 42')
    await closeTerminal()
    // This makes the shell write to the closed terminal.
    await app.page.evaluate(() => desktopBridge.r.interrupt())
    expect(await app.r('x')).toBe('[1] 42')
    process.kill(launcher, 'SIGTERM')
    await expectNothingLeft()
  })

  test('Ctrl+C asks what closing the window asks, and lets R compute on; a killed launcher takes everything along', async () => {
    await chooseInProjectMenu(app, 'Save As…')
    await app.chooseFile(join(app.dir, 'p.tervikproj'))
    await untilProjectIdle(app)
    // R computes without a pause until the file `go` exists, so it is busy when the signal
    // arrives.
    const running = app.run('cat("begun\\n"); while (!file.exists("go")) {}; cat("unharmed\\n")')
    await app.page.getByText('begun', { exact: true }).waitFor()
    // The negative pid reaches the launcher's whole process group, as Ctrl+C would. R prints
    // `unharmed` only if the signal did not interrupt its loop.
    process.kill(-launcher, 'SIGINT')
    await app.page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
    await app.page.evaluate(() => desktopBridge.file.write('go', ''))
    await running
    expect(await consoleText(app)).toMatch(/\nunharmed$/)

    process.kill(launcher, 'SIGKILL')
    await expectNothingLeft()
  })
})

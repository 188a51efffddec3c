/**
 * The whole application for a test: the real shell, a real R and the real windows, without a screen
 * (`TERVIK_TEST_VISIBLE=1` shows them).
 *
 *     let app: App
 *     beforeAll(async () => { app = await launchApp() })
 *     afterAll(() => app?.close())
 *
 *     test('sums', async () => {
 *       await app.run('1 + 1')
 *       expect(await app.consoleEntries()).toContainEqual({ type: 'output', text: '[1] 2' })
 *       expect(app.errors).toEqual([])
 *     })
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Dialog, type Page } from 'playwright-core'
import { type Command, type Sandbox, ShellProcess } from './shell-process'
import { until } from './until'

const READY_TEXT = 'R session ready.'
const ACTION_TIMEOUT_MS = 30_000

export type LaunchOptions = {
  /** A theme's id, such as "heaven". */
  theme?: string
  /** Of the page; 1440 × 900 unless given. */
  size?: { width: number; height: number }
  /** For the shell, and so for R. */
  env?: NodeJS.ProcessEnv
  /** Files of the user-data folder by name: a text as it is, anything else as JSON. */
  userDataFiles?: Record<string, unknown>
  /** False: don't wait for "R session ready.". */
  waitForR?: boolean
  /** Starts the shell in another way. */
  command?: Command
}

export type ConsoleLine = { type: string; text: string }

export async function launchApp(options: LaunchOptions = {}): Promise<App> {
  const app = new App(options)
  try {
    await app.relaunch()
    return app
  } catch (error) {
    await app.close()
    throw error
  }
}

export class App {
  /** The application's home folder and R's working folder: the place for a test's files. */
  readonly dir: string
  readonly userData: string
  /** The uncaught errors of all windows so far. */
  readonly errors: string[] = []
  /** The answer to `window.confirm`, and what it has asked. */
  readonly confirms = { answer: true, asked: [] as string[] }

  readonly #root = realpathSync(mkdtempSync(join(tmpdir(), 'tervik-test-')))
  readonly #sandbox: Sandbox
  readonly #options: LaunchOptions
  #shell: ShellProcess | undefined
  #browser: Browser | undefined
  #page: Page | undefined

  constructor(options: LaunchOptions) {
    this.#options = options
    this.dir = join(this.#root, 'home')
    this.userData = join(this.#root, 'user-data')
    this.#sandbox = { home: this.dir, userData: this.userData, temp: join(this.#root, 'tmp') }
    for (const folder of [...Object.values(this.#sandbox), join(this.dir, '.bin')]) mkdirSync(folder)
    const { theme, userDataFiles } = options
    for (const [name, content] of Object.entries({ ...(theme && { 'theme.json': { theme } }), ...userDataFiles })) {
      writeFileSync(join(this.userData, name), typeof content === 'string' ? content : JSON.stringify(content))
    }
    const opener = `#!/bin/sh\necho "$@" >> '${this.#root}/opened'\n`
    for (const name of ['xdg-open', 'open']) writeFileSync(join(this.dir, '.bin', name), opener, { mode: 0o755 })
  }

  /** The main window. It is another one after `relaunch`, so don't keep it. */
  get page(): Page {
    if (!this.#page) throw new Error('The application has no window')
    return this.#page
  }

  get shell(): ShellProcess {
    if (!this.#shell) throw new Error('The application is not running')
    return this.#shell
  }

  /** What the shell has printed in this run, R's own output included. */
  get log(): string {
    return this.shell.log
  }

  /** The addresses and folders handed to the system's opener so far. Nothing really opens. */
  opened(): string[] {
    const file = join(this.#root, 'opened')
    return existsSync(file) ? readFileSync(file, 'utf8').trimEnd().split('\n') : []
  }

  /** Where R listens now, and the token it wants. */
  async rServer(): Promise<{ address: string; token: string }> {
    const [port, token] = await this.page.evaluate(() =>
      Promise.all([desktopBridge.r.getPort(), desktopBridge.r.getToken()]),
    )
    if (!port || !token) throw new Error('R is not running')
    return { address: `http://127.0.0.1:${port}`, token }
  }

  /** Asks a route of R's server, with GET unless there is a body, and gives the reply's JSON. */
  async request<Reply = Record<string, unknown>>(route: string, body?: object): Promise<Reply> {
    const { address, token } = await this.rServer()
    const headers = { 'X-Session-Token': token, 'Content-Type': 'application/json' }
    const post = body && { method: 'POST', body: JSON.stringify(body) }
    return (await fetch(address + route, { headers, ...post })).json()
  }

  /** Evaluates code in the live R, past the console's input. Gives what it printed, trimmed; throws R's error. */
  async r(code: string): Promise<string> {
    const reply = await this.request<{ success: boolean; error?: string; output?: string }>('/r/execute', { code })
    if (!reply.success) throw new Error(`R failed: ${reply.error}\n${code}`)
    return (reply.output ?? '').trim()
  }

  /** Types code into the console and waits until it has run and its output is shown. */
  async run(code: string): Promise<void> {
    const input = this.page.getByLabel('R console input')
    await input.fill(code)
    const reply = this.page.waitForResponse(
      (response) => response.url().endsWith('/r/execute') && response.request().method() === 'POST',
      { timeout: 0 },
    )
    await Promise.all([reply, input.press('Enter')])
    await this.page.locator('[aria-label="R Console"][aria-busy="false"]').waitFor()
    await this.#nextFrame()
  }

  /** The entries that the console shows, oldest first. */
  async consoleEntries(): Promise<ConsoleLine[]> {
    return this.page
      .locator('[data-entry-type]')
      .evaluateAll((rows) => rows.map((row) => ({ type: row.dataset.entryType ?? '', text: row.textContent.trim() })))
  }

  /** Waits for the open window whose address holds `part`: "#plot-popout", "/widget/" or "/chooser/". */
  window(part: string): Promise<Page> {
    return until(`a window at ${part}`, () => this.windows().find((page) => page.url().includes(part)))
  }

  windows(): Page[] {
    return this.#browser?.contexts().flatMap((context) => context.pages()) ?? []
  }

  /**
   * Waits for the file or folder dialog and answers it with a path (null cancels), agreeing to replace a file.
   * Gives the dialog's title and the name it proposed.
   */
  async chooseFile(path: string | null): Promise<{ title: string; proposedName: string }> {
    const dialog = await this.window('/chooser/')
    const name = dialog.getByRole('combobox', { name: 'Name' })
    const shown = { proposedName: await name.inputValue(), title: await dialog.title() }
    const unlessClosed = (error: unknown) => {
      if (!/closed/.test(String(error))) throw error
    }
    if (path !== null) await name.fill(path)
    await name.press(path === null ? 'Escape' : 'Enter').catch(unlessClosed)
    const answer = async () => {
      const [refusal] = await dialog.getByRole('alert').allTextContents()
      if (refusal) throw new Error(`The dialog refused the path: ${refusal}`)
      const replace = dialog.getByRole('button', { name: 'Replace' })
      if (await replace.isVisible()) await replace.click()
    }
    await until(
      'the dialog to close',
      () =>
        dialog.isClosed() ||
        answer()
          .catch(unlessClosed)
          .then(() => false),
    )
    return shown
  }

  /** Kills R as a crash would, and waits until the window has the new one. */
  async killR(): Promise<void> {
    const r = this.shell.processes().find(({ command }) => /--file=\S*server\.R/.test(command))
    if (!r) throw new Error('R is not running')
    await this.#reconnecting(async () => process.kill(r.pid, 'SIGKILL'))
  }

  /** Reloads the main window's page; R goes on. */
  async reload(): Promise<void> {
    await this.#reconnecting(() => this.page.reload())
  }

  /** Ends the main window's page as a lack of memory would, and waits until the shell loads it again; R goes on. */
  async crashPage(): Promise<void> {
    const crashes = () => this.log.split('Renderer process gone').length
    const before = crashes()
    for (const { pid, command } of this.shell.processes())
      if (command.includes('--type=renderer')) process.kill(pid, 'SIGKILL')
    await until('the crash', () => crashes() > before)
    // A connection that finds the page crashed takes it for lost, also one made a moment before it is loaded again.
    this.#page = await until('the page after its crash', async () => {
      await this.#browser?.close()
      await this.#connect(await this.shell.debuggingAddress())
      const page = this.windows().find((page) => page.url().includes('/index.html'))
      return page?.title().then(
        () => page,
        () => null,
      )
    })
  }

  /** Presses the main window's close button, no more: the window may ask about unsaved work. */
  async requestClose(): Promise<void> {
    await this.page.close({ runBeforeUnload: true })
  }

  /** Closes all windows as the user would and waits for the end. Not for a window that asks about unsaved work. */
  async quit(): Promise<void> {
    for (const other of this.windows()) if (other !== this.page) await other.close()
    await this.requestClose()
    await this.shell.exited()
  }

  /** Starts the application again on the same folders, after `quit` if it still runs. */
  async relaunch(): Promise<void> {
    if (this.#shell && !this.#shell.hasExited) await this.quit()
    await this.#shell?.kill()
    const { size = { width: 1440, height: 900 }, env = {}, waitForR = true, command } = this.#options
    this.#shell = new ShellProcess(this.#sandbox, size, env, command)
    try {
      if (waitForR) await this.#shell.rStarted()
      await this.#attach(await this.#shell.debuggingAddress())
      await this.page.setViewportSize(size)
      await this.page.waitForLoadState()
      if (waitForR) await this.#untilReady()
    } catch (cause) {
      const shown = await this.consoleEntries().catch(() => [])
      const told = [...this.errors, ...shown.map((entry) => entry.text), this.log].join('\n')
      throw new Error(`The application did not start: ${cause}\n${told}`, { cause })
    }
  }

  async screenshot(file: string): Promise<void> {
    await this.page.screenshot({ path: file })
  }

  /** Ends every process and deletes every folder, whatever state the application is in. */
  async close(): Promise<void> {
    await this.#shell?.kill()
    await this.#browser?.close()
    await rm(this.#root, { recursive: true, force: true, maxRetries: 10 })
  }

  async #attach(address: string): Promise<void> {
    await this.#connect(address)
    this.#page = await this.window('/index.html')
  }

  async #connect(address: string): Promise<void> {
    this.#browser = await chromium.connectOverCDP(address)
    for (const context of this.#browser.contexts()) {
      context.setDefaultTimeout(ACTION_TIMEOUT_MS)
      context.on('weberror', (event) => {
        const { stack, message } = event.error()
        // A widget's scripts are its R package's, not ours.
        if (!stack?.includes('/widget-files/')) this.errors.push(stack || message)
      })
      context.on('dialog', (dialog) => this.#answer(dialog))
    }
  }

  #answer(dialog: Dialog): void {
    // That question is the shell's to answer.
    if (dialog.type() === 'beforeunload') return
    this.confirms.asked.push(dialog.message())
    // A test's own listener may have answered first.
    void (this.confirms.answer ? dialog.accept() : dialog.dismiss()).catch(() => {})
  }

  /** The page's socket is the last thing to connect. The console's text alone may be a restored one. */
  #socketsOpened(): number {
    return this.log.split('[WS] Client connected').length - 1
  }

  async #untilReady(socketsBefore = 0): Promise<void> {
    await until(`"${READY_TEXT}"`, () => this.#socketsOpened() > socketsBefore)
    await this.#nextFrame()
  }

  async #reconnecting(action: () => Promise<unknown>): Promise<void> {
    const socketsBefore = this.#socketsOpened()
    await action()
    await this.#untilReady(socketsBefore)
  }

  async #nextFrame(): Promise<void> {
    await this.page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
  }
}

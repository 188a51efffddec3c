/*
 * Builds the desktop platform on a separately started browser. `startChromiumPlatform` finds the
 * program, claims the user's data folder and serves the built pages before the platform object
 * exists. Every window goes through `#openWindow`, which keeps it in one set until it closes;
 * windows from `createWindow` share one table of channel handlers, while the file chooser's window
 * gets its own. The browser's exit and the signals lead to `#terminate`, and `#isEnding` keeps a
 * second ending from starting there. The last cleanup hangs on the process's `exit` event, so it
 * has to be synchronous.
 */
import { EventEmitter } from 'node:events'
import { mkdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { findBrowser } from '../../../scripts/browser.mjs'
import { userDataFolder } from '../../../scripts/user-data.mjs'
import { Chooser } from '../chooser/chooser'
import type {
  DesktopPlatform,
  DialogOptions,
  MessageHandler,
  PlatformEvents,
  RequestHandler,
  WindowOptions,
} from '../platform'
import { blockSleep, openInBrowser, showInFolder, watchPower } from '../system/desktop'
import { claimFolder } from '../system/instance-lock'
import { createSecretStorage } from '../system/secrets'
import { Browser } from './browser'
import type { Channels } from './page-load'
import { START_PATH, serveBuiltPages } from './static-server'
import { ChromiumWindow } from './window'
import type { PageSettings } from './wire'

const FAREWELL_TIMEOUT_MS = 1000

export type Installation = { appId: string; builtFolder: string; resourcesFolder: string }

/** Resolves when the platform is ready. */
export async function startChromiumPlatform(installation: Installation): Promise<DesktopPlatform> {
  const program = findBrowser()
  if (!program) throw new Error('No Chromium, Chrome or Edge was found. Install one, or name it in TERVIK_BROWSER.')
  const userData = userDataFolder(installation.appId, process.platform, process.env, homedir())
  // The mode gives only the owner access, but applies only when the folder is created here: one
  // that exists keeps its mode.
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  // Two would overwrite each other's scratch text and delete each other's per-run files.
  if (!(await claimFolder(userData))) {
    const advice = 'If only a plot window of it is left, close that and start again.'
    throw new Error(`It is already running, with the settings in ${userData}. ${advice}`)
  }
  // This comes after the claim, so that a second start fails before it has a server running.
  const origin = await serveBuiltPages(installation.builtFolder)
  return new ChromiumPlatform(installation, program, origin, userData)
}

class ChromiumPlatform extends EventEmitter<PlatformEvents> implements DesktopPlatform {
  readonly system = process.platform
  readonly resourcesFolder: string
  readonly pageAddress: string
  readonly secrets = createSecretStorage(this.system)
  readonly openInBrowser = openInBrowser
  readonly showInFolder = showInFolder
  readonly blockSleep = blockSleep

  readonly #browser: Browser
  readonly #chooser: Chooser
  readonly #preload: string
  readonly #origins: string[]
  readonly #windows = new Set<ChromiumWindow>()
  /**
   * The same maps go to every window from `createWindow`. Registering a channel twice replaces the
   * earlier handler.
   */
  readonly #channels: Channels = { requests: new Map(), messages: new Map() }
  /**
   * Set before the browser is told to close, so that its exit and the closing windows count as
   * intended.
   */
  #isEnding = false

  constructor(
    { appId, builtFolder, resourcesFolder }: Installation,
    program: string,
    origin: string,
    readonly userDataFolder: string,
  ) {
    super()
    const { env } = process
    this.resourcesFolder = resourcesFolder
    this.pageAddress = env.TERVIK_DEV_ADDRESS || `${origin}/index.html`
    // The chooser is loaded from the built pages even when TERVIK_DEV_ADDRESS moves the main page
    // elsewhere, so both origins are needed. Without that variable the two are equal.
    this.#origins = [origin, new URL(this.pageAddress).origin]
    this.#preload = readFileSync(join(builtFolder, 'preload', 'preload.js'), 'utf8')

    // The value is split at each space, so no single flag can contain one.
    const extraFlags = env.TERVIK_TEST_BROWSER_FLAGS?.split(' ') ?? []
    this.#browser = new Browser({ program, appId, extraFlags, startAddress: origin + START_PATH })
    this.#chooser = new Chooser(this.userDataFolder, (options, requests) => {
      // With its own requests and no message handlers, the chooser's page can't reach the
      // application's channels, nor other pages the chooser's.
      const window = this.#openWindow(options, 'chooserTransport', { requests, messages: new Map() })
      window.load(`${origin}/chooser/index.html`)
      return window
    })
    this.#watchBrowser()
    this.#watchProcess()
  }

  createWindow(options: WindowOptions): ChromiumWindow {
    return this.#openWindow(options, options.bridge ? 'desktopBridge' : null, this.#channels)
  }

  handleRequest(channel: string, handler: RequestHandler): void {
    this.#channels.requests.set(channel, handler)
  }

  handleMessage(channel: string, handler: MessageHandler): void {
    this.#channels.messages.set(channel, handler)
  }

  showDialog(options: DialogOptions): Promise<string | null> {
    return this.#chooser.show(options)
  }

  /**
   * Unlike `#terminate`, this asks no window for a farewell and emits no `terminated`.
   * `process.exit` still runs the `exit` listener, which emits `before-quit` and deletes the
   * profile.
   */
  quit(): void {
    this.#isEnding = true
    void this.#browser.close().then(() => process.exit())
  }

  #openWindow(options: WindowOptions, api: PageSettings['api'], channels: Channels): ChromiumWindow {
    const { size, minimumSize, title = null, confirmClose = false, reservedKeys = [] } = options
    const settings = { origins: this.#origins, api, title, minimumSize, confirmClose, reservedKeys }
    const window = new ChromiumWindow(this.#browser, { size, settings, channels, preload: this.#preload })
    this.#windows.add(window)
    window.once('closed', () => {
      this.#windows.delete(window)
      // A dialog whose asker has gone would keep the application running for nothing.
      if (options.confirmClose) this.#chooser.cancel()
      // During an ending the windows close too, and reporting that could set off a second one.
      if (this.#windows.size === 0 && !this.#isEnding) this.emit('all-windows-closed')
    })
    return window
  }

  #watchBrowser(): void {
    this.#browser.on('graphics-process-gone', (reason) => this.emit('graphics-process-gone', reason))
    this.#browser.on('stray-window', () => {
      // A click on the dock icon makes a browser without windows open one of its own.
      if (this.system === 'darwin' && this.#windows.size === 0) this.emit('activated')
    })
    this.#browser.on('exited', (failure) => {
      // `failure` is null when the browser ended with code 0. That still ends the application, but
      // without the error message and the exit code of 1.
      if (failure && !this.#isEnding) {
        console.error('[Main] The browser ended unexpectedly:', failure)
        process.exitCode = 1
      }
      void this.#terminate()
    })
  }

  #watchProcess(): void {
    const stopWatchingPower = watchPower((event) => this.emit(event))
    for (const cause of ['SIGTERM', 'SIGHUP', 'disconnect']) process.on(cause, () => void this.#terminate())
    process.on('SIGINT', () => this.#interrupt())
    // This runs after an uncaught error too. The browser then ends by itself, as its pipe closes.
    process.on('exit', () => {
      // Node waits for nothing asynchronous once `exit` is emitted, so listeners of `before-quit`
      // must also finish their work synchronously.
      stopWatchingPower()
      this.emit('before-quit')
      this.#browser.deleteProfile()
    })
  }

  /** Ctrl+C closes the main window as its cross does, with the same questions. */
  #interrupt(): void {
    const main = [...this.#windows].find((window) => window.confirmsClose)
    if (!main) return void this.#terminate()
    main.bringToFront()
    main.requestClose()
  }

  async #terminate(): Promise<void> {
    // Several causes can come together, such as a signal and then the exit of the browser it made
    // us close. Only the first gets past this line.
    if (this.#isEnding) return
    this.#isEnding = true
    // The browser closes its pages without a word, and with them what was just typed.
    const farewells = [...this.#windows].filter((window) => window.confirmsClose).map((window) => window.announceEnd())
    // `allSettled` lets one failed farewell not cut short the others, and the delay keeps a
    // hanging page from blocking the end for more than a second.
    await Promise.race([Promise.allSettled(farewells), delay(FAREWELL_TIMEOUT_MS)])
    // If the browser's own exit led here, only its helper processes are left to wait for.
    await this.#browser.close()
    for (const window of this.#windows) window.markClosed()
    this.emit('terminated')
  }
}

import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { chosenRscript } from '../scripts/user-data.mjs'
import { BRIDGE } from './bridge/contract'
import { registerHandlers, sendEvent } from './bridge/shell-side'
import { errorMessage } from './error-message'
import { createHandlers } from './handlers'
import { createWindow, forceRepaint } from './main-window'
import type { DesktopPlatform, PlatformWindow } from './platform/platform'
import type { RBridge } from './r-bridge'
import { runningWritesEnded } from './replace-file'
import { registerStreamProxy } from './stream-proxy'

const RESTART_DELAY_MS = 500
const GRAPHICS_RECOVERY_MS = 400

/** They describe objects of the R session, so they outlive a reload of the page but not the application. */
export const PER_RUN_FILES = [
  'plots.json',
  'spatial-layers.json',
  'spatial-ui.json',
  'console.json',
  'object-tabs.json',
]

/** The life of the application: R and the window, then whatever keeps both going until the quit. */
export class Application {
  #mainWindow: PlatformWindow | null = null
  #restartTimer: NodeJS.Timeout | undefined
  #isQuitting = false

  constructor(
    private readonly platform: DesktopPlatform,
    private readonly rBridge: RBridge,
  ) {}

  async start(): Promise<void> {
    const { platform, rBridge } = this
    const confirmQuit = () => this.#mainWindow?.destroy()
    registerHandlers(platform, createHandlers(platform, rBridge, confirmQuit))
    registerStreamProxy(platform)
    this.#watchForQuit()

    const rscriptPath = chosenRscript(platform.userDataFolder)
    if (rscriptPath) {
      rBridge.setPath(rscriptPath)
      console.log('[Main] Using saved R path:', rscriptPath)
    }
    await this.#openSession()
    rBridge.onUnexpectedExit = () => this.#restartSoon()
    this.#watchSystem()
  }

  /** The page is loaded without R too: its settings are where another R is chosen. */
  async #openSession(): Promise<void> {
    if (this.#isQuitting) return
    const started = this.rBridge.start()
    // The page loads its code meanwhile; its question for R's address is answered when the start has ended.
    this.#mainWindow = createWindow(this.platform)
    this.#mainWindow.load(this.platform.pageAddress)
    try {
      await started
      console.log('[Main] R bridge started, port:', this.rBridge.port)
    } catch (error) {
      console.error('[Main] Failed to start R bridge:', errorMessage(error))
    }
  }

  #restartSoon(): void {
    console.log('[Main] R exited unexpectedly — restarting...')
    clearTimeout(this.#restartTimer)
    this.#restartTimer = setTimeout(() => {
      // An R that the user has chosen in the meantime must not be stopped in the middle of its start.
      if (this.rBridge.sessionToken === null) void this.#restartR('')
    }, RESTART_DELAY_MS)
  }

  async #restartR(occasion: '' | ' after resume'): Promise<void> {
    if (this.#isQuitting) return
    try {
      await this.rBridge.restart()
      console.log(`[Main] R restarted${occasion}, port:`, this.rBridge.port)
      sendEvent(this.#mainWindow, BRIDGE.r.onRestarted)
    } catch (error) {
      console.error(`[Main] R restart${occasion} failed:`, errorMessage(error))
    }
  }

  #watchSystem(): void {
    const repaint = () => void forceRepaint(this.#mainWindow)
    this.platform.on('resumed', () => {
      console.log('[Main] System resumed — repainting + checking R health...')
      repaint()
      sendEvent(this.#mainWindow, BRIDGE.system.onResume)
      if (!this.rBridge.isReady) void this.#restartR(' after resume')
    })
    this.platform.on('screen-unlocked', repaint)
    this.platform.on('graphics-process-gone', (reason) => {
      console.error('[Main] GPU process gone:', reason)
      setTimeout(repaint, GRAPHICS_RECOVERY_MS)
    })
    this.platform.on('activated', () => {
      if (this.#mainWindow?.isDestroyed) void this.#openSession()
    })
  }

  #watchForQuit(): void {
    const { platform } = this
    platform.on('all-windows-closed', () => (platform.system === 'darwin' ? this.#stopR() : void this.#quit()))
    platform.on('terminated', () => void this.#quit())
    platform.on('before-quit', () => {
      this.#stopR()
      for (const name of PER_RUN_FILES) {
        try {
          rmSync(join(platform.userDataFolder, name))
        } catch {
          // Not written in this run, or not ours to delete.
        }
      }
    })
  }

  #stopR(): void {
    clearTimeout(this.#restartTimer)
    this.rBridge.stop()
  }

  async #quit(): Promise<void> {
    this.#isQuitting = true
    this.#stopR()
    // A project may still be packing, and a late autosave would bring a per-run file back.
    await Promise.all([runningWritesEnded(), this.rBridge.tidiedUp()])
    this.platform.quit()
  }
}

import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { lutimesSync, mkdirSync, mkdtempSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Size } from '../platform'
import { DevTools, ignoreFailure } from './devtools'
import { browserFlags, PREFERENCES } from './flags'

const EXIT_TIMEOUT_MS = 5000
const KEPT_ERROR_LINES = 8
/** Short, because the temporary folder may be cleared right after a long sleep. */
const RENEWAL_INTERVAL_MS = 60_000

export type BrowserSettings = { program: string; startAddress: string; appId: string; extraFlags: string[] }

/** A window that shows the blank start page. Its page's top frame has the same id as the target. */
export type OpenedWindow = { devTools: DevTools; targetId: string }

type BrowserEvents = {
  'window-closed': [targetId: string]
  /** A window that we didn't ask for has appeared, and was closed. */
  'stray-window': []
  'graphics-process-gone': [reason: string]
  /** `failure` holds the browser's last words when it didn't end by itself or on our word. */
  exited: [failure: string | null]
}

type Running = {
  child: ChildProcess
  devTools: DevTools
  profile: string
  exited: Promise<void>
  helpersExited: Promise<void>
}

/**
 * By these links a further process finds the first, which every later window needs. Many systems delete what has grown
 * old in the temporary folder.
 */
function renewLinks(profile: string): void {
  const now = new Date()
  const links = ['SingletonSocket', 'SingletonLock', 'SingletonCookie'].map((name) => join(profile, name))
  try {
    const besideSocket = join(dirname(readlinkSync(join(profile, 'SingletonSocket'))), 'SingletonCookie')
    for (const link of [...links, besideSocket]) lutimesSync(link, now, now)
  } catch {
    // Windows has none.
  }
}

/** The browser process: started with the first window, on a profile that lasts for this run. */
export class Browser extends EventEmitter<BrowserEvents> {
  #running: Running | null = null
  #lastWindow = 0
  /** Windows that were asked for and haven't appeared yet, by their start address. */
  readonly #awaited = new Map<string, (targetId: string) => void>()
  readonly #knownTargets = new Set<string>()

  constructor(private readonly settings: BrowserSettings) {
    super()
  }

  async openWindow(size: Size): Promise<OpenedWindow> {
    const address = `${this.settings.startAddress}?window=${++this.#lastWindow}`
    if (!this.#running) {
      const appeared = new Promise<string>((resolve) => this.#awaited.set(address, resolve))
      this.#running = this.#launch(address, size)
      return { devTools: this.#running.devTools, targetId: await appeared }
    }
    const { devTools, profile } = this.#running
    const targetId = await new Promise<string>((resolve, reject) => {
      this.#awaited.set(address, resolve)
      // A second process hands its address to the first and ends. Only this gives a window without tabs.
      spawn(this.settings.program, this.#flags(profile, address), { stdio: 'ignore' })
        .on('error', reject)
        .on('exit', (code) => code !== 0 && reject(new Error(`The browser opened no window (exit code ${code})`)))
    })
    ignoreFailure(this.#place(devTools, targetId, size))
    return { devTools, targetId }
  }

  /** Ends the browser, asking no page. */
  async close(): Promise<void> {
    if (!this.#running) return
    const { child, devTools, exited, helpersExited } = this.#running
    const timer = setTimeout(() => child.kill('SIGKILL'), EXIT_TIMEOUT_MS)
    ignoreFailure(devTools.browser.send('Browser.close'))
    await exited
    clearTimeout(timer)
    // Those of a killed browser outlive it for a moment, and would write into the deleted profile.
    await Promise.race([helpersExited, delay(EXIT_TIMEOUT_MS)])
  }

  deleteProfile(): void {
    // The browser's helper processes may still be writing their last files.
    if (this.#running) rmSync(this.#running.profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 })
  }

  /** A further window ignores the flag for its size. It gets that here, and a place amid the oldest window. */
  async #place({ browser }: DevTools, targetId: string, { width, height }: Size): Promise<void> {
    const [oldest = targetId] = this.#knownTargets
    const { bounds: around } = await browser.send('Browser.getWindowForTarget', { targetId: oldest })
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
    const left = (around.left ?? 0) + Math.max(0, Math.round(((around.width ?? 0) - width) / 2))
    const top = (around.top ?? 0) + Math.max(0, Math.round(((around.height ?? 0) - height) / 2))
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
  }

  #flags(profile: string, address: string): string[] {
    const { appId, extraFlags } = this.settings
    return [...browserFlags({ profile, address, appId, isRoot: process.getuid?.() === 0 }), ...extraFlags]
  }

  #launch(address: string, size: Size): Running {
    const profile = mkdtempSync(join(tmpdir(), 'tervik-browser-'))
    mkdirSync(join(profile, 'Default'))
    writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(PREFERENCES))
    const flags = [
      '--remote-debugging-pipe',
      `--window-size=${size.width},${size.height}`,
      ...this.#flags(profile, address),
    ]
    const child = spawn(this.settings.program, flags, { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
    const [, , errors, output, input] = child.stdio
    if (!(errors && output instanceof Writable && input instanceof Readable)) throw new Error('No pipe to the browser')

    const devTools = new DevTools(output, input)
    const { browser } = devTools
    browser.on('Target.targetCreated', ({ targetInfo }) => this.#noticeTarget(devTools, targetInfo))
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => this.#noticeTarget(devTools, targetInfo))
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      if (this.#knownTargets.delete(targetId)) this.emit('window-closed', targetId)
    })
    ignoreFailure(browser.send('Target.setDiscoverTargets', { discover: true }))
    const origin = new URL(address).origin
    ignoreFailure(
      browser.send('Browser.grantPermissions', {
        origin,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
    )
    setInterval(renewLinks, RENEWAL_INTERVAL_MS, profile).unref()
    // Its helper processes share its error output, which therefore ends with the last of them.
    const helpersExited = new Promise<void>((resolve) => errors.once('close', resolve))
    return { child, devTools, profile, exited: this.#watch(child, errors), helpersExited }
  }

  #watch(child: ChildProcess, errors: Readable): Promise<void> {
    let lastLines: string[] = []
    createInterface({ input: errors }).on('line', (line) => {
      lastLines = [...lastLines, line].slice(-KEPT_ERROR_LINES)
      const reason = /GPU process exited unexpectedly: (.*)/.exec(line)?.[1]
      if (reason) this.emit('graphics-process-gone', reason)
    })
    return new Promise((resolve) => {
      const end = (failure: string | null) => {
        resolve()
        this.emit('exited', failure)
      }
      child.on('error', (error) => end(error.message))
      child.on('exit', (code, signal) =>
        end(code === 0 ? null : [signal ?? `exit code ${code}`, ...lastLines].join('\n')),
      )
    })
  }

  #noticeTarget({ browser }: DevTools, { targetId, type, url, openerId }: Protocol.Target.TargetInfo): void {
    if (type !== 'page' || this.#knownTargets.has(targetId) || url.startsWith('devtools:')) return
    // Our own windows too have no address in their first moment.
    if (!openerId && (url === '' || url === 'about:blank')) return
    this.#knownTargets.add(targetId)
    const deliver = openerId ? undefined : this.#awaited.get(url)
    if (deliver) {
      this.#awaited.delete(url)
      deliver(targetId)
    } else {
      ignoreFailure(browser.send('Target.closeTarget', { targetId }))
      this.emit('stray-window')
    }
  }
}

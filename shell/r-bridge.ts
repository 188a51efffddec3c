import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { interruptCommandsOf } from './foreground-commands'

const STARTUP_TIMEOUT_MS = 30_000
const TIDY_UP_TIMEOUT_MS = 5000
const PORT_ANNOUNCE_PREFIX = 'TERVIK_PORT:'
const TEMP_FOLDER_PREFIX = 'TERVIK_TEMP:'
const READY_SIGNAL = 'TERVIK_READY'
const ERROR_PREFIX = 'TERVIK_ERROR:'
const SERVER_SCRIPT = 'server.R'
const PROFILE_SCRIPT = 'profile.R'
const KEPT_ERROR_LENGTH = 2000

export const defaultRscript = (system: NodeJS.Platform) => (system === 'win32' ? 'Rscript.exe' : 'Rscript')

/** Everything known of one child. A replaced child's late events touch only its own record. */
type RChild = {
  process: ChildProcess
  token: string
  port: number | null
  isReady: boolean
  tempFolder?: string
  /** The end of its error output. */
  lastWords: string
}

function readLines(stream: Readable, onLine: (line: string) => void): void {
  let unfinished = ''
  stream.setEncoding('utf8').on('data', (text: string) => {
    const lines = (unfinished + text).split('\n')
    unfinished = lines.pop() ?? ''
    for (const line of lines) onLine(line.trim())
  })
}

/** R deletes its temporary folder when it quits by itself, but not when a signal ends it. */
async function removeTempFolder({ tempFolder }: RChild): Promise<void> {
  if (!tempFolder || !/^Rtmp\w{6}$/.test(basename(tempFolder))) return
  await rm(tempFolder, { recursive: true, force: true }).catch((error: unknown) => {
    console.error('[RBridge] Could not remove the temporary folder:', error)
  })
}

/** Owns the R process that hosts the session server. */
export class RBridge {
  /** Called when the current child exits without having been stopped. */
  onUnexpectedExit: (() => void) | null = null
  #current: { child: RChild; attempt: Promise<void> } | null = null
  #lastAttempt: Promise<void> = Promise.resolve()
  #configuredPath: string | null = null
  #tidying: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly rFolder: string,
    private readonly startupTimeoutMs = STARTUP_TIMEOUT_MS,
  ) {}

  get port(): number | null {
    return this.#current?.child.port ?? null
  }

  get isReady(): boolean {
    return this.#current?.child.isReady ?? false
  }

  get sessionToken(): string | null {
    return this.#current?.child.token ?? null
  }

  get currentPath(): string {
    return this.#configuredPath ?? defaultRscript(process.platform)
  }

  /** Holds from the next start on. */
  setPath(path: string): void {
    this.#configuredPath = path || null
  }

  /** Resolves when the server is ready. Callers share the current child's attempt. */
  async start(): Promise<void> {
    if (!this.#current) {
      this.#current = this.#spawn()
      this.#lastAttempt = this.#current.attempt
    }
    return this.#current.attempt
  }

  /** Resolves when no start is under way, and fails when the last one did. */
  startEnded(): Promise<void> {
    return this.#lastAttempt
  }

  stop(): void {
    if (!this.#current) return
    console.log('[RBridge] Stopping R process')
    this.#signal('SIGTERM')
    this.#current = null
  }

  /** Resolves when every child has ended and its temporary folder is gone; call it after `stop`. */
  async tidiedUp(): Promise<void> {
    await Promise.race([this.#tidying, delay(TIDY_UP_TIMEOUT_MS, null, { ref: false })])
  }

  restart(): Promise<void> {
    this.stop()
    return this.start()
  }

  interrupt(): void {
    if (!this.#current) return
    console.log('[RBridge] Sending SIGINT to R process')
    this.#signal('SIGINT')
    const { pid } = this.#current.child.process
    if (pid) interruptCommandsOf(pid).catch((error) => console.error('[RBridge] Could not interrupt commands:', error))
  }

  #signal(signal: NodeJS.Signals): void {
    const child = this.#current?.child.process
    // A program that could not be started has no id, and the signal would go to our whole process group.
    if (child?.pid) child.kill(signal)
  }

  #spawn() {
    console.log('[RBridge] Spawning R process:', this.currentPath, SERVER_SCRIPT, `(cwd: ${this.rFolder})`)
    const token = randomBytes(16).toString('hex')
    // The full path: R looks for the script after the user's profile has run, which may change the folder.
    const spawned = spawn(this.currentPath, [resolve(this.rFolder, SERVER_SCRIPT)], {
      cwd: this.rFolder,
      env: {
        ...process.env,
        R_PROFILE: resolve(this.rFolder, PROFILE_SCRIPT),
        TERVIK_SITE_PROFILE: process.env.R_PROFILE,
        TERVIK_MODE: 'server',
        TERVIK_TOKEN: token,
        TERVIK_SHELL_PID: String(process.pid),
      },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    })
    const child: RChild = { process: spawned, token, port: null, isReady: false, lastWords: '' }
    spawned.stderr.setEncoding('utf8').on('data', (text: string) => {
      child.lastWords = (child.lastWords + text).slice(-KEPT_ERROR_LENGTH)
      if (text.trim()) console.error('[R stderr]', text.trim())
    })
    // First, since it asks at the exit whether the child is still the current one.
    const attempt = this.#awaitReady(child, spawned.stdout)
    spawned.on('exit', (code, signal) => {
      console.log('[RBridge] R process exited, code:', code, 'signal:', signal)
      if (this.#current?.child !== child) return
      this.#current = null
      this.onUnexpectedExit?.()
    })
    const exit = new Promise((resolve) => spawned.once('exit', resolve))
    // A program that could not be started never exits.
    if (spawned.pid) this.#tidying = Promise.all([this.#tidying, exit.then(() => removeTempFolder(child))])
    return { child, attempt }
  }

  #awaitReady(child: RChild, output: Readable): Promise<void> {
    let timer: NodeJS.Timeout | undefined
    const attempt = new Promise<void>((resolve, reject) => {
      timer = setTimeout(() => {
        reject(new Error('R server startup timed out'))
        if (this.#current?.child === child) this.stop()
      }, this.startupTimeoutMs)
      child.process.on('error', (error) => {
        console.error('[RBridge] Process error:', error.message)
        reject(error)
      })
      child.process.on('exit', () => {
        // One that we stopped has nothing to explain.
        if (this.#current?.child !== child) return
        const cause = 'R ended while it was starting, perhaps through ~/.Rprofile'
        // Its last words may still be on their way.
        child.process.on('close', () => reject(new Error([cause, child.lastWords.trim()].filter(Boolean).join(':\n'))))
      })
      let isDecided = false
      readLines(output, (line) => {
        if (!isDecided && line === READY_SIGNAL && this.#current?.child === child) {
          isDecided = true
          child.isReady = true
          console.log('[RBridge] R server ready')
          resolve()
        } else if (line.startsWith(ERROR_PREFIX)) {
          isDecided = true
          reject(new Error(line.slice(ERROR_PREFIX.length).trim()))
        } else if (!isDecided && line.startsWith(TEMP_FOLDER_PREFIX)) {
          child.tempFolder = line.slice(TEMP_FOLDER_PREFIX.length)
        } else if (line.startsWith(PORT_ANNOUNCE_PREFIX)) {
          const digits = /^\d+/.exec(line.slice(PORT_ANNOUNCE_PREFIX.length).trim())
          child.port = digits ? Number(digits[0]) : null
          console.log('[RBridge] R server port:', child.port)
        }
        if (line) console.log('[R stdout]', line)
      })
    })
    return attempt.finally(() => clearTimeout(timer))
  }
}

/** A desktop for tests: it records what is asked of it, and a test emits its events. */
import { EventEmitter } from 'node:events'
import { createBridge, type Transport } from '../bridge/page-side'
import type {
  DesktopPlatform,
  DialogOptions,
  MessageHandler,
  PlatformEvents,
  PlatformWindow,
  RequestHandler,
  Size,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './platform'
import { createSecretStorage } from './system/secrets'

/** One load of a page, with the real bridge object. */
export class PageDouble {
  readonly #events = new EventEmitter()
  readonly #ended = new AbortController()
  readonly gone = this.#ended.signal
  readonly bridge

  /**
   * Handlers are looked up in the platform's own maps at each call, so one registered after the
   * page was made is found too.
   */
  constructor({ requests, messages }: PlatformDouble) {
    const call = (handler: RequestHandler | MessageHandler | undefined, args: unknown[]) => {
      // For a request this becomes a rejected promise, since `request` is async; for `send` it is
      // thrown straight at the caller.
      if (!handler) throw new Error('No handler')
      return Reflect.apply(handler, undefined, args)
    }
    const transport: Transport = {
      request: async (channel, ...args) => call(requests.get(channel), args),
      // The page passes itself as the sender, so a handler can answer through `send` and watch
      // `gone`.
      send: (channel, ...args) => call(messages.get(channel), [this, ...args]),
      on: (channel, listener) => {
        const forward = (...args: unknown[]) => Reflect.apply(listener, undefined, args)
        this.#events.on(channel, forward)
        return () => this.#events.off(channel, forward)
      },
    }
    this.bridge = createBridge(transport)
  }

  send(channel: string, ...args: unknown[]): void {
    // After end, events are dropped silently, as for a page that has been replaced.
    if (!this.gone.aborted) this.#events.emit(channel, ...args)
  }

  end(): void {
    // An abort cannot be taken back, so an ended page stays ended.
    this.#ended.abort()
  }
}

export class WindowDouble extends EventEmitter<WindowEvents> implements PlatformWindow {
  isDestroyed = false
  state: WindowState = 'normal'
  readonly calls: string[] = []
  readonly page: PageDouble

  constructor(
    platform: PlatformDouble,
    readonly options: WindowOptions,
  ) {
    super()
    this.page = new PageDouble(platform)
  }

  /**
   * The calls are recorded as text in their order and cause no events: a test that needs 'loaded'
   * emits it.
   */
  load = (address: string) => void this.calls.push(`load ${address}`)
  reload = () => void this.calls.push('reload')
  bringToFront = () => void this.calls.push('front')
  repaint = async () => void this.calls.push('repaint')
  /**
   * Gives the size from the options even after setSize, which is merely recorded. A test sets
   * `state` directly.
   */
  getBounds = async () => ({ ...this.options.size, state: this.state })
  setSize = async ({ width, height }: Size) => void this.calls.push(`size ${width}x${height}`)
  send = (channel: string, ...args: unknown[]) => this.page.send(channel, ...args)

  destroy(): void {
    // The flag and the page's end come before 'closed', so its listeners already see both.
    // PlatformDouble relies on the flag to count the windows left.
    this.isDestroyed = true
    this.page.end()
    this.emit('closed')
  }
}

export class PlatformDouble extends EventEmitter<PlatformEvents> implements DesktopPlatform {
  readonly resourcesFolder = ''
  readonly pageAddress = 'app://page'
  readonly secrets = createSecretStorage('aix')
  readonly requests = new Map<string, RequestHandler>()
  readonly messages = new Map<string, MessageHandler>()
  readonly windows: WindowDouble[] = []
  readonly dialogs: DialogOptions[] = []
  readonly blockers: { isRunning: boolean }[] = []
  readonly opened: string[] = []
  hasQuit = false

  constructor(
    readonly userDataFolder = '',
    readonly system: NodeJS.Platform = 'linux',
  ) {
    super()
  }

  handleRequest = (channel: string, handler: RequestHandler) => void this.requests.set(channel, handler)
  handleMessage = (channel: string, handler: MessageHandler) => void this.messages.set(channel, handler)
  openInBrowser = (address: string) => void this.opened.push(address)
  showInFolder = (path: string) => void this.opened.push(path)

  createWindow(options: WindowOptions): WindowDouble {
    const window = new WindowDouble(this, options)
    this.windows.push(window)
    // With two windows, destroying the first finds the second still open and emits nothing;
    // destroying the second emits 'all-windows-closed'.
    return window.on('closed', () => this.windows.every((one) => one.isDestroyed) && this.emit('all-windows-closed'))
  }

  /** The user always cancels. */
  async showDialog(options: DialogOptions): Promise<null> {
    this.dialogs.push(options)
    return null
  }

  blockSleep() {
    // `stop` changes the same object that `blockers` holds, so a test can see there whether the
    // blocker still runs.
    const blocker = { isRunning: true, stop: () => void Object.assign(blocker, { isRunning: false }) }
    this.blockers.push(blocker)
    return blocker
  }

  quit(): void {
    // Listeners run synchronously inside emit and still find hasQuit false.
    this.emit('before-quit')
    this.hasQuit = true
  }
}

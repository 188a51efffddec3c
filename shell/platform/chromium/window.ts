/*
 * Drives one browser window over DevTools sessions and turns what happens in it into window
 * events. The constructor starts the opening, and #attached resolves once listeners and settings
 * are in place; load, close and size commands wait for it, while send does not. A page with an
 * `api` is tied to a PageLoad through the binding, and one without is held to the origin last
 * asked for. #wasLoadAsked and #isLoading tell the start page and the shell's own navigations from
 * what the page or the user begins. markClosed ends the ping and the page load and emits 'closed'.
 */
import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { PlatformWindow, Size, WindowEvents } from '../platform'
import type { Browser, OpenedWindow } from './browser'
import { Departures } from './departures'
import { ignoreFailure, type Session } from './devtools'
import { type Channels, PageLoad, type WindowMessage } from './page-load'
import { BINDING, type PageSettings } from './wire'

const PING_INTERVAL_MS = 10_000
const PING_TIMEOUT_MS = 20_000
const BACKGROUND = { r: 0x0f, g: 0x11, b: 0x17 }
const FRAMES_OF_OTHER_PROCESSES = {
  autoAttach: true,
  flatten: true,
  waitForDebuggerOnStart: false,
  filter: [{ type: 'iframe' }],
}

// The writes that the page asks for are ended by the application.
const ANNOUNCE_END = `dispatchEvent(new Event('beforeunload')); new Promise((resolve) => setTimeout(resolve, 100))`

export type WindowSetup = { size: Size; settings: PageSettings; preload: string; channels: Channels }

type Attached = OpenedWindow & { page: Session }

/** An application window of the browser. It takes a moment to appear; what is asked of it meanwhile waits. */
export class ChromiumWindow extends EventEmitter<WindowEvents> implements PlatformWindow {
  /**
   * True as soon as destroy is called, while #isClosed waits until the window is known to be gone.
   */
  isDestroyed = false
  readonly #attached: Promise<Attached>
  #pageLoad: PageLoad | null = null
  #wasLoadAsked = false
  #askedOrigin = ''
  /** We ourselves are replacing the page. */
  #isLoading = false
  #isClosed = false
  #pingTimer: NodeJS.Timeout | undefined

  constructor(
    browser: Browser,
    private readonly setup: WindowSetup,
  ) {
    super()
    this.#attached = browser.openWindow(setup.size).then((opened) => {
      const onClosed = (targetId: string) => targetId === opened.targetId && this.markClosed()
      // Listens before #attach begins, so a window closed during its setup is noticed too.
      browser.on('window-closed', onClosed)
      this.once('closed', () => browser.off('window-closed', onClosed))
      return this.#attach(opened)
    })
    // A failed opening ends like a close, so whoever waits for 'closed' still gets it. After
    // destroy the failure is not logged.
    this.#attached.catch((error) => {
      if (!this.isDestroyed) console.error('[Main] Failed to open a window:', error)
      this.markClosed()
    })
  }

  get confirmsClose(): boolean {
    return this.setup.settings.confirmClose
  }

  load(address: string): void {
    this.#whenAttached(({ page }) => {
      // These change when the command goes out, not when load is called. Until then the start page
      // still counts as the start page.
      this.#wasLoadAsked = true
      this.#askedOrigin = new URL(address).origin
      // Stays true until the top frame has navigated. Meanwhile a beforeunload question is
      // accepted, so the page cannot hold up a load that the shell began.
      this.#isLoading = true
      return page.send('Page.navigate', { url: address })
    })
  }

  reload(): void {
    this.#whenAttached(({ page }) => {
      this.#isLoading = true
      return page.send('Page.reload', {})
    })
  }

  bringToFront(): void {
    this.#whenAttached(({ page }) => page.send('Page.bringToFront'))
  }

  requestClose(): void {
    this.#whenAttached(({ page }) => page.send('Page.close'))
  }

  destroy(): void {
    // Set before the command goes out, so that a beforeunload question raised by the closing is
    // accepted. requestClose leaves it false, and there the question becomes a close request.
    this.isDestroyed = true
    this.#whenAttached(({ devTools, targetId }) => devTools.browser.send('Target.closeTarget', { targetId }))
  }

  /** Lets the page store what it would store before a reload. */
  async announceEnd(): Promise<void> {
    const { page } = await this.#attached
    // The answer comes after the handlers have run and the expression's 100 ms have passed. A
    // dispatched event runs the handlers without making the browser ask anything.
    await page.send('Runtime.evaluate', { expression: ANNOUNCE_END, awaitPromise: true })
  }

  send(channel: string, ...args: unknown[]): void {
    this.#pageLoad?.send(channel, ...args)
  }

  async repaint(): Promise<void> {
    // Taking a picture makes the page draw a whole new frame. A hung page never answers, so nobody waits for it.
    const { page } = await this.#attached
    ignoreFailure(page.send('Page.captureScreenshot', { format: 'jpeg', quality: 0 }))
  }

  async getBounds() {
    // A value that the browser leaves out reads as 0, or as 'normal' for the state.
    const { width = 0, height = 0, windowState = 'normal' } = (await this.#frame()).bounds
    return { width, height, state: windowState }
  }

  async setSize(size: Size): Promise<void> {
    const { browser, windowId } = await this.#frame()
    await browser.send('Browser.setWindowBounds', { windowId, bounds: size })
  }

  /** The window is gone, alone or with its browser. */
  markClosed(): void {
    // Both the browser's report and a failed opening can lead here. The first one counts, so
    // 'closed' is emitted once.
    if (this.#isClosed) return
    this.#isClosed = true
    this.isDestroyed = true
    clearTimeout(this.#pingTimer)
    this.#endPageLoad()
    this.emit('closed')
  }

  #whenAttached(action: (attached: Attached) => Promise<unknown>): void {
    // Actions asked for early run in the order of their calls once the window is attached. If it
    // never opens, none of them runs.
    ignoreFailure(this.#attached.then(action))
  }

  async #frame() {
    const { devTools, targetId } = await this.#attached
    const { browser } = devTools
    return { browser, ...(await browser.send('Browser.getWindowForTarget', { targetId })) }
  }

  async #attach(opened: OpenedWindow): Promise<Attached> {
    const { devTools, targetId } = opened
    const { settings, preload } = this.setup
    const { sessionId } = await devTools.browser.send('Target.attachToTarget', { targetId, flatten: true })
    const attached = { ...opened, page: devTools.session(sessionId) }
    const { page } = attached
    // The listeners go on before the enabling commands below, whose first events could otherwise
    // be missed.
    this.#watchLoads(attached)
    this.#watchLeaving(attached)
    // The settings reach the preload script as a parameter, so they are not left behind as a
    // global for the page.
    const source = `(function (PAGE_SETTINGS) {\n${preload}\n})(${JSON.stringify(settings)})`
    await Promise.all([
      page.send('Inspector.enable'),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      ...(settings.api ? this.#link(attached) : [this.#keepOnSite(attached)]),
    ])
    this.#schedulePing(page)
    return attached
  }

  /** Links each load of one of our pages in the top frame to the shell, and nothing else. */
  #link({ page, targetId }: Attached): Promise<unknown>[] {
    const { settings, channels } = this.setup
    const isOurs = ({ auxData, origin }: Protocol.Runtime.ExecutionContextDescription) =>
      auxData?.isDefault === true && auxData.frameId === targetId && settings.origins.includes(origin)

    page.on('Runtime.executionContextCreated', ({ context }) => {
      if (!isOurs(context)) return
      // Ends the load of the previous context if its end has not been reported yet.
      this.#endPageLoad()
      this.#pageLoad = new PageLoad(page, context, channels, (message) => this.#receive(message))
    })
    page.on('Runtime.executionContextDestroyed', ({ executionContextUniqueId }) => {
      // A late report about an older context carries another unique id and leaves the current load
      // alone.
      if (executionContextUniqueId === this.#pageLoad?.context.uniqueId) this.#endPageLoad()
    })
    page.on('Runtime.executionContextsCleared', () => this.#endPageLoad())
    page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Frames get the binding too: without this check every widget could read and write the user's files.
      if (name === BINDING && executionContextId === this.#pageLoad?.context.id) this.#pageLoad.receive(payload)
    })
    return [
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: BINDING }),
      page.send('Emulation.setDefaultBackgroundColorOverride', { color: BACKGROUND }),
    ]
  }

  /** Others' pages have no preload script that could, and a redirect or a form would get past one. */
  #keepOnSite({ page, targetId }: Attached): Promise<unknown> {
    page.on('Fetch.requestPaused', ({ requestId, frameId, request: { url } }) => {
      // Inner frames pass, and so does anything before the first load. After a load over HTTPS
      // another path on the same host goes on, but the same host over plain HTTP is a different
      // origin: that request is aborted and its address reported.
      if (frameId !== targetId || !this.#wasLoadAsked || new URL(url).origin === this.#askedOrigin) {
        return ignoreFailure(page.send('Fetch.continueRequest', { requestId }))
      }
      ignoreFailure(page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }))
      this.emit('address-requested', url)
    })
    return page.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  }

  #watchLoads({ page, targetId }: Attached): void {
    let isAskedPage = false
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return
      // Noted at each navigation of the top frame, so that the start page's own load event is not
      // reported as 'loaded'.
      isAskedPage = this.#wasLoadAsked
      this.#isLoading = false
      // Unless the user has touched a page, the browser closes it unasked.
      ignoreFailure(page.send('Runtime.evaluate', { expression: '0', userGesture: true }))
    })
    page.on('Page.loadEventFired', () => {
      if (!isAskedPage) return
      // The mouse's back button must not lead to the start page.
      ignoreFailure(page.send('Page.resetNavigationHistory'))
      this.emit('loaded')
    })
    page.on('Inspector.targetCrashed', () => {
      this.#endPageLoad()
      this.emit('page-gone', 'crashed')
    })
  }

  #watchLeaving({ devTools, page, targetId }: Attached): void {
    const departures = new Departures(targetId)
    const watch = (session: Session) => {
      departures.watch(session)
      // The preload script stops most new windows; the others are closed as they appear.
      session.on('Page.windowOpen', ({ url }) => this.emit('address-requested', url))
      // A frame in another process gets its own session, and frames inside it are attached through
      // that one. So watch calls itself, and departures hears of nested frames as well.
      session.on('Target.attachedToTarget', ({ sessionId }) => watch(devTools.session(sessionId)))
      ignoreFailure(session.send('Page.enable', {}))
      ignoreFailure(session.send('Target.setAutoAttach', FRAMES_OF_OTHER_PROCESSES))
    }
    watch(page)
    page.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
      if (type !== 'beforeunload') return
      const departure = departures.explain(frameId)
      // The blank start page has nobody who could confirm.
      const isGuarded = this.setup.settings.confirmClose && this.#wasLoadAsked && !this.#isLoading && !this.isDestroyed
      // An unguarded window lets the page go. A guarded one still lets a reload or an inner
      // frame's departure through; a navigation is refused and its address reported, and anything
      // else is refused and reported as a request to close.
      const accept = !isGuarded || departure.kind === 'reload' || departure.kind === 'frame'
      ignoreFailure(page.send('Page.handleJavaScriptDialog', { accept }))
      if (accept) return
      if (departure.kind === 'navigation') this.emit('address-requested', departure.address)
      else this.emit('close-requested')
    })
  }

  #schedulePing(page: Session): void {
    if (this.#isClosed) return
    // A ping goes out 10 s after the last answer and has 20 s to be answered, so a page that hangs
    // just after answering is reported after 30 s. The next ping waits for this one's answer, so
    // one hang is reported once. A failed call counts as an answer. Both timers share #pingTimer,
    // which lets markClosed stop whichever is running.
    this.#pingTimer = setTimeout(async () => {
      this.#pingTimer = setTimeout(() => this.emit('unresponsive'), PING_TIMEOUT_MS)
      await page.send('Runtime.evaluate', { expression: '0' }).catch(() => {})
      clearTimeout(this.#pingTimer)
      this.#schedulePing(page)
    }, PING_INTERVAL_MS)
  }

  #receive(message: WindowMessage): void {
    if (message.type === 'key') this.emit('key', message.key)
    else this.emit('address-requested', message.address)
  }

  #endPageLoad(): void {
    this.#pageLoad?.end()
    this.#pageLoad = null
  }
}

/*
 * Shows plots and widgets in windows of their own. The plot window loads the application's page
 * and receives its pictures as bridge events, while the widget window has no bridge and loads its
 * content from a local server. Links requested in either go to the user's browser.
 */
import { BRIDGE } from './bridge/contract'
import { sendEvent } from './bridge/shell-side'
import type { DesktopPlatform, PlatformWindow, Size } from './platform/platform'

const MINIMUM_SIZE = { width: 400, height: 300 }

const isOpen = (window: PlatformWindow | null): window is PlatformWindow => window !== null && !window.isDestroyed

/** The two secondary windows. Each exists at most once, and is reused while it is open. */
export class Popouts {
  #plotWindow: PlatformWindow | null = null
  #widgetWindow: PlatformWindow | null = null
  /**
   * The latest plot, which the `loaded` handler reads when it fires and not when the window is
   * opened.
   */
  #plot = ''

  constructor(private readonly platform: DesktopPlatform) {}

  openPlotWindow(dataUrl: string): void {
    if (isOpen(this.#plotWindow)) {
      this.#plotWindow.bringToFront()
      this.updatePlotWindow(dataUrl)
      return
    }
    const window = this.#create('Plot Preview', { width: 800, height: 600 }, true)
    this.#plotWindow = window
    this.#plot = dataUrl
    // A newer plot may have come while the page was loading.
    window.on('loaded', () => sendEvent(window, BRIDGE.plot.onUpdate, this.#plot))
    window.load(`${this.platform.pageAddress}#plot-popout`)
  }

  updatePlotWindow(dataUrl: string): void {
    this.#plot = dataUrl
    sendEvent(this.#plotWindow, BRIDGE.plot.onUpdate, dataUrl)
  }

  openWidgetWindow(id: string, port: number): void {
    if (isOpen(this.#widgetWindow)) this.#widgetWindow.bringToFront()
    else this.#widgetWindow = this.#create('Active View', { width: 900, height: 700 }, false)
    // A reused window is loaded again too, as the id or the port may have changed. Encoding keeps
    // an id such as `a/b` one path segment, `a%2Fb`.
    this.#widgetWindow.load(`http://127.0.0.1:${port}/widget/${encodeURIComponent(id)}`)
  }

  #create(title: string, size: Size, bridge: boolean): PlatformWindow {
    const window = this.platform.createWindow({ title, size, bridge, minimumSize: MINIMUM_SIZE })
    return window.on('address-requested', (address) => this.platform.openInBrowser(address))
  }
}

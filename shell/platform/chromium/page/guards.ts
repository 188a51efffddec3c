/** What makes a browser's window behave like an application's. */
import type { Size } from '../../platform'
import { isBrowserShortcut } from './shortcuts'

const RESIZE_SETTLED_MS = 200

export function reserveKeys(keys: string[], report: (key: string) => void): void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (!(event.ctrlKey || event.metaKey) || !keys.includes(event.key)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    report(event.key)
  }
  addEventListener('keydown', onKeyDown, { capture: true })
}

/** The page still gets each of these events; only the browser's own answer to them is dropped. */
export function refuseBrowserBehaviour(): void {
  const isMac = navigator.userAgent.includes('Macintosh')
  addEventListener('keydown', (event) => isBrowserShortcut(event, isMac) && event.preventDefault(), { capture: true })
  addEventListener('contextmenu', (event) => {
    // The browser's menu is of use only for copying and pasting.
    const isField = event.target instanceof Element && event.target.matches(':read-write')
    if (!isField && getSelection()?.isCollapsed !== false) event.preventDefault()
  })
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => event.dataTransfer?.types.includes('Files') && event.preventDefault())
  }
}

/** Keeps the page in its place and without new windows. Gives a function that tells whether it reloads itself. */
export function refuseNavigation(report: (address: string) => void): () => boolean {
  let isReloading = false
  navigation.addEventListener('navigate', (event) => {
    isReloading = event.navigationType === 'reload'
    if (isReloading || event.destination.sameDocument || event.downloadRequest !== null) return
    event.preventDefault()
    report(event.destination.url)
  })
  window.open = (address = '') => {
    if (address) report(new URL(address, location.href).href)
    return null
  }
  const onClick = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a[href]') : null
    if (!(link instanceof HTMLAnchorElement) || event.defaultPrevented || event.button > 1) return
    if (!link.target && event.button === 0 && !(event.ctrlKey || event.metaKey || event.shiftKey)) return
    event.preventDefault()
    if (link.origin !== location.origin) report(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)
  return () => isReloading
}

export function keepTitle(title: string): void {
  const restore = () => {
    if (document.title !== title) document.title = title
  }
  addEventListener('DOMContentLoaded', () => {
    restore()
    new MutationObserver(restore).observe(document.head ?? document, { childList: true, subtree: true })
  })
}

/** The browser knows no minimum size, so a window made too small springs back. */
export function keepMinimumSize({ width, height }: Size): void {
  let timer = 0
  const restore = () => {
    const isTooSmall = outerWidth > 0 && (outerWidth < width || outerHeight < height)
    if (isTooSmall) resizeTo(Math.max(outerWidth, width), Math.max(outerHeight, height))
  }
  addEventListener('resize', () => {
    clearTimeout(timer)
    timer = window.setTimeout(restore, RESIZE_SETTLED_MS)
  })
}

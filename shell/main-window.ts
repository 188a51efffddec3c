import { setTimeout as sleep } from 'node:timers/promises'
import { BRIDGE } from './bridge/contract'
import { sendEvent } from './bridge/shell-side'
import type { DesktopPlatform, PlatformWindow } from './platform/platform'

const NUDGE_MS = 80

/** The main window, still blank. It never closes by itself: its page asks about unsaved work and then has it destroyed. */
export function createWindow(platform: DesktopPlatform): PlatformWindow {
  const window = platform.createWindow({
    size: { width: 1000, height: 700 },
    minimumSize: { width: 600, height: 400 },
    bridge: true,
    confirmClose: true,
    reservedKeys: ['+', '=', '-'],
  })
  window.on('close-requested', () => sendEvent(window, BRIDGE.app.onBeforeQuit))
  window.on('key', (key) => sendEvent(window, BRIDGE.app.onUiZoom, key === '-' ? 'out' : 'in'))
  window.on('address-requested', (address) => platform.openInBrowser(address))
  window.on('page-gone', (reason) => {
    console.error('[Main] Renderer process gone:', reason)
    if (reason !== 'clean-exit' && !window.isDestroyed) window.reload()
  })
  window.on('unresponsive', () => {
    console.warn('[Main] Renderer unresponsive — forcing repaint')
    void forceRepaint(window)
  })
  return window
}

/** Waking up brings several repaints at once; a second nudge would take the first one's size for the real one. */
const beingNudged = new WeakSet<PlatformWindow>()

/** After a sleep some graphics drivers leave a window black until its size changes. */
export async function forceRepaint(window: PlatformWindow | null): Promise<void> {
  if (!window || window.isDestroyed || beingNudged.has(window)) return
  beingNudged.add(window)
  try {
    await window.repaint()
    const { width, height, state } = await window.getBounds()
    if (state !== 'normal') return
    await window.setSize({ width, height: height + 1 })
    await sleep(NUDGE_MS)
    if (!window.isDestroyed) await window.setSize({ width, height })
  } catch (error) {
    console.error('[Main] forceRepaint failed:', error)
  } finally {
    beingNudged.delete(window)
  }
}

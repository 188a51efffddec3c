/*
 * Attaches the shell's functions to the request channels of the `BRIDGE` table, and sends events
 * the other way, to the page of a window.
 */
import type { DesktopPlatform, PlatformWindow, RequestHandler } from '../platform/platform'
import { BRIDGE, type BridgeHandlers, type BridgeRow, type EventRow } from './contract'

export function registerHandlers(platform: DesktopPlatform, handlers: BridgeHandlers): void {
  const groups: Record<string, Record<string, BridgeRow>> = BRIDGE
  const handlersByGroup: Record<string, Record<string, RequestHandler>> = handlers
  for (const [group, rows] of Object.entries(groups)) {
    for (const [operation, { channel }] of Object.entries(rows)) {
      const handler = handlersByGroup[group]?.[operation]
      // Event and stream rows have no entry among the handlers, so the lookup gives undefined and
      // they are passed over.
      if (handler) platform.handleRequest(channel, handler)
    }
  }
}

/** Sends an event of the bridge to a window's page, if there still is such a window. */
export function sendEvent<Payload extends unknown[]>(
  window: PlatformWindow | null,
  event: EventRow<Payload>,
  ...payload: NoInfer<Payload>
): void {
  if (window && !window.isDestroyed) window.send(event.channel, ...payload)
}

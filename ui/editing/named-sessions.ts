import type { Extent, ExtentMode } from '@/core/stores/spatial-settings'
import type { ViewState } from '@/layers/types'
import type { EditSession } from './session'

/** A workspace on the map: its layers, its view and the row that is being edited in it, if any. */
export type NamedSession = {
  id: string
  name: string
  /** The name still gives way to that of the first object edited. */
  autoNamed: boolean
  session: EditSession | null
  layerIds: string[]
  viewState: ViewState
}

export const nextSessionName = (namedSessions: readonly NamedSession[]) => `Session ${namedSessions.length + 1}`

export function patchActiveSession(
  namedSessions: NamedSession[],
  activeSessionId: string | null,
  update: (session: EditSession) => EditSession | null,
): NamedSession[] {
  if (activeSessionId === null) return namedSessions
  return namedSessions.map((named) =>
    named.id === activeSessionId && named.session ? { ...named, session: update(named.session) } : named,
  )
}

/** The layers that only this session holds. */
export function computeOrphanedLayerIds(namedSessions: readonly NamedSession[], sessionId: string): string[] {
  const shared = new Set(namedSessions.flatMap((named) => (named.id === sessionId ? [] : named.layerIds)))
  return namedSessions.find((named) => named.id === sessionId)?.layerIds.filter((id) => !shared.has(id)) ?? []
}

export function computeInitialViewState(mode: ExtentMode, extent: Extent): ViewState {
  if (mode === 'world') return { longitude: 0, latitude: 20, zoom: 2 }
  // The settings don't put the ends of an extent in order.
  const span = Math.max(Math.abs(extent.maxLng - extent.minLng), 2 * Math.abs(extent.maxLat - extent.minLat))
  return {
    longitude: (extent.minLng + extent.maxLng) / 2,
    latitude: (extent.minLat + extent.maxLat) / 2,
    zoom: Math.max(0, Math.min(18, Math.floor(Math.log2(360 / span)))),
  }
}

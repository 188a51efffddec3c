import type { SpatialLayer } from './types'

type Session = { id: string; layerIds: readonly string[]; session: object | null }
type Sessions = { namedSessions: readonly Session[]; activeSessionId: string | null }

/** The active session's layers, and those of no session: rasters and restored layers must stay within reach. */
function narrowed(layers: readonly SpatialLayer[], { namedSessions }: Sessions, active: Session) {
  const isClaimed = (id: string) => namedSessions.some(({ layerIds }) => layerIds.includes(id))
  return layers.filter(({ id }) => active.layerIds.includes(id) || !isClaimed(id))
}

const activeOf = (sessions: Sessions) => sessions.namedSessions.find(({ id }) => id === sessions.activeSessionId)

/** The map leaves out the layers of other sessions while a row is being edited. */
export function displayedLayers(layers: readonly SpatialLayer[], sessions: Sessions): readonly SpatialLayer[] {
  const active = activeOf(sessions)
  return active?.session ? narrowed(layers, sessions, active) : layers
}

/** The contents list leaves them out while none is. */
export function listedLayers(layers: readonly SpatialLayer[], sessions: Sessions): readonly SpatialLayer[] {
  const active = activeOf(sessions)
  return active && !active.session ? narrowed(layers, sessions, active) : layers
}

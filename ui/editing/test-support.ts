/*
 * Helpers for tests of editing: they open a session through the real store, read WKT strictly and
 * write the current draft back as WKT, so a test can state its input and result as text.
 */
import type { GeometryFamily } from '@/core/geometry-family'
import type { Projection } from './geometry/plane'
import { type ParsedWkt, parseWktToDraft } from './geometry/wkt-read'
import { draftToWkt } from './geometry/wkt-write'
import type { SessionStart } from './session'
import { activeSession, editStore } from './store'

/** Ten pixels to the degree, north up. */
export const FLAT_VIEW: Projection = {
  // Screen y grows downwards, so 2, 3 lands at x 20, y -30. Subtracting from 0 instead of negating
  // keeps latitude 0 from becoming -0, which strict comparisons tell apart.
  project: ([lng, lat]) => ({ x: lng * 10, y: 0 - lat * 10 }),
  unproject: ({ x, y }) => [x / 10, 0 - y / 10],
}

export function read(wkt: string): ParsedWkt {
  const parsed = parseWktToDraft(wkt)
  if (!parsed) throw new Error(`Not readable: ${wkt}`)
  return parsed
}

/** Opens a session on the first of three rows of the object x. */
export function begin(geometryType: GeometryFamily, { wkt, ...more }: Partial<SessionStart> & { wkt?: string } = {}) {
  editStore().startEditing({
    accessPath: 'x',
    envName: '.GlobalEnv',
    columnName: 'geometry',
    colLib: 'sf',
    geometryType,
    currentRow: 0,
    totalRows: 3,
    originalGeometry: null,
    draft: wkt ? read(wkt).draft : undefined,
    ...more,
  })
}

/**
 * Null when no row is open.
 */
export function drawnWkt(): string | null {
  const session = activeSession()
  return session && draftToWkt(session.draft, session.geometryType)
}

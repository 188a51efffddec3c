import { drawnFamilies, drawnFamily } from '@/layers/families'
import { findMatchingLayer, layerEntry } from '@/layers/layers'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import { pendingGroupKey } from '@/layers/staged-edits'
import type { PendingEditMeta, SpatialLayer } from '@/layers/types'
import { draftIsEmpty } from './geometry/draft'
import type { DatabaseRow, EditedColumn, EditSession } from './session'

export type EditTarget = EditedColumn & { databaseRow?: DatabaseRow | null }

export const spatialStore = () => useSpatialStore.getState()

/** The layer that shows what is edited; none for an object that is not on the map. */
export function layerOf(target: EditTarget): SpatialLayer | null {
  // Two database layers can bear one name and lead to different files.
  if (target.databaseRow) return getLayer(target.databaseRow.layerId) ?? null
  const { layers, pendingEditMeta } = spatialStore()
  // An object that is on the map twice keeps its edits together, however its layers are ordered.
  const edited = layers.filter(({ id }) => id in pendingEditMeta)
  return findMatchingLayer(edited, target) ?? findMatchingLayer(layers, target)
}

export const columnOf = (layer: SpatialLayer): EditedColumn => ({
  ...layerEntry(layer),
  columnName: layer.columnName,
  colLib: layer.colLib,
})

export function metaOf(target: EditTarget): PendingEditMeta {
  const { accessPath, envName, columnName, colLib } = target
  const source = target.databaseRow ? 'database' : 'memory'
  return { source, layerId: layerOf(target)?.id, accessPath, envName, columnName, colLib }
}

/** What names the session's row in staged edits and, as a feature's id, on its layer. */
export const rowIdOf = (session: EditSession) => session.databaseRow?.key ?? session.currentRow

export const stagedEditsOf = (target: EditTarget) =>
  spatialStore().pendingGeometryEdits[pendingGroupKey(metaOf(target))] ?? []

/** The layer that can show the session's draft: one that is drawn as points can't show a polygon. */
export function draftLayerOf(session: EditSession): SpatialLayer | null {
  const layer = layerOf(session)
  return layer && drawnFamilies(layer.geometryType).includes(drawnFamily(session.geometryType)) ? layer : null
}

/** The feature in whose place the map shows the draft. Until the draft has a vertex, the row shows as it is. */
export function replacedFeature(session: EditSession | null): { layerId: string; featureId: number } | null {
  const layer = session && !draftIsEmpty(session.draft) && draftLayerOf(session)
  return layer ? { layerId: layer.id, featureId: rowIdOf(session) } : null
}

/** Sessions and the commit log know rows by position and layers by id, and so have to follow both. */
import type { RowChange } from '@/core/row-changes'
import { findMatchingLayer, type LayerEntry, showsObject } from '@/layers/layers'
import { useSpatialStore } from '@/layers/spatial-store'
import { isGeometryEdit } from '@/layers/staged-edits'
import type { PendingEditMeta, SpatialLayer } from '@/layers/types'
import { layerOf, spatialStore } from '../edited-layer'
import { type EditedColumn, type EditSession, sameObject } from '../session'
import { activeSession, type CommitLogEntry, editStore, useGeometryEditStore } from '../store'
import { cancel } from './commit'
import { remapMarks, renameMarks } from './row-marks'

/** Changes the row session of every named session; null ends it. */
export function updateSessions(update: (session: EditSession) => EditSession | null) {
  const active = activeSession()
  if (active && !update(active)) cancel()
  const namedSessions = editStore().namedSessions.map((named) => ({
    ...named,
    session: named.session && update(named.session),
  }))
  useGeometryEditStore.setState({ namedSessions })
}

export function endSessionsOn(object: LayerEntry) {
  updateSessions((session) => (sameObject(session, object) ? null : session))
  const { attributePrompt, setAttributePrompt } = editStore()
  if (attributePrompt && sameObject(attributePrompt, object)) setAttributePrompt(null)
}

function remapSession(session: EditSession, { mapRow }: RowChange): EditSession | null {
  const currentRow = mapRow(session.currentRow)
  if (currentRow === null) return null
  // A session that ended with its row still does, and a walk down the table loses the rows that were deleted.
  let totalRows = 0
  for (let row = 0; row < session.totalRows; row++) if (mapRow(row) !== null) totalRows++
  const wasLast = session.currentRow + 1 >= session.totalRows
  return { ...session, currentRow, totalRows: wasLast ? currentRow + 1 : totalRows }
}

function remapEntry(entry: CommitLogEntry, { mapRow }: RowChange): CommitLogEntry[] {
  const rowId = mapRow(entry.rowId)
  return rowId === null ? [] : [{ ...entry, rowId, prevPending: entry.prevPending && { ...entry.prevPending, rowId } }]
}

/** Rows were deleted or moved. The staged edits themselves follow in the spatial store, with the features. */
export function followRows(change: RowChange) {
  remapMarks(change)
  updateSessions((session) => (sameObject(session, change) ? remapSession(session, change) : session))
  const { commitLog, attributePrompt: prompt, setAttributePrompt } = editStore()
  useGeometryEditStore.setState({
    commitLog: commitLog.flatMap((entry) => (sameObject(entry, change) ? remapEntry(entry, change) : entry)),
  })
  if (!prompt || !sameObject(prompt, change)) return
  const row = change.mapRow(prompt.row)
  setAttributePrompt(row === null ? null : { ...prompt, row })
}

/** A column was renamed in the grid. Layers, staged edits and sessions find their geometries by that name. */
export function followColumn(object: LayerEntry, old: string, columnName: string) {
  const renamed = <Column extends EditedColumn>(column: Column): Column =>
    sameObject(column, object) && column.columnName === old ? { ...column, columnName } : column
  const { layers, pendingEditMeta } = spatialStore()
  useSpatialStore.setState({
    layers: layers.map((layer) =>
      showsObject(layer, object) && layer.columnName === old ? { ...layer, columnName } : layer,
    ),
    pendingEditMeta: Object.fromEntries(Object.entries(pendingEditMeta).map(([key, meta]) => [key, renamed(meta)])),
  })
  updateSessions(renamed)
  const { attributePrompt, setAttributePrompt } = editStore()
  setAttributePrompt(attributePrompt && renamed(attributePrompt))
  renameMarks(renamed)
}

function forgetLayer(layer: SpatialLayer) {
  editStore().clearCommitsForGroup(layer.id)
  updateSessions((session) => {
    const wasOnLayer = session.databaseRow
      ? session.databaseRow.layerId === layer.id
      : findMatchingLayer([layer], session)
    return wasOnLayer ? null : session
  })
}

/** An object that was edited without a layer has got one: its edits move there, so that it has one group. */
function moveGroupToLayer(key: string, meta: PendingEditMeta, layer: SpatialLayer) {
  const { pendingGeometryEdits, clearPendingGeometryEdits, addPendingGeometryEdit, commitGeometryEdit } = spatialStore()
  const inR = (row: number) => layer.geojson.features[row]?.geometry ?? null
  const layerMeta = { ...meta, layerId: layer.id }
  clearPendingGeometryEdits(key)
  for (const edit of pendingGeometryEdits[key] ?? []) {
    if (!isGeometryEdit(edit)) addPendingGeometryEdit(layerMeta, edit)
    else commitGeometryEdit(layerMeta, edit.rowId, { ...edit, originalGeometry: inR(edit.rowId) })
  }
  const moved = ({ prevPending, ...entry }: CommitLogEntry): CommitLogEntry => ({
    ...entry,
    groupKey: layer.id,
    prevPending: prevPending && { ...prevPending, originalGeometry: inR(entry.rowId) },
    prevGeometry: prevPending?.geometry ?? inR(entry.rowId),
  })
  useGeometryEditStore.setState({
    commitLog: editStore().commitLog.map((entry) => (entry.groupKey === key ? moved(entry) : entry)),
  })
  updateSessions((session) => (sameObject(session, meta) ? { ...session, committedFeatures: [] } : session))
}

export function followLayers(layers: readonly SpatialLayer[], before: readonly SpatialLayer[]) {
  for (const layer of before) {
    if (!layers.some(({ id }) => id === layer.id)) forgetLayer(layer)
  }
  for (const [key, meta] of Object.entries(spatialStore().pendingEditMeta)) {
    const layer = meta.layerId ? null : layerOf(meta)
    if (layer && key in spatialStore().pendingEditMeta) moveGroupToLayer(key, meta, layer)
  }
}

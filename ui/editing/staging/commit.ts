import type { Feature, Geometry } from 'geojson'
import { report } from '@/core/r/turns'
import { useSessionStore } from '@/core/stores/session'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import { layerFamily } from '@/layers/families'
import { featureFor } from '@/layers/layers'
import { geometryEditsByRow, pendingGroupKey } from '@/layers/staged-edits'
import type { PendingEdit, PendingEditMeta, SpatialLayer } from '@/layers/types'
import { draftLayerOf, layerOf, metaOf, rowIdOf, spatialStore, stagedEditsOf } from '../edited-layer'
import { arcPlaneOf } from '../geometry/arcs'
import { draftToGeoJSON } from '../geometry/draft-geojson'
import { draftToWkt, geometryToWKT, isCurvedWkt } from '../geometry/wkt-write'
import { useDrawPreviewStore } from '../preview-store'
import type { EditSession } from '../session'
import { activeSession, editStore } from '../store'
import { withinWorld } from '../world-copy'
import { checkOneColumn } from './checks'

const DENSIFIED_NOTE = '[Tvik] geos columns cannot store curves; arcs were densified.\n'

/** An sf column keeps curves, a database keeps them beside a straight copy, a geos column can't. */
function encode(
  { source, colLib }: PendingEditMeta,
  straight: string,
  exact: string,
): { wkt: string; wktTrue?: string } {
  if (colLib === 'geos' || !isCurvedWkt(exact)) return { wkt: straight }
  return source === 'memory' ? { wkt: exact } : { wkt: straight, wktTrue: exact }
}

export function committedFeature(geometry: Geometry): Feature {
  const kind = /Point/.test(geometry.type) ? 'point' : /LineString/.test(geometry.type) ? 'line' : 'polygon'
  return { type: 'Feature', properties: { kind: `committed-${kind}` }, geometry }
}

/** Adds the type that `wkt` begins with to those that the layer says it holds. */
export function addLayerType(layer: SpatialLayer, wkt: string) {
  const type = wkt.slice(0, wkt.indexOf('('))
  if (layer.geometryType.split(',').some((known) => known.trim().toUpperCase() === type)) return
  spatialStore().setLayerGeometryType(layer.id, `${layer.geometryType},${type}`)
}

function showAndStage(session: EditSession, edit: PendingEdit & { geometry: Geometry; wkt: string }) {
  const [meta, layer] = [metaOf(session), layerOf(session)]
  if (!layer) {
    spatialStore().addPendingGeometryEdit(meta, edit)
    editStore().recordCommitted(committedFeature(edit.geometry))
    return
  }
  // A database row that is not loaded now has no position: it is staged under its key alone.
  const position = layer.geojson.features.findIndex((feature) => feature.id === edit.rowId)
  spatialStore().commitGeometryEdit(meta, position, edit)
  // A layer that held no polygon yet would draw one as dots.
  if (!layerFamily(layer.geometryType) || !draftLayerOf(session)) addLayerType(layer, edit.wkt)
}

function stage(session: EditSession, geometry: Geometry, draftWkt: string | null) {
  checkOneColumn(session)
  const straight = geometryToWKT(geometry)
  if (!straight) throw new Error(`Cannot stage edit: unsupported geometry for WKT (${geometry.type})`)
  const exact = draftWkt ?? straight
  const [meta, layer, rowId] = [metaOf(session), layerOf(session), rowIdOf(session)]
  if (meta.colLib === 'geos' && isCurvedWkt(exact)) useSessionStore.getState().addConsoleEntry('output', DENSIFIED_NOTE)

  const prevPending = geometryEditsByRow(stagedEditsOf(session)).get(rowId) ?? null
  // The layer never holds a draft, so its feature is the row as it was, also when that is without geometry.
  const feature = layer && featureFor(layer, rowId)
  const prevGeometry = feature ? feature.geometry : session.originalGeometry
  showAndStage(session, {
    ...encode(meta, straight, exact),
    rowId,
    kind: 'geometry',
    geometry,
    originalGeometry: prevGeometry,
  })
  const { accessPath, envName } = session
  editStore().logCommit({
    kind: 'geometry',
    groupKey: pendingGroupKey(meta),
    rowId,
    prevPending,
    prevGeometry,
    accessPath,
    envName,
  })
}

function askForAttributes(session: EditSession) {
  const { accessPath, envName, columnName, colLib, currentRow: row } = session
  const isNewRow = stagedEditsOf(session).some((edit) => edit.kind === 'row-add' && edit.rowId === row)
  if (isNewRow && useSpatialSettingsStore.getState().showAttributePopup && !editStore().attributePromptSnoozed) {
    editStore().setAttributePrompt({ accessPath, envName, columnName, colLib, row })
  }
}

function advance(session: EditSession) {
  useDrawPreviewStore.getState().clear()
  if (session.databaseRow) return editStore().finishEditingAndExitToSelect()
  askForAttributes(session)
  const next = session.currentRow + 1
  if (next >= session.totalRows) editStore().requestRowAdd()
  else editStore().advanceRow(layerOf(session)?.geojson.features[next]?.geometry ?? null)
}

function commitAndAdvance(session: EditSession, geometry: Geometry, draftWkt: string | null) {
  try {
    stage(session, geometry, draftWkt)
    advance(session)
  } catch (refusal) {
    report(refusal)
  }
}

/** Stages the draft as its row's new geometry and moves the session on. An incomplete draft stays as it is. */
export function finish() {
  const session = activeSession()
  if (!session) return
  const draft = withinWorld(session.draft, session.originalGeometry)
  const geometry = draftToGeoJSON(draft, session.geometryType, { plane: arcPlaneOf(session) })
  if (geometry) commitAndAdvance(session, geometry, draftToWkt(draft, session.geometryType))
}

/** Drops the draft and ends the session; the map then shows the row as it was. */
export function cancel() {
  if (!activeSession()) return
  editStore().stopEditing()
  useDrawPreviewStore.getState().clear()
}

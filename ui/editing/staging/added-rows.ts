/** A new feature is a new row: it is appended in R at once, and deleted again when it is undone or discarded. */
import type { Point } from 'geojson'
import { inTurn, report, runOrThrow } from '@/core/r/turns'
import { triggerDataViewerRefresh } from '@/core/refresh-registry'
import { afterDeletion } from '@/core/row-changes'
import { announceRowChange } from '@/layers/announce-row-change'
import { pendingGroupKey } from '@/layers/staged-edits'
import type { PendingEditMeta } from '@/layers/types'
import { type EditTarget, layerOf, metaOf, spatialStore } from '../edited-layer'
import { geometryToWKT } from '../geometry/wkt-write'
import { sameObject } from '../session'
import { activeSession, editStore } from '../store'
import {
  checkEditable,
  checkLayerUnchanged,
  checkRowsInPlace,
  checkRowsUnchanged,
  describeColumn,
  RowsChangedError,
  stagedRows,
} from './checks'
import { cancel, committedFeature } from './commit'
import { appendEmptyRowCode, deleteAddedRowsCode } from './r-code'
import { renewMarks } from './row-marks'

export const NO_DATABASE_ROWS = 'Rows cannot be added to a table of a project database from the map.'

/** Appends an empty row in R, stages it (with `point`, as drawn already) and gives its index. Call it in a turn. */
export async function appendRow(target: EditTarget, point?: Point): Promise<number> {
  if (target.databaseRow) throw new Error(NO_DATABASE_ROWS)
  const before = await checkEditable(target)
  // Comparing the whole layer at every click would be slow. Once edits are staged, it is compared when they are saved.
  const staged = stagedRows(target)
  const inStep = staged.length > 0 && layerOf(target)?.geojson.features.length === before.totalRows
  if (!inStep) await checkLayerUnchanged(target)
  await checkRowsInPlace(target, staged)
  await runOrThrow(appendEmptyRowCode(before))
  // Only R knows the new row's index, and it must never name a row that was there before.
  const rowId = (await describeColumn(target)).totalRows - 1
  if (rowId < before.totalRows) throw new Error(`R added no row to ${target.accessPath}.`)

  const meta = metaOf(target)
  const { accessPath, envName } = target
  const { addPendingGeometryEdit, appendLayerFeature } = spatialStore()
  const added = { rowId, geometry: point, originalGeometry: null }
  addPendingGeometryEdit(meta, { ...added, kind: 'row-add' })
  if (point) addPendingGeometryEdit(meta, { ...added, kind: 'geometry', wkt: geometryToWKT(point) ?? '' })
  if (meta.layerId) appendLayerFeature(meta.layerId, point ?? null, rowId)
  const groupKey = pendingGroupKey(meta)
  editStore().logCommit({
    kind: 'row-add',
    groupKey,
    rowId,
    prevPending: null,
    prevGeometry: null,
    accessPath,
    envName,
  })
  renewMarks()
  triggerDataViewerRefresh(accessPath, envName)
  return rowId
}

/** One click of the add-point tool: a new row with that point. The session stays where it is. */
export async function commitNewPoint(lng: number, lat: number): Promise<void> {
  const session = activeSession()
  if (!session) return
  await inTurn(async () => {
    const point: Point = { type: 'Point', coordinates: [lng, lat] }
    await appendRow(session, point)
    const current = activeSession()
    if (!current || !sameObject(current, session)) return
    if (!layerOf(session)) editStore().recordCommitted(committedFeature(point))
    editStore().incrementTotalRows()
  })
}

/** Answers "add another?" with yes. */
export async function confirmPendingRowAdd(): Promise<void> {
  const session = activeSession()
  // A second yes finds the prompt answered when its turn comes.
  const stillAsked = () => editStore().pendingRowAdd && activeSession() === session
  if (!session || !stillAsked()) return
  const failure = await inTurn(async () => {
    if (!stillAsked()) return
    const row = await appendRow(session)
    if (!stillAsked()) return
    const { resolveRowAdd, activeToolId, setActiveTool } = editStore()
    resolveRowAdd(true, row + 1)
    // These have nothing to work on in an empty row.
    if (activeToolId === 'edit-vertices' || activeToolId === 'move-feature') setActiveTool('draw')
  })
  if (failure !== null && stillAsked()) declinePendingRowAdd()
}

export function declinePendingRowAdd() {
  // Ends the session like a cancel, which also hands edit mode its Select tool back.
  if (editStore().pendingRowAdd) cancel()
}

/**
 * Deletes added rows in R; their staged edits, features and log entries go with them. Throws, and keeps everything,
 * when other rows may stand in their place by now. Any other failure is reported, and the edits go all the same.
 */
export async function deleteAddedRows(meta: PendingEditMeta, rows: readonly number[]): Promise<void> {
  const { accessPath, envName } = meta
  try {
    await runOrThrow(deleteAddedRowsCode(await checkRowsUnchanged(meta), rows))
    announceRowChange({ accessPath, envName, mapRow: afterDeletion(rows) })
  } catch (failure) {
    if (failure instanceof RowsChangedError) throw failure
    report(failure)
    for (const row of rows) {
      spatialStore().unstageRow(pendingGroupKey(meta), row)
      if (meta.layerId) spatialStore().updateLayerFeature(meta.layerId, row, null)
    }
  }
  triggerDataViewerRefresh(accessPath, envName)
}

import { rClient } from '@/core/r/client'
import { inTurn, isTurnTaken, runOrThrow } from '@/core/r/turns'
import { triggerDataViewerCellUpdate, triggerDataViewerRefresh } from '@/core/refresh-registry'
import { useSessionStore } from '@/core/stores/session'
import { showsObject } from '@/layers/layers'
import { getLayer } from '@/layers/spatial-store'
import { isGeometryEdit, wktToCellDisplay } from '@/layers/staged-edits'
import type { PendingEdit, PendingEditMeta } from '@/layers/types'
import { spatialStore } from '../edited-layer'
import { geometryToWKT, isCurvedWkt } from '../geometry/wkt-write'
import { refreshLayer, reloadLayer } from '../stale-layers'
import { editStore } from '../store'
import { deleteAddedRows } from './added-rows'
import { checkRowsUnchanged, checkTwoDimensional, RowsChangedError } from './checks'
import { addLayerType } from './commit'
import { endSessionsOn } from './follow'
import { buildBatchedGeometryRCode } from './r-code'
import { markAnew } from './row-marks'

type Group = { key: string; meta: PendingEditMeta; edits: PendingEdit[] }

/** Why a group is still staged, by its key. */
export type GroupFailures = Record<string, string>

/** One group after another; a failure leaves its group staged, with its undo history, and stops no other. */
async function eachGroup(keys: readonly string[], act: (group: Group) => unknown): Promise<GroupFailures> {
  const failures: GroupFailures = {}
  for (const key of keys) {
    const failure = await inTurn(async () => {
      const [meta, edits] = [spatialStore().pendingEditMeta[key], spatialStore().pendingGeometryEdits[key]]
      if (!meta || !edits) return
      await act({ key, meta, edits })
      editStore().clearCommitsForGroup(key)
    })
    if (failure !== null) failures[key] = failure
  }
  return failures
}

const geometryWrites = (edits: readonly PendingEdit[]) =>
  edits
    .filter(isGeometryEdit)
    .map(({ rowId, wkt, wktTrue, geometry }) => ({ rowId, wkt: wkt ?? geometryToWKT(geometry) ?? '', wktTrue }))

async function saveToDatabase({ key, meta, edits }: Group) {
  const tileSource = getLayer(meta.layerId)?.tileSource
  if (!tileSource) throw new Error(`Cannot save the edits of ${meta.accessPath}: its layer is no longer on the map.`)
  const { handle, name } = tileSource
  const reply = await rClient.datasetUpdateGeometry({ handle, name }, geometryWrites(edits))
  if (!reply.success) throw new Error(reply.error)
  useSessionStore.getState().addConsoleEntry('output', `[Tvik] Saved ${reply.applied} geometry edit(s) to '${name}'.\n`)
  spatialStore().clearPendingGeometryEdits(key)
  spatialStore().bumpTileCacheVersion(key)
  triggerDataViewerRefresh(meta.accessPath, meta.envName)
}

async function saveToMemory({ key, meta, edits }: Group) {
  const writes = geometryWrites(edits).map(({ rowId, wkt }) => ({ row: rowId, wkt }))
  // Added rows are in R already.
  if (writes.length === 0) return spatialStore().clearPendingGeometryEdits(key)

  const column = await checkRowsUnchanged(meta)
  checkTwoDimensional(meta, column.hasZM)
  const { accessPath, envName, columnName } = meta
  if (writes.some(({ wkt }) => !wkt)) throw new Error(`Cannot generate save code for '${accessPath}'.`)
  const placed = await rClient.placeGeometries(accessPath, envName, columnName, writes)
  if (!placed.success) throw new Error(placed.error)
  await runOrThrow(buildBatchedGeometryRCode(column, placed.edits))

  spatialStore().clearPendingGeometryEdits(key)
  markAnew(meta)
  const cells = placed.edits.map(({ row, wkt }) => ({ rowIdx: row, columnName, value: wktToCellDisplay(wkt) }))
  triggerDataViewerCellUpdate(accessPath, envName, cells)
  triggerDataViewerRefresh(accessPath, envName)
  for (const { wkt } of writes.filter((write) => isCurvedWkt(write.wkt))) {
    const layer = getLayer(meta.layerId)
    if (layer) addLayerType(layer, wkt)
  }
  // The object may be on the map more than once, as in two sessions.
  for (const layer of spatialStore().layers) if (showsObject(layer, meta)) await reloadLayer(layer.id)
}

export async function saveGroups(keys: readonly string[]): Promise<GroupFailures> {
  const failures = await eachGroup(keys, (group) =>
    group.meta.source === 'database' ? saveToDatabase(group) : saveToMemory(group),
  )
  editStore().setAttributePromptSnoozed(false)
  return failures
}

function dropGroup({ key, meta }: Group) {
  endSessionsOn(meta)
  spatialStore().discardPendingGeometryEdits(key)
}

/** The map shows the original geometries again, and the rows that were added are deleted in R. */
export function discardGroups(keys: readonly string[]): Promise<GroupFailures> {
  return eachGroup(keys, async (group) => {
    const addedRows = group.edits.filter((edit) => !isGeometryEdit(edit)).map((edit) => edit.rowId)
    if (addedRows.length > 0) await deleteAddedRows(group.meta, addedRows)
    dropGroup(group)
  })
}

/** Discards those of the groups that exist, unless one of them would be refused. Gives the reason then, else null. */
export async function discardAllOrNone(keys: readonly string[]): Promise<string | null> {
  const staged = keys.filter((key) => key in spatialStore().pendingGeometryEdits)
  if (staged.length === 0) return null
  const refusal = await inTurn(async () => {
    for (const key of staged) {
      const meta = spatialStore().pendingEditMeta[key]
      if (!meta || spatialStore().pendingGeometryEdits[key]?.every(isGeometryEdit)) continue
      await checkRowsUnchanged(meta).catch((failure) => {
        if (failure instanceof RowsChangedError) throw failure
      })
    }
  })
  return refusal ?? Object.values(await discardGroups(staged))[0] ?? null
}

/** Whether the action has to wait for R: a save writes geometries, the others are about the rows that were added. */
export function needsR(action: (keys: readonly string[]) => unknown, keys: readonly string[]): boolean {
  const edits = keys.flatMap((key) => spatialStore().pendingGeometryEdits[key] ?? [])
  const concernsR = (edit: PendingEdit) => isGeometryEdit(edit) === (action === saveGroups)
  return edits.some(concernsR) || (edits.length > 0 && isTurnTaken())
}

/** The way out when edits can be neither saved nor discarded: they go, and R's object stays as it is. */
export function forgetGroups(keys: readonly string[]): Promise<GroupFailures> {
  return eachGroup(keys, async (group) => {
    dropGroup(group)
    if (group.meta.layerId) await refreshLayer(group.meta.layerId)
  })
}

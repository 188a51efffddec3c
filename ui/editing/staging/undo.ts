import { inTurn } from '@/core/r/turns'
import { getLayer } from '@/layers/spatial-store'
import { geometryEditsByRow } from '@/layers/staged-edits'
import { spatialStore } from '../edited-layer'
import { activeSession, type CommitLogEntry, editStore } from '../store'
import { deleteAddedRows } from './added-rows'
import { endSessionsOn, updateSessions } from './follow'

function undoGeometry({ groupKey, rowId, prevPending, prevGeometry }: CommitLogEntry) {
  const undone = geometryEditsByRow(spatialStore().pendingGeometryEdits[groupKey]).get(rowId)?.geometry
  updateSessions((session) => ({
    ...session,
    committedFeatures: session.committedFeatures.filter((feature) => feature.geometry !== undone),
  }))
  spatialStore().restoreStagedEdit(groupKey, rowId, prevPending, prevGeometry)
  // The row may have been outside the loaded tile when it was drawn, and its old geometry unknown.
  if (getLayer(groupKey)?.tileSource) spatialStore().bumpTileCacheVersion(groupKey)
}

async function undoRowAdd(entry: CommitLogEntry) {
  const { pendingEditMeta, pendingGeometryEdits } = spatialStore()
  const meta = pendingEditMeta[entry.groupKey]
  const isAdded = pendingGeometryEdits[entry.groupKey]?.some(
    ({ kind, rowId }) => kind === 'row-add' && rowId === entry.rowId,
  )
  if (!meta || !isAdded) return
  await deleteAddedRows(meta, [entry.rowId])
  endSessionsOn(entry)
}

/** Takes back the last step of the draft or, when there is none, the newest commit of any object. */
export async function undoLast(): Promise<void> {
  if (activeSession()?.undoStack.length) return editStore().undoDraft()
  await inTurn(async () => {
    const newest = () => editStore().commitLog.at(-1)
    const entry = newest()
    if (entry?.kind === 'geometry') undoGeometry(entry)
    else if (entry) await undoRowAdd(entry)
    // Only now, since a refusal must leave the entry there. That of a deleted row has gone with its row.
    if (newest() === entry) editStore().popCommit()
  })
}

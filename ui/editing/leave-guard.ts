import { create } from 'zustand'
import { endAll } from '@/core/end-all'
import { afterDeletion, onRowsChanged } from '@/core/row-changes'
import { announceRowChange } from '@/layers/announce-row-change'
import { useSpatialStore } from '@/layers/spatial-store'
import { isGeometryEdit } from '@/layers/staged-edits'
import { spatialStore } from './edited-layer'
import { useDrawPreviewStore } from './preview-store'
import { followLayers, followRows } from './staging/follow'
import { watchHeldRows } from './staging/row-marks'
import { INITIAL_EDIT_STATE, useGeometryEditStore } from './store'

/** Set while `StagedEditsPrompt` is to show the Save Edits dialog; called when that closes. */
export const useStagedEditsQuestion = create<{ onClosed: (() => void) | null }>(() => ({ onClosed: null }))

export const hasStagedEdits = () => Object.keys(spatialStore().pendingGeometryEdits).length > 0

/**
 * Before a project is saved or left and before quitting: asks through the Save Edits dialog when edits are staged.
 * True once none is left; false when the user cancels.
 */
export async function confirmStagedEdits(): Promise<boolean> {
  if (!hasStagedEdits()) return true
  // A second question answers the first with "cancel".
  useStagedEditsQuestion.getState().onClosed?.()
  return new Promise((answer) => {
    const onClosed = () => {
      useStagedEditsQuestion.setState({ onClosed: null })
      answer(!hasStagedEdits())
    }
    useStagedEditsQuestion.setState({ onClosed })
  })
}

/** New and Open: the next project may have objects of the same names, which nothing of this one must touch. */
export function resetEditing(): void {
  useGeometryEditStore.setState(INITIAL_EDIT_STATE)
  useDrawPreviewStore.getState().clear()
  useSpatialStore.setState({ pendingGeometryEdits: {}, pendingEditMeta: {} })
}

/** After R was restarted: the rows added in the old process are gone, and so is what could be undone. */
export function forgetAfterRestart(): void {
  const { pendingGeometryEdits, pendingEditMeta } = spatialStore()
  for (const [key, { accessPath, envName }] of Object.entries(pendingEditMeta)) {
    const rows = pendingGeometryEdits[key]?.filter((edit) => !isGeometryEdit(edit)).map((edit) => edit.rowId) ?? []
    if (rows.length > 0) announceRowChange({ accessPath, envName, mapRow: afterDeletion(rows) })
  }
  useGeometryEditStore.setState({ commitLog: [] })
}

/** Keeps editing in step with the grid's rows and the map's layers. Started once; returns its end. */
export function watchStagedEdits(): () => void {
  return endAll(
    onRowsChanged(followRows),
    watchHeldRows(),
    useSpatialStore.subscribe(({ layers }, before) => layers !== before.layers && followLayers(layers, before.layers)),
  )
}

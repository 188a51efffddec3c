import { type RowChange, tellRowListeners } from '@/core/row-changes'
import { useSelectionStore } from './selection-store'

/** To be called once R has accepted a deletion or a move of rows. */
export function announceRowChange(change: RowChange) {
  remapSelection(change)
  tellRowListeners(change)
}

function remapSelection({ accessPath, envName, mapRow }: RowChange) {
  const { getSelection, setSelection, clearSelection } = useSelectionStore.getState()
  const before = getSelection(accessPath, envName)
  const after = before.flatMap((row) => mapRow(row) ?? [])
  if (after.length > 0) setSelection(accessPath, envName, after)
  else if (before.length > 0) clearSelection(accessPath, envName)
}

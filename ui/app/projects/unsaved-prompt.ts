import { create } from 'zustand'
import { useProjectStore } from './store'

export type UnsavedChoice = 'save' | 'discard' | 'cancel'

type UnsavedDialog = { open: boolean; projectName: string; resolve: ((choice: UnsavedChoice) => void) | null }

export const useUnsavedDialog = create<UnsavedDialog>(() => ({ open: false, projectName: '', resolve: null }))

export function choose(choice: UnsavedChoice): void {
  const { resolve } = useUnsavedDialog.getState()
  useUnsavedDialog.setState({ open: false, resolve: null })
  resolve?.(choice)
}

/** Asks only where a bundle has unsaved changes. A question that is still open counts as cancelled. */
export async function confirmUnsaved(): Promise<UnsavedChoice> {
  choose('cancel')
  const { name, path, isDirty } = useProjectStore.getState()
  if (path === null || !isDirty) return 'discard'
  return new Promise((resolve) => useUnsavedDialog.setState({ open: true, projectName: name, resolve }))
}

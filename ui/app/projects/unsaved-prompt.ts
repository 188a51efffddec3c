import { askAboutUnsaved, choose, type UnsavedChoice } from '@/core/stores/unsaved-dialog'
import { useProjectStore } from './store'

/** Asks only where a bundle has unsaved changes. A question that is still open counts as cancelled. */
export async function confirmUnsaved(): Promise<UnsavedChoice> {
  choose('cancel')
  const { name, path, isDirty } = useProjectStore.getState()
  return path === null || !isDirty ? 'discard' : askAboutUnsaved('project', name)
}

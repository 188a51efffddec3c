/*
 * Keeps the recent projects in a JSON file: loading drops malformed entries and fills the project
 * store, remembering updates the store first and then writes its list.
 */
import { createJsonFileStore, isJsonObject } from '@/core/json-file'
import { elements, isText } from '@/core/records'
import { baseName, type RecentProject, useProjectStore } from './store'

const file = createJsonFileStore('recent-projects.json', 'Recents')

const isRecent = (value: unknown): value is RecentProject =>
  isJsonObject(value) && isText(value.name) && isText(value.path)

export async function loadRecentProjects(): Promise<void> {
  const { recents } = await file.read()
  useProjectStore.getState().setRecents(elements(recents).filter(isRecent))
}

const persistRecents = (recents: RecentProject[]) => file.write({ recents })

export function rememberProject(path: string): void {
  // pushRecent moves a path already listed to the front and returns the list cut to five, so file
  // and store agree.
  void persistRecents(useProjectStore.getState().pushRecent({ name: baseName(path), path }))
}

import { create } from 'zustand'
import { basename } from '@/core/paths'

export const SCRATCH_PROJECT_NAME = 'scratch'
const MAX_RECENTS = 5

export type RecentProject = { name: string; path: string }

type ProjectStore = {
  name: string
  /** The bundle's path; null in the scratch project. */
  path: string | null
  isDirty: boolean
  /** R lacks objects that the bundle holds, after a failed load or a restart: saving over it would lose them. */
  isIncomplete: boolean
  recents: RecentProject[]

  setCurrent(name: string, path: string | null): void
  markDirty(): void
  clearDirty(): void
  setRecents(recents: RecentProject[]): void
  pushRecent(project: RecentProject): RecentProject[]
}

export const useProjectStore = create<ProjectStore>((set, get) => ({
  name: SCRATCH_PROJECT_NAME,
  path: null,
  isDirty: false,
  isIncomplete: false,
  recents: [],

  setCurrent: (name, path) => set({ name, path, isIncomplete: false }),
  markDirty: () => set((s) => (s.isDirty ? s : { isDirty: true })),
  clearDirty: () => set((s) => (s.isDirty ? { isDirty: false } : s)),
  setRecents: (recents) => set({ recents: recents.slice(0, MAX_RECENTS) }),
  pushRecent(project) {
    get().setRecents([project, ...get().recents.filter(({ path }) => path !== project.path)])
    return get().recents
  },
}))

/** A project is named after its bundle. */
export function baseName(path: string): string {
  return basename(path).replace(/\.tervikproj$/i, '')
}

/*
 * Keeps the list of package libraries that R reports, with the panel's open state, in one store
 * that components share. A refresh asks R and ends in either a new list or an error, with
 * `isLoading` true in between.
 */
import { create } from 'zustand'
import { rClient } from '@/core/r/client'
import { errorMessage } from '@/core/r/errors'
import type { PackageLibrary } from '@/core/r/protocol'

type PackagesStore = {
  isOpen: boolean
  libraries: PackageLibrary[]
  isLoading: boolean
  error: string | null

  toggleOpen(): void
  setLibraries(libraries: PackageLibrary[]): void
  /** Never fails: a failure ends up in `error`. */
  refreshPackages(): Promise<void>
}

const LOAD_FAILED = 'Failed to load packages'

export const usePackagesStore = create<PackagesStore>((set) => ({
  isOpen: false,
  libraries: [],
  isLoading: false,
  error: null,

  toggleOpen: () => set(({ isOpen }) => ({ isOpen: !isOpen })),
  setLibraries: (libraries) => set({ libraries }),
  async refreshPackages() {
    set({ isLoading: true, error: null })
    try {
      const reply = await rClient.listPackages()
      // A failed reply leaves the old `libraries` in place beside the error.
      set(reply.success ? { libraries: reply.libraries } : { error: reply.error || LOAD_FAILED })
    } catch (failure) {
      set({ error: errorMessage(failure) || LOAD_FAILED })
    } finally {
      set({ isLoading: false })
    }
  },
}))

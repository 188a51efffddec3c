/*
 * Keeps the state of a package list: the libraries as R reports them, the search text, the
 * progress of a load and the names of busy packages. A refresh asks R for the list and replaces
 * the libraries or sets the error. The loaded flags and the busy names change only in this store,
 * without a call to R, and neither follows from the other.
 */
import { create } from 'zustand'
import { rClient } from '../r/client'
import { errorMessage } from '../r/errors'
import type { PackageLibrary } from '../r/protocol'

type PackagesStore = {
  isOpen: boolean
  libraries: PackageLibrary[]
  /** Where packages come from. */
  repository: string
  isLoading: boolean
  error: string | null
  searchQuery: string
  /** The packages that are being attached or detached. */
  loadingPackages: ReadonlySet<string>

  toggleOpen(): void
  setLibraries(libraries: PackageLibrary[]): void
  setSearchQuery(text: string): void
  /** In every library that holds the package. */
  setPackageLoaded(name: string, loaded: boolean): void
  addLoadingPackage(name: string): void
  removeLoadingPackage(name: string): void
  /** Never fails: a failure ends up in `error`. */
  refreshPackages(): Promise<void>
}

const LOAD_FAILED = 'Failed to load packages'

export const usePackagesStore = create<PackagesStore>((set) => ({
  isOpen: false,
  libraries: [],
  repository: '',
  isLoading: false,
  error: null,
  searchQuery: '',
  loadingPackages: new Set(),

  toggleOpen: () => set(({ isOpen }) => ({ isOpen: !isOpen })),
  setLibraries: (libraries) => set({ libraries }),
  setSearchQuery: (searchQuery) => set({ searchQuery }),
  setPackageLoaded: (name, loaded) =>
    set(({ libraries }) => ({
      libraries: libraries.map((library) => ({
        ...library,
        packages: library.packages.map((entry) => (entry.name === name ? { ...entry, loaded } : entry)),
      })),
    })),
  // A fresh Set each time, because zustand's selectors notice a change by identity. A name added
  // twice is held once, so one removal clears it.
  addLoadingPackage: (name) => set(({ loadingPackages }) => ({ loadingPackages: new Set(loadingPackages).add(name) })),
  removeLoadingPackage: (name) =>
    set(({ loadingPackages }) => ({
      loadingPackages: new Set([...loadingPackages].filter((other) => other !== name)),
    })),
  async refreshPackages() {
    set({ isLoading: true, error: null })
    try {
      const reply = await rClient.listPackages()
      // After a failure the libraries of the last good load stay. An empty error text gives way to
      // the fixed message, so `error` is never blank then.
      set(reply.success ? { libraries: reply.libraries } : { error: reply.error || LOAD_FAILED })
    } catch (failure) {
      set({ error: errorMessage(failure) || LOAD_FAILED })
    } finally {
      set({ isLoading: false })
    }
  },
}))

import { create } from 'zustand'
import { GLOBAL_ENV, rStr } from '../r/code'
import type { EnvironmentEntry, EnvironmentListing, EnvironmentObject } from '../r/protocol'

type EnvironmentStore = {
  environments: EnvironmentListing
  isLoading: boolean
  error: string | null
  searchQuery: string
  isOpen: boolean
  userFilterActive: boolean
  /** Per environment, the names that aren't the user's own work: the server's, and those of loaded files. */
  rdataLoadedNames: Record<string, string[]>
  /** The names that the server itself bound in the global environment. */
  systemNames: string[]

  setEnvironments(environments: EnvironmentListing): void
  mergeEnvironment(environment: EnvironmentEntry): void
  setLoading(on: boolean): void
  setError(error: string | null): void
  setSearchQuery(text: string): void
  toggleOpen(): void
  setUserFilterActive(on: boolean): void
  addRdataLoadedNames(envName: string, names: string[]): void
  setSystemNames(names: string[]): void
}

/** The server binds only functions and upper-case constants, so a user's table called `route` is the user's. */
export function isServersObject({ name, class: cls }: EnvironmentObject, systemNames: ReadonlySet<string>): boolean {
  return systemNames.has(name) && (cls === 'function' || name === name.toUpperCase())
}

/** What `attach(e)` put on the search path is called "e" as well, and must not be taken for the variable. */
export function entryAddress({ name, isSearchPath }: EnvironmentEntry): string {
  return name === GLOBAL_ENV || isSearchPath ? name : `as.environment(${rStr(name)})`
}

export const useEnvironmentStore = create<EnvironmentStore>((set) => ({
  environments: [],
  isLoading: false,
  error: null,
  searchQuery: '',
  isOpen: false,
  userFilterActive: true,
  rdataLoadedNames: {},
  systemNames: [],

  setEnvironments: (environments) => set({ environments }),
  mergeEnvironment: (environment) =>
    set(({ environments }) => {
      const index = environments.findIndex(({ name }) => name === environment.name)
      return { environments: index < 0 ? [environment, ...environments] : environments.with(index, environment) }
    }),
  setLoading: (isLoading) => set({ isLoading }),
  setError: (error) => set({ error }),
  setSearchQuery: (searchQuery) => set({ searchQuery }),
  toggleOpen: () => set(({ isOpen }) => ({ isOpen: !isOpen })),
  setUserFilterActive: (userFilterActive) => set({ userFilterActive }),
  addRdataLoadedNames: (envName, names) =>
    set((state) => {
      const known = state.rdataLoadedNames[envName] ?? []
      const union = [...new Set([...known, ...names])]
      if (union.length === known.length) return state
      return { rdataLoadedNames: { ...state.rdataLoadedNames, [envName]: union } }
    }),
  setSystemNames: (systemNames) => set({ systemNames }),
}))

import { rClient } from '@/core/r/client'
import { fetchEnvironments } from '@/core/r/environments'
import type { ColumnInfo, EnvironmentObject, FormalArgument } from '@/core/r/protocol'
import { onEvaluated, settled } from '@/core/r/run'
import { wsClient } from '@/core/r/socket'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import type { CompletionDeps, CompletionPackage, Wants } from './candidates'
import { buildEnvIndex } from './env-index'
import { hasWord } from './scan'
import { R_KEYWORDS } from './snippets'

function installedPackages(): CompletionPackage[] {
  const packages = new Map<string, CompletionPackage>()
  for (const found of usePackagesStore.getState().libraries.flatMap((library) => library.packages)) {
    if (!packages.has(found.name)) packages.set(found.name, found)
  }
  return [...packages.values()]
}

const columnKey = (name: string, envName: string) => `${envName}::${name}`

const hasColumn = ({ columns, columnNames }: EnvironmentObject, column: string) =>
  columns?.some(({ name }) => name === column) || columnNames?.includes(column)

/**
 * What completion knows of the R session. Whatever is missing is fetched in the background, and `onArrival` is
 * called when it has come. Failures are silent: they only mean fewer candidates, and the next query asks again.
 */
export function createSessionNames(onArrival: () => void) {
  const columns = new Map<string, ColumnInfo[]>()
  const formals = new Map<string, FormalArgument[]>()
  const inFlight = new Set<string>()
  let searchPathChanged = false

  async function fetchOnce(key: string, request: () => Promise<boolean>) {
    if (inFlight.has(key)) return
    inFlight.add(key)
    const arrived = await request()
    inFlight.delete(key)
    if (arrived) onArrival()
  }

  async function fetchListing() {
    searchPathChanged = false
    const arrived = (await fetchEnvironments({ inBackground: true })) !== null
    if (!arrived) searchPathChanged = true
    return arrived
  }

  async function fetchPackages() {
    await usePackagesStore.getState().refreshPackages()
    return true
  }

  async function fetchColumns(name: string, envName: string) {
    const reply = await settled(rClient.getObjectDataFrame(name, envName, name, 0, 1))
    if (reply.success) columns.set(columnKey(name, envName), reply.columns)
    return reply.success
  }

  async function fetchFormals(fn: string) {
    const reply = await settled(rClient.getObjectFormals(fn))
    if (reply.success) formals.set(fn, reply.args)
    return reply.success
  }

  return {
    deps(): CompletionDeps {
      const { environments, systemNames } = useEnvironmentStore.getState()
      return {
        index: buildEnvIndex(environments, systemNames),
        getColumns: (name, envName) => columns.get(columnKey(name, envName)),
        getFormals: (fn) => formals.get(fn),
        getPackages: installedPackages,
      }
    },

    /** Whether R has something of that name, also where it isn't offered, as a column in the formula of a model. */
    knows(word: string, text: string): boolean {
      const { environments } = useEnvironmentStore.getState()
      const isListed = environments.some(({ objects, isSearchPath }) =>
        // Of the packages' many tables only those count that the text names.
        objects.some(
          (each) => each.name === word || (hasColumn(each, word) && (!isSearchPath || hasWord(text, each.name))),
        ),
      )
      // R lists what it still computes, as in `res <- slow()`, only afterwards.
      return R_KEYWORDS.includes(word) || isListed || [...rClient.awaited].some((code) => hasWord(code, word))
    },

    fetchMissingLists() {
      // Broadcasts bring only the global environment; the packages' functions need the whole listing.
      const hasPackages = useEnvironmentStore.getState().environments.some(({ isSearchPath }) => isSearchPath)
      if (searchPathChanged || !hasPackages) void fetchOnce('listing', fetchListing)
      if (usePackagesStore.getState().libraries.length === 0) void fetchOnce('packages', fetchPackages)
    },

    fetchWanted(wants: Wants) {
      for (const { name, envName } of wants.columns) {
        void fetchOnce(columnKey(name, envName), () => fetchColumns(name, envName))
      }
      for (const fn of wants.formals) void fetchOnce(`fn::${fn}`, () => fetchFormals(fn))
    },

    /** Forgets what R may have changed, until the returned function is called. */
    watch(): () => void {
      function forget() {
        columns.clear()
        formals.clear()
      }
      const stopEvaluations = onEvaluated(forget)
      const stopMessages = wsClient.onMessage((type) => {
        if (type === 'packages') searchPathChanged = true
        // Loading a data file or a project replaces objects without an evaluation.
        if (type === 'env') forget()
      })
      return () => {
        stopEvaluations()
        stopMessages()
      }
    },
  }
}

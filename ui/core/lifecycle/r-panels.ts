/** Brings what the window shows of the R session up to date after the session was replaced. */
import { useEditorStore } from '@/editor/store'
import { usePackagesStore } from '@/panels/packages/store'
import { withDirtySuppressed } from '../projects/dirty-tracking'
import { rClient } from '../r/client'
import { errorMessage, retryOnLostConnection } from '../r/errors'
import type { EnvironmentListing, EnvironmentObject } from '../r/protocol'
import { useEnvironmentStore } from '../stores/environment'

export const retryOnNetworkError = <T>(request: () => Promise<T>) =>
  retryOnLostConnection(request, { retries: 3, delayMs: 400 })

/** The listing that was fetched last. Any other one in the store has been changed by a message since. */
let fetched: EnvironmentListing | undefined

/** A message can overtake a long reply that R sent before it. Such a reply may be out of date, so we ask again. */
async function currentListing(): Promise<EnvironmentListing> {
  const before = useEnvironmentStore.getState().environments
  const reply = await retryOnNetworkError(() => rClient.listEnvironments())
  if (!reply.success) throw new Error('Failed to fetch environments')
  const now = useEnvironmentStore.getState().environments
  if (now !== before && now !== fetched) return currentListing()
  fetched = reply.environments
  return fetched
}

/**
 * Lists the environments anew and gives the listing, or null after a failure. One that the user didn't ask for is
 * fetched `inBackground`: it is no change of the project, and the environment panel isn't told of its failure.
 */
export async function fetchEnvironments({ inBackground = false } = {}): Promise<EnvironmentListing | null> {
  const { setLoading, setError, setEnvironments } = useEnvironmentStore.getState()
  if (!inBackground) {
    setLoading(true)
    setError(null)
  }
  try {
    const environments = await currentListing()
    if (inBackground) await withDirtySuppressed(() => setEnvironments(environments))
    else setEnvironments(environments)
    setError(null)
    return environments
  } catch (failure) {
    if (!inBackground) setError(errorMessage(failure))
    return null
  } finally {
    if (!inBackground) setLoading(false)
  }
}

export async function refreshRPanels(): Promise<void> {
  await fetchEnvironments({ inBackground: true })
  await usePackagesStore.getState().refreshPackages()
}

/** With those of list elements and of what child environments hold. */
const namesIn = (objects: EnvironmentObject[]): string[] =>
  objects.flatMap(({ name, children }) => [name, ...namesIn(children ?? [])])

/** Lists the environments anew, and closes the tabs of objects that no longer exist. */
export async function pruneStaleObjectTabs(): Promise<void> {
  // The tabs that stay need the listing too: only it tells a database's table from any other lazy table.
  const environments = await fetchEnvironments({ inBackground: true })
  if (!environments) return
  const { tabs, pruneObjectTabs } = useEditorStore.getState()
  // A package counts only for a tab of its own: `stats::df` must not stand in for a `df` that is gone.
  const names = environments.flatMap(({ name, isSearchPath, objects }) =>
    namesIn(objects).filter(
      (object) => !isSearchPath || tabs.some((tab) => tab.envName === name && tab.objectName === object),
    ),
  )
  pruneObjectTabs(new Set(names))
}

import { withDirtySuppressed } from '../dirty-suppression'
import { useEnvironmentStore } from '../stores/environment'
import { rClient } from './client'
import { errorMessage, retryOnLostConnection } from './errors'
import type { EnvironmentListing } from './protocol'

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

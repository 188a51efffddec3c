/** Brings what the window shows of the R session up to date after the session was replaced. */
import { useEditorStore } from '@/editor/store'
import { usePackagesStore } from '@/panels/packages/store'
import { withDirtySuppressed } from '../projects/dirty-tracking'
import { rClient } from '../r/client'
import { retryOnLostConnection } from '../r/errors'
import { settled } from '../r/run'
import { useEnvironmentStore } from '../stores/environment'

export const retryOnNetworkError = <T>(request: () => Promise<T>) =>
  retryOnLostConnection(request, { retries: 3, delayMs: 400 })

export async function refreshRPanels(): Promise<void> {
  const reply = await settled(retryOnNetworkError(() => rClient.listEnvironments()))
  if (reply.success) await withDirtySuppressed(() => useEnvironmentStore.getState().setEnvironments(reply.environments))
  await usePackagesStore.getState().refreshPackages()
}

/** Closes the tabs of objects that no longer exist. */
export async function pruneStaleObjectTabs(): Promise<void> {
  const reply = await settled(rClient.listEnvironments())
  if (!reply.success) return
  // The tabs that stay need the listing too: only it tells a database's table from any other lazy table.
  await withDirtySuppressed(() => useEnvironmentStore.getState().setEnvironments(reply.environments))
  const objects = reply.environments.flatMap(({ isSearchPath, objects }) => (isSearchPath ? [] : objects))
  useEditorStore.getState().pruneObjectTabs(new Set(objects.map(({ name }) => name)))
}

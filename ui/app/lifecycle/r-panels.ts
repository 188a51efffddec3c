/** Brings what the window shows of the R session up to date after the session was replaced. */

import { fetchEnvironments } from '@/core/r/environments'
import type { EnvironmentObject } from '@/core/r/protocol'
import { useEditorStore } from '@/core/stores/editor'
import { usePackagesStore } from '@/core/stores/packages'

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

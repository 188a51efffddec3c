import { isDirtySuppressed } from '@/core/dirty-suppression'
import { endAll } from '@/core/end-all'
import { onEvaluated } from '@/core/r/run'
import { type EditorTab, isCodeTab, useEditorStore } from '@/core/stores/editor'
import { useEnvironmentStore } from '@/core/stores/environment'
import { useSessionStore } from '@/core/stores/session'
import { useSpatialStore } from '@/layers/spatial-store'
import { usePlottingStore } from '@/plots/store'
import { useProjectStore } from './store'

let isEnabled = false

export function enableDirtyTracking(): void {
  isEnabled = true
}

function markIf(changed: boolean): void {
  if (changed && isEnabled && !isDirtySuppressed()) useProjectStore.getState().markDirty()
}

const countObjectTabs = (tabs: EditorTab[]) => tabs.filter((tab) => !isCodeTab(tab)).length

export function setupProjectTracking(): () => void {
  return endAll(
    // The listing shows only names and shapes: `x[1] <- 0` or an edited cell leaves it as it was.
    useSessionStore.subscribe((now, before) => markIf(now.isExecuting && !before.isExecuting)),
    onEvaluated(() => markIf(true)),
    useEnvironmentStore.subscribe((now, before) => {
      // A change from the panel is one already while the listing that shows it is on its way.
      markIf(now.environments !== before.environments || (now.isLoading && !before.isLoading))
    }),
    useSpatialStore.subscribe((now, before) => markIf(now.layers !== before.layers)),
    usePlottingStore.subscribe((now, before) => markIf(now.plots !== before.plots)),
    useEditorStore.subscribe((now, before) => markIf(countObjectTabs(now.tabs) !== countObjectTabs(before.tabs))),
  )
}

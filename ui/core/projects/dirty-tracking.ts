import { type EditorTab, isCodeTab, useEditorStore } from '@/editor/store'
import { useSpatialStore } from '@/map/model/spatial-store'
import { usePlottingStore } from '@/plots/store'
import { endAll } from '../persistence/debouncer'
import { onEvaluated } from '../r/run'
import { useEnvironmentStore } from '../stores/environment'
import { useSessionStore } from '../stores/session'
import { useProjectStore } from './store'

let isEnabled = false
/** Counted apart from `isEnabled`: R may become ready in the middle of a load, and suppressions may overlap. */
let suppressions = 0

export function enableDirtyTracking(): void {
  isEnabled = true
}

/** Runs a task that fills the stores on the application's own behalf. */
export async function withDirtySuppressed<T>(task: () => T | Promise<T>): Promise<T> {
  suppressions++
  try {
    return await task()
  } finally {
    suppressions--
  }
}

function markIf(changed: boolean): void {
  if (changed && isEnabled && suppressions === 0) useProjectStore.getState().markDirty()
}

const countObjectTabs = (tabs: EditorTab[]) => tabs.filter((tab) => !isCodeTab(tab)).length

export function setupProjectTracking(): () => void {
  return endAll(
    // The listing shows only names and shapes: `x[1] <- 0` or an edited cell leaves it as it was.
    useSessionStore.subscribe((now, before) => markIf(now.isExecuting && !before.isExecuting)),
    onEvaluated(() => markIf(true)),
    useEnvironmentStore.subscribe((now, before) => markIf(now.environments !== before.environments)),
    useSpatialStore.subscribe((now, before) => markIf(now.layers !== before.layers)),
    usePlottingStore.subscribe((now, before) => markIf(now.plots !== before.plots)),
    useEditorStore.subscribe((now, before) => markIf(countObjectTabs(now.tabs) !== countObjectTabs(before.tabs))),
  )
}

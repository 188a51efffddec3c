import { GLOBAL_ENV } from '@/core/r/code'
import { onEvaluated } from '@/core/r/run'
import { onRowsChanged } from '@/core/row-changes'
import { type OpenDatabase, useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { useSessionStore } from '@/core/stores/session'
import { doubtAllLayers, refreshLayer, syncLayer } from '@/editing/stale-layers'
import { useIdentifyStore } from '@/layers/identify-store'
import { showsObject } from '@/layers/layers'
import { layerKey, type Selections, useSelectionStore } from '@/layers/selection-store'
import { useSpatialStore } from '@/layers/spatial-store'

const spatial = () => useSpatialStore.getState()

type OpenDatabases = Record<string, OpenDatabase>

/** The file behind every handle of this run; a file may be closed for a while before it is opened again. */
const fileOfHandle = new Map<string, string>()

function followReopenedFiles(openDbs: OpenDatabases): void {
  for (const { handle, filePath } of Object.values(openDbs)) fileOfHandle.set(handle, filePath)
  for (const { id, tileSource } of spatial().layers) {
    const database = tileSource && openDbs[fileOfHandle.get(tileSource.handle) ?? '']
    if (database && database.handle !== tileSource.handle) spatial().setLayerHandle(id, database.handle)
  }
}

/** A layer restored from a project has a handle of an earlier run; its variable knows the present one. */
function followVariables(): void {
  const variables = useEnvironmentStore.getState().environments.find(({ name }) => name === GLOBAL_ENV)?.objects
  const openHandles = Object.values(useDatabaseStore.getState().openDbs).map(({ handle }) => handle)
  for (const { id, name, tileSource } of spatial().layers) {
    if (!tileSource || openHandles.includes(tileSource.handle)) continue
    const proxy = variables?.find((variable) => variable.name === name)?.tvikProxy
    if (proxy?.name === tileSource.name && proxy.handle !== tileSource.handle)
      spatial().setLayerHandle(id, proxy.handle)
  }
}

/** Rows chosen in a grid are R's rows of now, so the features that get outlined must be, too. */
function syncSelectedLayers(selections: Selections, before: Selections): void {
  for (const layer of spatial().layers) {
    const rows = selections[layerKey(layer)]
    if (rows?.length && rows !== before[layerKey(layer)]) void syncLayer(layer.id)
  }
}

/** An open pick list closes when the check finds that its rows have moved. */
function checkPickedLayers(): void {
  const { pending } = useSelectionStore.getState()
  for (const layerId of new Set(pending?.candidates.map((candidate) => candidate.layerId))) void refreshLayer(layerId)
}

/** Keeps the layers in step with R, the grids and the databases, also while the map is closed. Returns its end. */
export function watchLayers(): () => void {
  const ends = [
    onEvaluated(() => {
      doubtAllLayers()
      checkPickedLayers()
    }),
    // Code that still runs may have changed them already.
    useSessionStore.subscribe((now, before) => now.isExecuting && !before.isExecuting && doubtAllLayers()),
    onRowsChanged((change) => {
      spatial().remapRows(change)
      if (!spatial().layers.some((layer) => showsObject(layer, change))) return
      useIdentifyStore.getState().closeIdentify()
      useSelectionStore.getState().setPending(null)
    }),
    useEnvironmentStore.subscribe((now, before) => {
      if (now.environments === before.environments) return
      // Loading a file or renaming an object replaces objects without an evaluation.
      doubtAllLayers()
      followVariables()
    }),
    useDatabaseStore.subscribe((now, before) => now.openDbs !== before.openDbs && followReopenedFiles(now.openDbs)),
    useSpatialStore.subscribe((now, before) => now.layers !== before.layers && followVariables()),
    useSelectionStore.subscribe((now, before) => syncSelectedLayers(now.selections, before.selections)),
  ]
  return () => {
    for (const end of ends) end()
  }
}

/** Keeps every visible database layer filled with the features of the current view. */
import { rClient } from '@/core/r/client'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { Bbox } from '@/layers/types'

const DEBOUNCE_MS = 200
export const MAX_FEATURES = 5000

/** The same for views that differ only a little; the grid is the coarser the further out the view is. */
function tileKey(bbox: Bbox, zoom: number): string {
  const z = Math.floor(zoom * 2) / 2
  const grid = 2 ** Math.max(0, 14 - z) * 0.001
  return [z, ...bbox.map((edge) => Math.round(edge / grid) * grid)].join('|')
}

/** What a layer should hold now, and the key that says whether it does. */
function wantedTile(layerId: string) {
  const { viewBbox: bbox, viewState, tileCacheVersion } = useSpatialStore.getState()
  const source = getLayer(layerId)?.tileSource
  if (!source || !bbox) return null
  const dataset = { handle: source.handle, name: source.name }
  const content = `${dataset.handle}|${dataset.name}|${tileCacheVersion[layerId] ?? 0}`
  return { dataset, bbox, zoom: viewState.zoom, key: `${content}|${tileKey(bbox, viewState.zoom)}` }
}

type Tile = NonNullable<ReturnType<typeof wantedTile>>

const sameView = (a: Tile | null, b: Tile | null) => a?.key === b?.key && a?.bbox === b?.bbox

/** One request at a time, sent once the view has come to rest. */
function createLoader(layerId: string) {
  let loadedKey: string | null = null
  let seen: Tile | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let isFetching = false
  let isStopped = false

  async function fetchTile({ dataset, bbox, zoom, key }: Tile) {
    isFetching = true
    const reply = await rClient.datasetSpatialTile(dataset, { bbox, zoom, limit: MAX_FEATURES })
    isFetching = false
    if (reply.success && reply.geojson) {
      loadedKey = key
      useSpatialStore.getState().setLayerTileGeoJSON(layerId, reply.geojson, reply.truncated)
    }
    // The view may have moved on meanwhile. The same view isn't tried again, or a failure would repeat for ever.
    if (seen?.key !== key) schedule()
  }

  function schedule() {
    clearTimeout(timer)
    timer = undefined
    const tile = seen
    if (!tile || tile.key === loadedKey || isStopped) return
    timer = setTimeout(() => {
      timer = undefined
      if (!isFetching) void fetchTile(tile)
    }, DEBOUNCE_MS)
  }

  return {
    isBusy: () => isFetching || timer !== undefined,
    update() {
      const tile = wantedTile(layerId)
      if (sameView(tile, seen)) return
      seen = tile
      schedule()
    },
    stop() {
      isStopped = true
      clearTimeout(timer)
    },
  }
}

const loaders = new Map<string, ReturnType<typeof createLoader>>()

/** Whether a layer still waits for the features of the view. */
export const isLoadingDatabaseTiles = () => [...loaders.values()].some((loader) => loader.isBusy())

/** Runs while the map is shown; returns its end. */
export function loadDatabaseTiles(): () => void {
  const keepOnly = (ids: readonly string[]) => {
    for (const [id, loader] of loaders) if (!ids.includes(id) && loaders.delete(id)) loader.stop()
  }
  const update = () => {
    const ids = useSpatialStore
      .getState()
      .layers.flatMap(({ id, visible, tileSource }) => (visible && tileSource ? id : []))
    keepOnly(ids)
    for (const id of ids) if (!loaders.has(id)) loaders.set(id, createLoader(id))
    for (const loader of loaders.values()) loader.update()
  }
  update()
  const unsubscribe = useSpatialStore.subscribe(update)
  return () => {
    unsubscribe()
    keepOnly([])
  }
}

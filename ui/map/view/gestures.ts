/** What a click or a lasso on the map does when no drawing tool wants it. */
import type { LngLat, MapLibreMap } from 'maplibre-gl'
import { consoleError } from '@/core/r/run'
import { collectVectorHits, type VectorHit } from '../model/hit-test'
import { useIdentifyStore } from '../model/identify-store'
import { isVisibleVector, visibleVectorEntries } from '../model/layers'
import { buildIdentifyTargets, checkedPicks, collectLassoHits, pickCandidates } from '../model/picks'
import { type PendingPicks, useSelectionStore } from '../model/selection-store'
import { useSpatialStore } from '../model/spatial-store'
import type { LngLatPair, PixelPoint, SpatialLayer } from '../model/types'
import { refreshLayer, refusalText } from '../stale-layers'

const layersNow = () => useSpatialStore.getState().layers

/** Resolves once the renderer shows the features that the store holds now. */
async function untilRedrawn(map: MapLibreMap, layers: readonly SpatialLayer[]): Promise<void> {
  // Not "idle", which a slow basemap would hold back.
  do await new Promise(requestAnimationFrame)
  while (layers.some(({ id }) => map.getSource(id) && !map.isSourceLoaded(id)))
  await new Promise(requestAnimationFrame)
}

/** Looks for hits once the layers agree with R; a layer that can't follow R gives none, and says why. */
async function freshHits(map: MapLibreMap, find: (layers: SpatialLayer[]) => VectorHit[]): Promise<VectorHit[]> {
  const layers = layersNow().filter(isVisibleVector)
  const checks = await Promise.all(layers.map(({ id }) => refreshLayer(id)))
  const replaced = layers.filter((_, i) => checks[i] === 'replaced')
  const refused = layers.filter((_, i) => checks[i] === 'refused').map(({ id }) => id)
  if (replaced.length > 0) await untilRedrawn(map, replaced)
  const hits = find(layersNow())
  for (const { layer } of hits) if (refused.includes(layer.id)) consoleError(refusalText(layer))
  return hits.filter(({ layer }) => !refused.includes(layer.id))
}

/** The features under a place; by the time R has answered, the map may have moved. */
const hitsAt = (map: MapLibreMap, place: LngLat) =>
  freshHits(map, (layers) => collectVectorHits(map, layers, map.project(place)))

function anchorAt(map: MapLibreMap, place: LngLat): PixelPoint {
  const { x, y } = map.project(place)
  return { x, y }
}

/** A click also finds the neighbours within reach; the popup starts on the feature that the pointer is really on. */
function firstPage(map: MapLibreMap, hit: VectorHit | undefined, point: PixelPoint): number {
  if (!hit) return 0
  const [exact] = collectVectorHits(map, [hit.layer], point, 0)
  return Math.max(
    0,
    hit.indices.findIndex((index) => exact?.indices.includes(index)),
  )
}

export async function identifyAt(map: MapLibreMap, place: LngLat, signal: AbortSignal): Promise<void> {
  const hits = await hitsAt(map, place)
  if (signal.aborted) return
  const { lng, lat } = place.wrap()
  const targets = buildIdentifyTargets(hits, layersNow(), { lng, lat })
  const { openIdentify, closeIdentify } = useIdentifyStore.getState()
  if (targets.length === 0) return closeIdentify()
  const anchor = anchorAt(map, place)
  openIdentify({ targets, index: firstPage(map, hits[0], anchor), anchor, lngLat: { lng, lat } })
}

export function applyPendingPicks(pending: PendingPicks): void {
  const layers = layersNow()
  useSelectionStore.getState().applyPicks(checkedPicks(pending, layers), pending.merge, visibleVectorEntries(layers))
}

/** Up to `atOnce` hits are selected without asking; more open the pick list. */
function offer(hits: VectorHit[], merge: boolean, anchor: PixelPoint, atOnce: number): void {
  const { isSelectActive, setPending } = useSelectionStore.getState()
  if (!isSelectActive) return
  const candidates = pickCandidates(hits)
  const pending = { candidates, checked: candidates.map(() => true), merge, anchor }
  if (candidates.length > atOnce) setPending(pending)
  else applyPendingPicks(pending)
}

export async function pickAt(map: MapLibreMap, place: LngLat, merge: boolean): Promise<void> {
  useSelectionStore.getState().setPending(null)
  offer(await hitsAt(map, place), merge, anchorAt(map, place), 1)
}

export async function pickInLasso(map: MapLibreMap, lasso: LngLatPair[], merge: boolean, anchor: PixelPoint) {
  if (lasso.length < 3) return
  offer(await freshHits(map, (layers) => collectLassoHits(layers, lasso)), merge, anchor, 0)
}

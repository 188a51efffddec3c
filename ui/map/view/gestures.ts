/** What a click or a lasso on the map does when no drawing tool wants it. */
import type { LngLat, MapLibreMap } from 'maplibre-gl'
import { consoleError } from '@/core/r/run'
import { refreshLayer, refusalText } from '@/editing/stale-layers'
import { collectVectorHits, type VectorHit } from '@/layers/hit-test'
import { useIdentifyStore } from '@/layers/identify-store'
import { isVisibleVector, visibleVectorEntries } from '@/layers/layers'
import { buildIdentifyTargets, checkedPicks, collectLassoHits, pickCandidates } from '@/layers/picks'
import { type PendingPicks, useSelectionStore } from '@/layers/selection-store'
import { useSpatialStore } from '@/layers/spatial-store'
import type { LngLatPair, PixelPoint, SpatialLayer } from '@/layers/types'

const layersNow = () => useSpatialStore.getState().layers

/** Resolves once the renderer shows the features that the store holds now. */
async function untilRedrawn(map: MapLibreMap, layers: readonly SpatialLayer[]): Promise<void> {
  // Not "idle", which a slow basemap would hold back.
  do await new Promise(requestAnimationFrame)
  while (layers.some(({ id }) => map.getSource(id) && !map.isSourceLoaded(id)))
  await new Promise(requestAnimationFrame)
}

/** What a click led to stands until the user moves on from it: R's late answer must not bring a closed popup back. */
const standing = { identify: new AbortController(), pick: new AbortController() }

export function moveOnFrom(kind: keyof typeof standing): AbortSignal {
  standing[kind].abort()
  standing[kind] = new AbortController()
  return standing[kind].signal
}

/** An idle R answers sooner, and nothing that is no more gets shown. A busy one may take minutes. */
const PATIENCE_MS = 100

type Find = (layers: SpatialLayer[]) => VectorHit[]
type Act = (hits: VectorHit[]) => void

/**
 * Acts on what `find` finds once the layers agree with R; a layer that can't follow R gives nothing, and says why.
 * While R is busy, acts on what the map shows, and anew if R has other rows when it answers.
 */
async function withHits(map: MapLibreMap, find: Find, act: Act, signal: AbortSignal): Promise<void> {
  // The map may have been closed by then.
  const isOver = () => signal.aborted || !map.getContainer().isConnected
  const layers = layersNow().filter(isVisibleVector)
  const checking = Promise.all(layers.map(({ id }) => refreshLayer(id)))
  const isBusy = !(await Promise.race([checking, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]))
  if (isBusy && !isOver()) act(find(layersNow()))
  const checks = await checking
  const replaced = layers.filter((_, i) => checks[i] === 'replaced')
  const refused = layers.filter((_, i) => checks[i] === 'refused').map(({ id }) => id)
  if (isOver() || (isBusy && replaced.length + refused.length === 0)) return
  if (replaced.length > 0) await untilRedrawn(map, replaced)
  if (isOver()) return
  const hits = find(layersNow())
  for (const { layer } of hits) if (refused.includes(layer.id)) consoleError(refusalText(layer))
  act(hits.filter(({ layer }) => !refused.includes(layer.id)))
}

/** The features under a place; by the time R has answered, the map may have moved. */
const findAt =
  (map: MapLibreMap, place: LngLat): Find =>
  (layers) =>
    collectVectorHits(map, layers, map.project(place))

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

export function identifyAt(map: MapLibreMap, place: LngLat, signal: AbortSignal): Promise<void> {
  const identify: Act = (hits) => {
    const { lng, lat } = place.wrap()
    const targets = buildIdentifyTargets(hits, layersNow(), { lng, lat })
    const { openIdentify, closeIdentify } = useIdentifyStore.getState()
    if (targets.length === 0) return closeIdentify()
    const anchor = anchorAt(map, place)
    openIdentify({ targets, index: firstPage(map, hits[0], anchor), anchor, lngLat: { lng, lat } })
  }
  return withHits(map, findAt(map, place), identify, signal)
}

export function dismissIdentify(): void {
  moveOnFrom('identify')
  useIdentifyStore.getState().closeIdentify()
}

function select(pending: PendingPicks): void {
  const layers = layersNow()
  useSelectionStore.getState().applyPicks(checkedPicks(pending, layers), pending.merge, visibleVectorEntries(layers))
}

/** From the pick list, with what is checked there. */
export function applyPendingPicks(pending: PendingPicks): void {
  moveOnFrom('pick')
  select(pending)
}

export function cancelPendingPicks(): void {
  moveOnFrom('pick')
  useSelectionStore.getState().setPending(null)
}

/** Up to `atOnce` hits are selected without asking; more open the pick list, unless the tool is off by now. */
function offer(hits: VectorHit[], merge: boolean, anchor: PixelPoint, atOnce: number): void {
  const { isSelectActive, setPending } = useSelectionStore.getState()
  const candidates = pickCandidates(hits)
  const pending = { candidates, checked: candidates.map(() => true), merge, anchor }
  if (candidates.length <= atOnce) select(pending)
  else if (isSelectActive) setPending(pending)
}

/** What is added to a selection leaves the picks before it standing. */
const pickSignal = (merge: boolean) => (merge ? standing.pick.signal : moveOnFrom('pick'))

export function pickAt(map: MapLibreMap, place: LngLat, merge: boolean): Promise<void> {
  useSelectionStore.getState().setPending(null)
  const pick: Act = (hits) => offer(hits, merge, anchorAt(map, place), 1)
  return withHits(map, findAt(map, place), pick, pickSignal(merge))
}

export async function pickInLasso(map: MapLibreMap, lasso: LngLatPair[], merge: boolean, anchor: PixelPoint) {
  if (lasso.length < 3) return
  const pick: Act = (hits) => offer(hits, merge, anchor, 0)
  await withHits(map, (layers) => collectLassoHits(layers, lasso), pick, pickSignal(merge))
}

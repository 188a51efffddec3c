/**
 * Feature i of a layer stands for row i of its R object, and any code may have sorted, filtered or replaced that
 * object. So after code has run, a layer is compared with R before anything is done with its rows.
 */
import { rClient } from '@/core/r/client'
import { drawnFamilies } from '@/layers/families'
import { inferGeometryType, sameProperties, sameShape, withDrawnShape } from '@/layers/features'
import { fetchChangedFeatures, type StampedFeatures } from '@/layers/fetch-features'
import { useIdentifyStore } from '@/layers/identify-store'
import { isMemoryLayer, layerAccessPath, showsObject } from '@/layers/layers'
import { useSelectionStore } from '@/layers/selection-store'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import { geometryEditsByRow } from '@/layers/staged-edits'
import type { LayerFeature, SpatialLayer } from '@/layers/types'
import { useGeometryEditStore } from './store'

/**
 * - "same": the layer's rows are R's rows;
 * - "unknown": R couldn't be asked, and the layer was kept;
 * - "replaced": they weren't, and the layer now holds R's: row numbers taken before are void;
 * - "refused": they aren't, and unsaved edits keep the layer from following.
 */
export type LayerCheck = 'same' | 'unknown' | 'replaced' | 'refused'

let epoch = 0
/** A check that is under way has no epoch yet: it asks again when code has run meanwhile. */
const verdicts = new Map<string, { epoch: number | null; check: Promise<LayerCheck> }>()
/** By layer, the stamp of the last features from R that it agreed with. */
const stamps = new Map<string, string | null>()

/** Any object may have changed. */
export function doubtAllLayers(): void {
  epoch++
}

/** To be called before a new layer's features are fetched; the result vouches for that layer until code runs. */
export function beginTrust(): (layerId: string, stamp?: string | null) => void {
  const asOf = epoch
  return (layerId, stamp) => {
    verdicts.set(layerId, { epoch: asOf, check: Promise.resolve('same') })
    if (stamp !== undefined) stamps.set(layerId, stamp)
  }
}

const stagedEdits = (layer: SpatialLayer) => useSpatialStore.getState().pendingGeometryEdits[layer.id]

function isBeingEdited(layer: SpatialLayer): boolean {
  const { namedSessions, activeSessionId, pendingRowAdd } = useGeometryEditStore.getState()
  // A session that only asks "add another?" is done with its row.
  const onRows = namedSessions.filter(({ id }) => !pendingRowAdd || id !== activeSessionId)
  return !!stagedEdits(layer) || onRows.some(({ session }) => session && showsObject(layer, session))
}

function holdsSameRows(layer: SpatialLayer, fresh: readonly LayerFeature[]): boolean {
  const staged = geometryEditsByRow(stagedEdits(layer))
  const { features } = layer.geojson
  const inR = (feature: LayerFeature, row: number) => {
    const edit = staged.get(row)
    return edit ? edit.originalGeometry : feature.geometry
  }
  // Rows appended in R move no other row, and so leave the edits in their places.
  return (
    (isBeingEdited(layer) ? features.length <= fresh.length : features.length === fresh.length) &&
    features.every((feature, row) => sameShape(inR(feature, row), fresh[row]?.geometry ?? null))
  )
}

/** Colours and labels follow changed attributes. Unchanged features stay the same objects and aren't drawn again. */
function adoptProperties({ id, geojson: { features } }: SpatialLayer, fresh: readonly LayerFeature[]): void {
  const updated = fresh.map((theirs, row) => {
    const feature = features[row] ?? theirs
    const geometry = withDrawnShape(feature.geometry, theirs.geometry)
    const isSame = geometry === feature.geometry && sameProperties(feature, theirs)
    return isSame ? feature : { ...feature, geometry, properties: theirs.properties }
  })
  if (updated.some((feature, row) => feature !== features[row]))
    useSpatialStore.getState().replaceLayerFeatures(id, updated)
}

function adoptFeatures(layer: SpatialLayer, fresh: readonly LayerFeature[]): void {
  const { replaceLayerFeatures, setLayerGeometryType } = useSpatialStore.getState()
  replaceLayerFeatures(layer.id, fresh)
  useIdentifyStore.getState().closeIdentify()
  // The points may have become buffers.
  const type = inferGeometryType(fresh)
  const isDrawnAlike = drawnFamilies(type).join() === drawnFamilies(layer.geometryType).join()
  if (type !== 'GEOMETRY' && !isDrawnAlike) setLayerGeometryType(layer.id, type)
}

/** An open pick list names rows as they were. */
function closePickList({ id }: SpatialLayer): void {
  const { pending, setPending } = useSelectionStore.getState()
  if (pending?.candidates.some(({ layerId }) => layerId === id)) setPending(null)
}

type Fetched = { layer: SpatialLayer; fresh: LayerFeature[]; stamp: string | null }

/**
 * R's features and the layer as they are once no evaluation has come between; null when either is gone. What was sent
 * before one is `held`, and seldom has to be sent again.
 */
async function fetchSettled(
  layerId: string,
  stamp?: string | null,
  held?: StampedFeatures,
): Promise<Fetched | 'unchanged' | null> {
  const [asOf, asked] = [epoch, getLayer(layerId)]
  if (!asked || !rClient.isConnected) return null
  const reply = await fetchChangedFeatures(asked.name, asked.envName, held?.stamp ?? stamp).catch(() => null)
  const sent = reply === 'unchanged' ? held : reply
  if (epoch !== asOf) return fetchSettled(layerId, stamp, sent ?? undefined)
  const layer = getLayer(layerId)
  if (!layer || !reply) return null
  return sent ? { layer, fresh: sent.geojson.features, stamp: sent.stamp } : 'unchanged'
}

async function compare(layerId: string): Promise<LayerCheck> {
  const fetched = await fetchSettled(layerId, stamps.get(layerId))
  if (!fetched) return 'unknown'
  if (fetched === 'unchanged') return 'same'
  const { layer, fresh, stamp } = fetched
  const isSame = holdsSameRows(layer, fresh)
  if (!isSame) closePickList(layer)
  if (!isSame && isBeingEdited(layer)) return 'refused'
  if (isSame) adoptProperties(layer, fresh)
  else adoptFeatures(layer, fresh)
  stamps.set(layerId, stamp)
  return isSame ? 'same' : 'replaced'
}

/** Brings the layer's features in line with R where that is safe, and says nothing. */
export function syncLayer(layerId: string): Promise<LayerCheck> {
  const layer = getLayer(layerId)
  if (!layer || !isMemoryLayer(layer)) return Promise.resolve('same')
  const known = verdicts.get(layerId)
  if (known && (known.epoch ?? epoch) === epoch) return known.check
  const check = compare(layerId).then((outcome) => {
    const agrees = outcome === 'same' || outcome === 'replaced'
    if (agrees) beginTrust()(layerId)
    else verdicts.delete(layerId)
    return outcome
  })
  verdicts.set(layerId, { epoch: null, check })
  return check
}

export const refusalText = ({ name }: SpatialLayer) =>
  `${name} has changed in R since it was put on the map, so its unsaved edits may no longer belong to their rows. ` +
  'Undo that change in R, or discard the edits.'

/** `syncLayer`, and a selection that named the old rows is cleared. */
export async function refreshLayer(layerId: string): Promise<LayerCheck> {
  const outcome = await syncLayer(layerId)
  const layer = getLayer(layerId)
  if (layer && outcome === 'replaced')
    useSelectionStore.getState().clearSelection(layerAccessPath(layer), layer.envName)
  return outcome
}

/**
 * After edits were saved: takes R's features as they are, since R straightens curves in its own way and the next
 * check would take that for a change. Does nothing while edits are staged.
 */
export async function reloadLayer(layerId: string): Promise<void> {
  const fetched = await fetchSettled(layerId)
  if (!fetched || fetched === 'unchanged' || stagedEdits(fetched.layer)) return
  if (holdsSameRows(fetched.layer, fetched.fresh)) adoptProperties(fetched.layer, fetched.fresh)
  else adoptFeatures(fetched.layer, fetched.fresh)
  beginTrust()(layerId, fetched.stamp)
}

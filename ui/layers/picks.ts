/** From what lies under a gesture to what is selected or identified. */

import { selKey } from '@/core/object-key'
import type { VectorHit } from './hit-test'
import type { IdentifyState, IdentifyTarget } from './identify-store'
import { featureFor, isVisibleVector, type LayerEntry, layerEntry } from './layers'
import { bboxContains, featureInLasso } from './positions'
import { candidateLabel, type LayerPick, type PendingPicks, type PickCandidate } from './selection-store'
import type { LngLatPair, SpatialLayer } from './types'

export function collectLassoHits(layers: readonly SpatialLayer[], lasso: LngLatPair[]): VectorHit[] {
  // Built once for all layers, since it computes the lasso's box up front.
  const isInLasso = featureInLasso(lasso)
  return layers.filter(isVisibleVector).flatMap((layer) => {
    const inside = layer.geojson.features.filter(isInLasso)
    // Takes ids, not places in the filtered array: `featureFor` looks an index up by key on a
    // database layer and by position elsewhere. This relies on features carrying numeric ids.
    const indices = inside.map(({ id }) => Number(id)).sort((a, b) => a - b)
    return indices.length > 0 ? [{ layer, indices }] : []
  })
}

export function pickCandidates(hits: readonly VectorHit[]): PickCandidate[] {
  return hits.flatMap(({ layer, indices }) => {
    const object = { ...layerEntry(layer), layerId: layer.id }
    // A feature that can't be found still gets a label, the numbered one that `candidateLabel`
    // falls back to.
    const label = (index: number) => candidateLabel(featureFor(layer, index)?.properties, index)
    return indices.map((featureIndex) => ({ ...object, featureIndex, label: label(featureIndex) }))
  })
}

/** The candidates of one object, by their positions in the pick list. */
export type CandidateGroup = LayerEntry & { positions: number[] }

/**
 * Groups keep the order in which their objects first appear: candidates of a, b, a give a with
 * positions [0, 2], then b with [1]. Two layers that show the same object share one group.
 */
export function groupCandidates(candidates: readonly PickCandidate[]): CandidateGroup[] {
  const groups = new Map<string, CandidateGroup>()
  for (const [position, { accessPath, envName }] of candidates.entries()) {
    const group = groups.get(selKey(accessPath, envName)) ?? { accessPath, envName, positions: [] }
    groups.set(selKey(accessPath, envName), group)
    group.positions.push(position)
  }
  return [...groups.values()]
}

/** The checked candidates whose layers are still to be seen, per object. */
export function checkedPicks({ candidates, checked }: PendingPicks, layers: readonly SpatialLayer[]): LayerPick[] {
  const visible = new Set(layers.filter(isVisibleVector).map(({ id }) => id))
  // `checked` runs parallel to the full candidate list, so it must be read by position before
  // anything is dropped. The positions that `groupCandidates` then returns count within `kept`:
  // with candidates 0 and 2 kept, they are 0 and 1.
  const kept = candidates.filter(({ layerId }, position) => checked[position] && visible.has(layerId))
  return groupCandidates(kept).map(({ positions, ...object }) => ({
    ...object,
    indices: positions.flatMap((position) => kept[position]?.featureIndex ?? []),
  }))
}

/** The features first, layer by layer, then the visible rasters whose bounds hold the point. */
export function buildIdentifyTargets(
  hits: readonly VectorHit[],
  layers: readonly SpatialLayer[],
  { lng, lat }: IdentifyState['lngLat'],
): IdentifyTarget[] {
  const of = ({ id, name, envName }: SpatialLayer) => ({ layerId: id, layerName: name, envName })
  // Longitudes are compared modulo 360, so a click on another copy of the world still finds the
  // raster.
  const rasters = layers.filter(({ visible, raster }) => visible && raster && bboxContains(raster.bounds, lng, lat))
  return [
    ...hits.flatMap(({ layer, indices }) =>
      indices.map((featureIndex): IdentifyTarget => ({ kind: 'vector', ...of(layer), featureIndex })),
    ),
    ...rasters.map((layer): IdentifyTarget => ({ kind: 'raster', ...of(layer) })),
  ]
}

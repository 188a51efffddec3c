/*
 * Reads the attribute values of the identified feature or raster cell and hands them to the view
 * as a pane: loading, gone, failed or filled. The hook looks the pane up in a cache while
 * rendering, and an effect starts a read when the entry is missing. Raster values and ordinary
 * rows are asked of R, while features from a tile source are read from what the map already holds.
 * Each finished read is written to the cache, followed by a forced redraw.
 */
import { useEffect, useReducer, useState } from 'react'
import { isGeomColumn } from '@/core/column-types'
import { rClient } from '@/core/r/client'
import { errorMessage } from '@/core/r/errors'
import { onEvaluated } from '@/core/r/run'
import { useSessionStore } from '@/core/stores/session'
import { refreshLayer, refusalText } from '@/editing/stale-layers'
import { userAttributes } from '@/layers/features'
import { type IdentifyState, type IdentifyTarget, targetKey } from '@/layers/identify-store'
import { featureFor, layerAccessPath } from '@/layers/layers'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { SpatialLayer } from '@/layers/types'

export type IdentifyField = { name: string; type: string; value: string | null }

export type IdentifyPane =
  { kind: 'loading' } | { kind: 'gone' } | { kind: 'error'; text: string } | { kind: 'fields'; fields: IdentifyField[] }

type Place = IdentifyState['lngLat']

const LOADING: IdentifyPane = { kind: 'loading' }
const GONE: IdentifyPane = { kind: 'gone' }

/**
 * Names the JavaScript types as R would. A null value has typeof 'object', finds no entry and is
 * shown as 'unknown'.
 */
const R_TYPES: Record<string, string> = { number: 'numeric', boolean: 'logical', string: 'character' }

/** A database feature brings its attributes along; its key is no row number to ask R for. */
function ownFields(layer: SpatialLayer, key: number): IdentifyField[] {
  const feature = featureFor(layer, key)
  if (!feature) throw new Error('This feature is no longer in view.')
  return userAttributes(feature).map(([name, value]) => ({
    name,
    type: R_TYPES[typeof value] ?? 'unknown',
    value: value === null || typeof value === 'string' ? value : JSON.stringify(value),
  }))
}

async function readRow(layer: SpatialLayer, row: number): Promise<IdentifyField[]> {
  // The refresh comes first, since a row number means something only while the layer matches the
  // object in R.
  if ((await refreshLayer(layer.id)) === 'refused') throw new Error(refusalText(layer))
  // A bare geometry column is no table, and R would say so.
  if (!getLayer(layer.id)?.geojson.features.some((feature) => userAttributes(feature).length > 0)) return []
  const reply = await rClient.getObjectDataFrame(layer.name, layer.envName, layerAccessPath(layer), row, 1)
  if (!reply.success) throw new Error(reply.error || 'Failed to read row')
  // Values are matched to columns by index before the geometry columns are dropped; filtering
  // first would shift every later value.
  return reply.columns
    .map(({ name, type }, i) => ({ name, type, value: reply.rows[0]?.[i] ?? null }))
    .filter(({ type }) => !isGeomColumn(type))
}

async function readBands({ name, envName }: SpatialLayer, { lng, lat }: Place): Promise<IdentifyField[]> {
  const reply = await rClient.rasterValue(name, envName, lng, lat)
  if (!reply.success) throw new Error(reply.error || 'Failed to read raster')
  return reply.bands.map((band) => ({ ...band, type: 'numeric' }))
}

/**
 * Failures while reading become panes, so the caller needs no catch of its own.
 */
async function readPane(target: IdentifyTarget, place: Place): Promise<IdentifyPane> {
  const layer = getLayer(target.layerId)
  if (!layer) return GONE
  try {
    if (target.kind === 'raster') return { kind: 'fields', fields: await readBands(layer, place) }
    const read = layer.tileSource ? ownFields : readRow
    return { kind: 'fields', fields: await read(layer, target.featureIndex) }
  } catch (failure) {
    // R was too busy to answer in time, and the row is read anew when its code has ended.
    if (useSessionStore.getState().isExecuting) return LOADING
    return { kind: 'error', text: errorMessage(failure) }
  }
}

/**
 * Keyed weakly by a layer's content object, then by target and place, so replaced content can be
 * collected along with its panes.
 */
const newCache = () => new WeakMap<object, Map<string, IdentifyPane>>()

/** The values of the current target. What was read is kept until the layer's content changes or code runs. */
export function useIdentifyPane(identify: IdentifyState | null): IdentifyPane {
  const target = identify?.targets[identify.index]
  const place = identify?.lngLat
  const content = useSpatialStore(({ layers }) => {
    const layer = layers.find(({ id }) => id === target?.layerId)
    return layer?.raster ?? layer?.geojson
  })
  const [cache, setCache] = useState(newCache)
  const [, redraw] = useReducer((count: number) => count + 1, 0)

  // A new cache is a changed dependency of the effect below, so finished code also causes the
  // current target to be read again, including one left as loading.
  useEffect(() => onEvaluated(() => setCache(newCache())), [])

  useEffect(() => {
    if (!target || !place || !content) return
    const key = targetKey(target, place)
    const panes = cache.get(content) ?? new Map<string, IdentifyPane>()
    if (panes.has(key)) return
    // Marked before the read starts, so that a rerun of the effect doesn't send a second request
    // for the same key.
    cache.set(content, panes.set(key, LOADING))
    void readPane(target, place).then((pane) => {
      // Writes into the map the read began with, so a late reply can't fill a newer cache. The map
      // is mutated in place, which React doesn't notice, hence the redraw.
      panes.set(key, pane)
      redraw()
    })
  }, [target, place, content, cache])

  if (!target || !place || !content) return GONE
  return cache.get(content)?.get(targetKey(target, place)) ?? LOADING
}

import type { Geometry } from 'geojson'
import { isDecimal } from '@/core/decimal'
import { rName } from '@/core/r/code'
import type { RowMapping } from '@/core/row-changes'
import type { LayerFeature, LayerFeatures, SpatialLayer } from './types'

export const LAYER_COLORS = [
  '#4493f8',
  '#3fb950',
  '#f85149',
  '#d29922',
  '#a371f7',
  '#f778ba',
  '#79c0ff',
  '#56d364',
] as const

/** An R object, as grids, selections and staged edits name it. */
export type LayerEntry = { accessPath: string; envName: string }

type Named = Pick<SpatialLayer, 'name' | 'envName'>

/** The layer's object as R code. */
export const layerAccessPath = (layer: Pick<SpatialLayer, 'name'>) => rName(layer.name)

export const layerEntry = (layer: Named): LayerEntry => ({ accessPath: layerAccessPath(layer), envName: layer.envName })

export const showsObject = (layer: Named, { accessPath, envName }: LayerEntry) =>
  layer.envName === envName && layerAccessPath(layer) === accessPath

/** Its features are the rows of an object in R's memory, position for position. */
export const isMemoryLayer = (layer: SpatialLayer) => layer.kind !== 'raster' && !layer.tileSource

export const isVisibleVector = (layer: SpatialLayer) => layer.visible && layer.kind !== 'raster'

export const visibleVectorEntries = (layers: readonly SpatialLayer[]) => layers.filter(isVisibleVector).map(layerEntry)

/** The first layer that shows the edited column of the object, or of the object that the path starts from. */
export function findMatchingLayer(
  layers: readonly SpatialLayer[],
  { accessPath, envName, columnName }: LayerEntry & { columnName: string },
): SpatialLayer | null {
  const matches = (layer: SpatialLayer) => {
    if (layer.envName !== envName || layer.columnName !== columnName) return false
    const path = layerAccessPath(layer)
    return accessPath.startsWith(path) && /^(?:$|[$[])/.test(accessPath.slice(path.length))
  }
  return layers.find(matches) ?? null
}

const featuresById = new WeakMap<LayerFeatures, Map<unknown, LayerFeature>>()

/** The feature that a selection or a hit names: by key on a database layer, by position elsewhere. */
export function featureFor(layer: SpatialLayer, index: number): LayerFeature | undefined {
  const { geojson } = layer
  if (!layer.tileSource) return geojson.features[index]
  const byId = featuresById.get(geojson) ?? new Map(geojson.features.map((feature) => [feature.id, feature]))
  featuresById.set(geojson, byId)
  return byId.get(index)
}

/** Gives each feature its position as id; one that has it already stays the same object. */
export function numbered(features: readonly LayerFeature[]): LayerFeatures {
  return {
    type: 'FeatureCollection',
    features: features.map((feature, id) => (feature.id === id ? feature : { ...feature, id })),
  }
}

/** The layer with another geometry at one position; the same layer when there is no such position. */
export function withGeometry(layer: SpatialLayer, position: number, geometry: Geometry | null): SpatialLayer {
  const feature = layer.geojson.features[position]
  if (!feature) return layer
  const features = layer.geojson.features.with(position, { ...feature, geometry })
  return { ...layer, geojson: { ...layer.geojson, features } }
}

export function withGeometryById(layer: SpatialLayer, id: number, geometry: Geometry | null): SpatialLayer {
  const position = layer.geojson.features.findIndex((feature) => feature.id === id)
  return withGeometry(layer, position, geometry)
}

/** The number in a feature's key column, or null when it holds none. */
export function featureKey(feature: LayerFeature, pkColumn: string): number | null {
  const value: unknown = feature.properties?.[pkColumn]
  if (typeof value === 'number') return value
  const isNumber = typeof value === 'string' && isDecimal(value.trim()) && Number.isFinite(Number(value))
  return isNumber ? Number(value) : null
}

export function remapFeatures({ features }: LayerFeatures, mapRow: RowMapping): LayerFeatures {
  const placed = features.flatMap((feature, row) => {
    const target = mapRow(row)
    return target === null ? [] : [{ feature, target }]
  })
  return numbered(placed.sort((a, b) => a.target - b.target).map(({ feature }) => feature))
}

/** The order after dropping one layer on another: behind it when dragged down, before it when dragged up. */
export function moveLayerId(ids: readonly string[], dragged: string, target: string): readonly string[] {
  const [from, to] = [ids.indexOf(dragged), ids.indexOf(target)]
  return from < 0 || to < 0 ? ids : ids.toSpliced(from, 1).toSpliced(to, 0, dragged)
}

/** Layers and parameters for the tests of the generators. */
import type { RasterSymbology } from '@/core/r/protocol'
import type { LabelSettings, LayerSymbology, RasterLayerInfo } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { pointFeatures } from '@/map/test-layers'
import { DEFAULT_LABEL_SETTINGS } from '@/styling/labels'
import { TEST_RASTER } from '@/styling/test-raster'
import { DEFAULT_MAP_ANNOTATIONS, type MapAnnotations } from '../annotations'
import type { MapCodeParams } from './params'

export const RED = '#ff0000'

/**
 * Every feature from `vector` carries this one record, so a test can bind to a number, to text, to
 * a name with a space in it or to a day written as a string.
 */
const COLUMNS = { n: 1, area: 1, kind: 'a', long: 1, 'full name': 'a', gap: 1, day: '2020-01-01' }

/** An opaque red layer, unless told otherwise. Its id is its name. */
export function vector(
  name: string,
  geometryType = 'POLYGON',
  symbology: Partial<LayerSymbology> = {},
  fields: Partial<SpatialLayer> = {},
): SpatialLayer {
  const object = { name, envName: '.GlobalEnv', colLib: 'sf', columnName: 'geometry' } as const
  const look = { color: RED, opacity: 1, visible: true, symbology: { fillOpacity: 1, ...symbology } }
  // Later spreads win, so `fields` can replace anything before it, even the id or the geometry
  // type. A `symbology` given there replaces the merged one whole and loses the `fillOpacity` of
  // 1.
  return { id: name, geometryType, geojson: pointFeatures([0], () => COLUMNS), ...object, ...look, ...fields }
}

/**
 * `style` is merged over the symbology of `TEST_RASTER`, whereas a `symbology` inside `info` comes
 * last and would replace the merged result.
 */
export function raster(name: string, style: Partial<RasterSymbology>, info: Partial<RasterLayerInfo> = {}) {
  const symbology = { ...TEST_RASTER.symbology, ...style }
  return vector(name, 'RASTER', {}, { kind: 'raster', raster: { ...TEST_RASTER, symbology, ...info } })
}

export const by = (column: string, type: 'numeric' | 'categorical') => ({
  fillColorBinding: { column, type, scale: '' },
})

export const labelled = (field: string, more: Partial<LabelSettings> = {}) => ({
  labelSettings: { ...DEFAULT_LABEL_SETTINGS, enabled: true, field, ...more },
})

export type TestMap = Partial<Omit<MapCodeParams, 'annotations'>> & { annotations?: Partial<MapAnnotations> }

/**
 * `annotations` is taken out of `map` first; left in, the final spread would put the partial
 * object over the one completed with defaults.
 */
export const paramsOf = ({ annotations, ...map }: TestMap): MapCodeParams => ({
  layers: [],
  facts: {},
  viewBbox: [7, 46, 8, 47],
  adjustedBbox: null,
  tileZoom: 6,
  basemapId: 'none',
  activeView: false,
  annotations: { ...DEFAULT_MAP_ANNOTATIONS, ...annotations },
  ...map,
})

import type { Feature, FeatureCollection, Geometry } from 'geojson'
import type { Bbox } from '@/core/r/protocol'
import type { LabelSettings, LayerSymbology, RasterLayerInfo } from './styles'

export type { Bbox }

export type LngLatPair = [lng: number, lat: number]

/** Pixels from the top left corner of the map. */
export type PixelPoint = { x: number; y: number }

export type ViewState = { longitude: number; latitude: number; zoom: number; bearing?: number; pitch?: number }

/** On a layer, a feature's id is its row in the R object, or its key value when it comes from a database. */
export type LayerFeature = Feature<Geometry | null>
export type LayerFeatures = FeatureCollection<Geometry | null>

export type ColumnLibrary = 'sf' | 'geos'

/** Where a database-backed layer gets the features of the visible area. */
export type LayerTileSource = {
  handle: string
  name: string
  geometryColumn: string
  pkColumn: string
  crs: string | null
  fullBbox?: Bbox
  /** The last reply stopped at the feature limit. */
  truncated?: boolean
}

/** What a caller hands to `addLayer`. */
export type LayerDraft = {
  /** The R object's name, unquoted; `layerAccessPath` gives it as R code. */
  name: string
  /** Empty for a database-backed layer, whose selection holds keys and must never be read as row positions. */
  envName: string
  /** One type name or several joined by commas; "GEOMETRY" when unknown, "RASTER" for rasters. */
  geometryType: string
  geojson: LayerFeatures
  colLib: ColumnLibrary
  columnName: string
  kind?: 'raster'
  raster?: RasterLayerInfo
  tileSource?: LayerTileSource
  symbology?: Partial<LayerSymbology>
  labelSettings?: LabelSettings
}

export type SpatialLayer = LayerDraft & { id: string; color: string; opacity: number; visible: boolean }

/** One staged change of one row. */
export type PendingEdit = {
  /** The 0-based row of an object in memory, the key value of a database row. */
  rowId: number
  /** Absent means "geometry". */
  kind?: 'geometry' | 'row-add'
  wkt?: string
  /** The exact curves of a database row, beside its straight `wkt`. */
  wktTrue?: string
  geometry?: Geometry
  /** The row's geometry before its first staged edit. */
  originalGeometry: Geometry | null
}

/** What a group of staged edits belongs to. */
export type PendingEditMeta = {
  source: 'database' | 'memory'
  layerId?: string
  accessPath: string
  envName: string
  columnName: string
  colLib: ColumnLibrary
}

export const EMPTY_FEATURE_COLLECTION: FeatureCollection<never> = { type: 'FeatureCollection', features: [] }

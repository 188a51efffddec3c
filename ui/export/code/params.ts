import { clamp } from '@/core/clamp'
import type { ExportUnit } from '@/core/export-units'
import type { Bbox } from '@/core/r/protocol'
import { homeView } from '@/layers/positions'
import type { SpatialLayer } from '@/layers/types'
import type { MapAnnotations } from '../annotations'

export type Dialect = 'tmap' | 'ggplot'

/** What only R knows of a vector layer's object. */
export type LayerFacts = {
  /** "sf", "sfc", "sfg" or "geos_geometry". */
  class: string
  hasCrs: boolean
  hasCurves: boolean
  /** The first class of the column that colours the layer. */
  boundClass?: string
  /** Of a database layer: where its variable is, and whether the map box holds none of its features. */
  envName?: string
  isEmpty?: boolean
}

/** By layer id. */
export type FactsByLayer = Partial<Record<string, LayerFacts>>

export type MapExportOptions = {
  /** Its ending tells R the format. */
  path: string
  width: number
  height: number
  units: ExportUnit
  dpi: number
}

export type MapCodeParams = {
  /** All of the map's, the lowest first; only visible ones are written. */
  layers: readonly SpatialLayer[]
  facts: FactsByLayer
  viewBbox: Bbox | null
  /** The view box, grown to the export's aspect ratio. */
  adjustedBbox: Bbox | null
  tileZoom: number
  basemapId: string
  /** An interactive map in place of a static one. */
  activeView: boolean
  annotations: MapAnnotations
  exportOpts?: MapExportOptions
}

const MAX_LATITUDE = 85

/** The map repeats the world sideways; R's packages know only one. */
export function onGlobe(view: Bbox): Bbox {
  const [west, south, east, north] = homeView(view)
  const lng = (value: number) => clamp(value, -180, 180)
  const lat = (value: number) => clamp(value, -MAX_LATITUDE, MAX_LATITUDE)
  return [lng(west), lat(south), lng(east), lat(north)]
}

export function mapBox({ adjustedBbox, viewBbox }: Pick<MapCodeParams, 'adjustedBbox' | 'viewBbox'>): Bbox | null {
  const box = adjustedBbox ?? viewBbox
  return box && onGlobe(box)
}

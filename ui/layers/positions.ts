import type { Geometry, Position } from 'geojson'
import type { Bbox, LayerFeature, LngLatPair, SpatialLayer } from './types'

type Visit = (lng: number, lat: number) => void
type Coordinates = Position | Coordinates[]
type MaybeFeatures = readonly (Pick<LayerFeature, 'geometry'> | undefined)[]

function walkCoords(coordinates: Coordinates, visit: Visit): void {
  const [lng, lat] = coordinates
  if (typeof lng === 'number' && typeof lat === 'number') visit(lng, lat)
  else for (const member of coordinates) if (Array.isArray(member)) walkCoords(member, visit)
}

/** Calls `visit` for every position of a geometry, in order. */
function visitCoords(geometry: Geometry | null | undefined, visit: Visit): void {
  if (!geometry) return
  if (geometry.type !== 'GeometryCollection') walkCoords(geometry.coordinates ?? [], visit)
  else for (const member of geometry.geometries ?? []) visitCoords(member, visit)
}

export function extractCoords(geometry: Geometry | null | undefined): LngLatPair[] {
  const positions: LngLatPair[] = []
  visitCoords(geometry, (lng, lat) => positions.push([lng, lat]))
  return positions
}

/** The exact box around the features, or null when they hold no position. */
export function computeBbox(features: MaybeFeatures): Bbox | null {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity]
  const widen: Visit = (lng, lat) => {
    west = Math.min(west, lng)
    south = Math.min(south, lat)
    east = Math.max(east, lng)
    north = Math.max(north, lat)
  }
  for (const feature of features) visitCoords(feature?.geometry, widen)
  return west <= east ? [west, south, east, north] : null
}

/** The box around boxes, the shorter way round: across the date line its east passes 180. */
export function unionBbox(boxes: readonly (Bbox | null)[]): Bbox | null {
  const given = boxes.filter((box) => box !== null)
  if (given.length === 0) return null
  const plain = given.reduce((a, b) => [
    Math.min(a[0], b[0]),
    Math.min(a[1], b[1]),
    Math.max(a[2], b[2]),
    Math.max(a[3], b[3]),
  ])
  if (plain[2] - plain[0] <= 180) return plain

  const spans = given
    .map(([west, , east]) => {
      const turns = 360 * Math.floor((west + 180) / 360)
      return { west: west - turns, east: east - turns }
    })
    .sort((a, b) => a.west - b.west)
  // Each gap between the spans is a place to cut the world open; the widest leaves the narrowest box.
  let reached = spans.reduce((most, { east }) => Math.max(most, east), -Infinity) - 360
  let best = plain
  for (const { west, east } of spans) {
    if (reached + 360 - west < best[2] - best[0] - 1e-9) best = [west, plain[1], reached + 360, plain[3]]
    reached = Math.max(reached, east)
  }
  return best
}

/** The boxes of what is drawn in one piece: each point, line and polygon. */
function pieceBoxes(geometry: Geometry | null | undefined): (Bbox | null)[] {
  const lineBox = (coordinates: Position[]) => computeBbox([{ geometry: { type: 'LineString', coordinates } }])
  switch (geometry?.type) {
    case 'GeometryCollection':
      return geometry.geometries.flatMap(pieceBoxes)
    case 'MultiPoint':
      return geometry.coordinates.map((point) => lineBox([point]))
    case 'MultiLineString':
      return geometry.coordinates.map(lineBox)
    case 'MultiPolygon':
      return geometry.coordinates.flat().map(lineBox)
    default:
      return [computeBbox([{ geometry: geometry ?? null }])]
  }
}

/** The box around the features, the shorter way round. */
export function shortestBbox(features: MaybeFeatures): Bbox | null {
  const box = computeBbox(features)
  return box && box[2] - box[0] > 180 ? unionBbox(features.flatMap((feature) => pieceBoxes(feature?.geometry))) : box
}

/** About 500 m: zooming to a single point should still show its surroundings. */
const MIN_SPAN = 0.005

function padBbox([west, south, east, north]: Bbox, minSpan = MIN_SPAN): Bbox {
  const padX = Math.max(0, minSpan - (east - west)) / 2
  const padY = Math.max(0, minSpan - (north - south)) / 2
  return [west - padX, south - padY, east + padX, north + padY]
}

/** A box to zoom to: around the features and at least `minSpan` wide and high. */
export function featuresBbox(features: MaybeFeatures, minSpan = MIN_SPAN): Bbox | null {
  const box = shortestBbox(features)
  return box && padBbox(box, minSpan)
}

/** The extent of a layer whose features don't tell it: a raster has none, a database layer only those in view. */
export const declaredBbox = (layer: SpatialLayer) => layer.raster?.bounds ?? layer.tileSource?.fullBbox ?? null

export function layerExtentBbox(layer: SpatialLayer, minSpan = MIN_SPAN): Bbox | null {
  return unionBbox([declaredBbox(layer), featuresBbox(layer.geojson.features, minSpan)])
}

/** The view moved by whole turns, so that its centre lies within ±180. */
export function homeView([west, south, east, north]: Bbox): Bbox {
  const centre = (west + east) / 2
  const shift = Math.abs(centre) > 180 ? 360 * Math.round(centre / 360) : 0
  return [west - shift, south, east - shift, north]
}

/** On any copy of the world. */
export function bboxContains([west, south, east, north]: Bbox, lng: number, lat: number): boolean {
  return (((lng - west) % 360) + 360) % 360 <= east - west && lat >= south && lat <= north
}

/** By the even-odd rule; the ring need not be closed. */
function pointInPolygon([x, y]: LngLatPair, ring: readonly LngLatPair[]): boolean {
  let inside = false
  let previous = ring.at(-1)
  for (const vertex of ring) {
    const [xi, yi] = vertex
    const [xj, yj] = previous ?? vertex
    if (yi > y !== yj > y && x < ((xj - xi) * (y - yi)) / (yj - yi) + xi) inside = !inside
    previous = vertex
  }
  return inside
}

/** The test for one lasso. Only vertices count: a polygon that covers it without a vertex inside is not picked. */
export function featureInLasso(lasso: LngLatPair[]): (feature: LayerFeature) => boolean {
  const box = computeBbox([{ geometry: { type: 'LineString', coordinates: lasso } }])
  if (!box || lasso.length < 3) return () => false
  const middle = (box[0] + box[2]) / 2
  const isInside = ([lng, lat]: LngLatPair) => {
    // The world repeats, and the lasso may have been drawn on another copy of it.
    const x = lng - 360 * Math.round((lng - middle) / 360)
    return bboxContains(box, x, lat) && pointInPolygon([x, lat], lasso)
  }
  return ({ geometry }) => extractCoords(geometry).some(isInside)
}

/** What the features that R sends say about their layer. */
import type { Geometry } from 'geojson'
import { computeBbox, extractCoords } from './positions'
import type { LayerFeature } from './types'

const typeNames = (geometry: Geometry | null): string[] => {
  if (geometry?.type === 'GeometryCollection') return geometry.geometries.flatMap(typeNames)
  return geometry ? [geometry.type.toUpperCase()] : []
}

/** The distinct types of the features, joined by commas; "GEOMETRY" when none has a geometry. */
export function inferGeometryType(features: readonly LayerFeature[]): string {
  return [...new Set(features.flatMap(({ geometry }) => typeNames(geometry)))].join(',') || 'GEOMETRY'
}

/** R's own type is preferred, since GeoJSON has no curves; but a mixed column would be drawn as dots. */
export function layerGeometryType(listed: string | null | undefined, features: readonly LayerFeature[]): string {
  return !listed || /^GEOMETRY(COLLECTION)?$/i.test(listed) ? inferGeometryType(features) : listed
}

/** A feature's names and values, without those that a project database keeps for itself. */
export const userAttributes = (feature: LayerFeature | undefined) =>
  Object.entries<unknown>(feature?.properties ?? {}).filter(([name]) => !name.startsWith('_tvik_'))

/** False for projected coordinates that came without a CRS. A track round a pole may run on to 540. */
export function liesOnEarth(features: readonly LayerFeature[]): boolean {
  const [west, south, east, north] = computeBbox(features) ?? [0, 0, 0, 0]
  return west >= -361 && east <= 541 && south >= -91 && north <= 91
}

/** R adds what the map shows instead where a plane of degrees can't hold the shape, as round a pole. */
type SentGeometry = Geometry & { drawn?: Geometry }

export const drawnShape = (geometry: SentGeometry): Geometry => geometry.drawn ?? geometry

/** An edit that was saved takes from R's own geometry what the map shows instead. */
export const withDrawnShape = (ours: SentGeometry | null, theirs: SentGeometry | null): SentGeometry | null =>
  theirs?.drawn && !ours?.drawn && sameShape(ours, theirs) ? theirs : ours

/** About 10 cm: more than a saved geometry moves on its way into the object's CRS and back. */
const SAME_PLACE_DEGREES = 1e-6

/** Compares positions only, so an empty geometry equals none, and a polygon its multipolygon. */
export function sameShape(a: Geometry | null, b: Geometry | null): boolean {
  const [ours, theirs] = [extractCoords(a).flat(), extractCoords(b).flat()]
  const near = (value: number, i: number) => Math.abs(value - (theirs[i] ?? Number.NaN)) <= SAME_PLACE_DEGREES
  return ours.length === theirs.length && ours.every(near)
}

export const sameProperties = (a: LayerFeature, b: LayerFeature) =>
  JSON.stringify(a.properties) === JSON.stringify(b.properties)

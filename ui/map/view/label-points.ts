/** Left to itself, the renderer labels a polygon once for each of its parts and each tile that it reaches into. */
import type { Geometry, Position } from 'geojson'
import { drawnShape } from '@/layers/features'
import type { LayerFeature, LayerFeatures } from '@/layers/types'

type Edge = { x1: number; y1: number; x2: number; y2: number }

const edgesOf = (ring: readonly Position[]): Edge[] =>
  ring.map(([x1 = 0, y1 = 0], i) => {
    const [x2 = 0, y2 = 0] = ring[(i + 1) % ring.length] ?? []
    return { x1, y1, x2, y2 }
  })

/** The area within a ring, and the latitude of its centre of gravity. */
function weigh(ring: readonly Position[]): { area: number; latitude: number } {
  let [area, moment] = [0, 0]
  for (const { x1, y1, x2, y2 } of edgesOf(ring)) {
    area += ((x2 - x1) * (y1 + y2)) / 2
    moment += ((x2 - x1) * (y1 * y1 + y1 * y2 + y2 * y2)) / 6
  }
  return { area: Math.abs(area), latitude: moment / area }
}

/** The middle of the widest stretch of that latitude within the polygon, so never in a hole or a bay. */
function middleAt(rings: readonly Position[][], latitude: number): Position | null {
  const crossings = rings
    .flatMap(edgesOf)
    .filter(({ y1, y2 }) => y1 > latitude !== y2 > latitude)
    .map(({ x1, y1, x2, y2 }) => x1 + ((x2 - x1) * (latitude - y1)) / (y2 - y1))
    .sort((a, b) => a - b)
  const stretches = crossings.flatMap((west, i) => (i % 2 === 0 ? { west, east: crossings[i + 1] ?? west } : []))
  const [widest] = stretches.sort((a, b) => b.east - b.west - (a.east - a.west))
  return widest ? [(widest.west + widest.east) / 2, latitude] : null
}

/** A point in the largest part of a polygon; any other geometry, and one without an area, as it is. */
export function labelPlace(geometry: Geometry | null): Geometry | null {
  if (geometry?.type !== 'Polygon' && geometry?.type !== 'MultiPolygon') return geometry
  const parts = geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates
  const [largest] = parts.map((rings) => ({ rings, ...weigh(rings[0] ?? []) })).sort((a, b) => b.area - a.area)
  const coordinates = largest && middleAt(largest.rings, largest.latitude)
  return coordinates ? { type: 'Point', coordinates } : geometry
}

const placed = new WeakMap<LayerFeature, LayerFeature>()

/** An unchanged feature gives the same object again, and so is not sent to the renderer again. */
export function labelPoints({ features }: LayerFeatures): LayerFeatures {
  const pointOf = (feature: LayerFeature) => {
    const point = placed.get(feature) ?? {
      ...feature,
      geometry: labelPlace(feature.geometry && drawnShape(feature.geometry)),
    }
    placed.set(feature, point)
    return point
  }
  return { type: 'FeatureCollection', features: features.map(pointOf) }
}

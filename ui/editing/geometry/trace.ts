import type { Geometry } from 'geojson'
import { allPaths, consecutivePairs, type LngLat, samePos } from './draft'
import { geometryToDraft } from './draft-geojson'
import { between, nearestFraction, type Pixel, pixelDistance } from './plane'

export type TracePath = { vertices: LngLat[]; closed: boolean }
/** A place on a path: `t` of the way along segment `segIdx`, `distance` degrees from where it was asked for. */
export type PathProjection = { segIdx: number; t: number; point: LngLat; distance: number }

export function geometryTracePaths(geometry: Geometry): TracePath[] {
  if (!/LineString|Polygon/.test(geometry.type)) return []
  const closed = geometry.type.endsWith('Polygon')
  return allPaths(geometryToDraft(geometry)).map(({ path }) => ({ vertices: path.vertices, closed }))
}

const planar = ([x, y]: LngLat): Pixel => ({ x, y })

export function projectOntoPath({ vertices, closed }: TracePath, position: LngLat): PathProjection | null {
  const target = planar(position)
  let best: PathProjection | null = null
  for (const [segIdx, [a, b]] of consecutivePairs(
    closed ? [...vertices, ...vertices.slice(0, 1)] : vertices,
  ).entries()) {
    const t = nearestFraction(target, planar(a), planar(b))
    const point = between(planar(a), planar(b), t)
    const distance = pixelDistance(point, target)
    // At a segment's end the vertex itself, so that a traced border shares it to the last digit.
    if (!best || distance < best.distance) best = { segIdx, t, point: t === 1 ? b : [point.x, point.y], distance }
  }
  return best
}

export function dedupe(positions: readonly LngLat[]): LngLat[] {
  return positions.filter((position, i) => {
    const previous = positions[i - 1]
    return !previous || !samePos(previous, position)
  })
}

/** The vertices passed on the way from `from` to `to` in the path's own direction, round its end if need be. */
function verticesBetween({ vertices }: TracePath, from: PathProjection, to: PathProjection): LngLat[] {
  const ahead = to.segIdx > from.segIdx || (to.segIdx === from.segIdx && to.t >= from.t)
  if (ahead) return vertices.slice(from.segIdx + 1, to.segIdx + 1)
  return [...vertices.slice(from.segIdx + 1), ...vertices.slice(0, to.segIdx + 1)]
}

/** The stretch from `from` to `to`. A line has only one; on a ring `reversed` picks the other way round. */
export function extractSubPath(path: TracePath, from: PathProjection, to: PathProjection, reversed: boolean): LngLat[] {
  const backwards = path.closed ? reversed : (to.segIdx - from.segIdx || to.t - from.t) < 0
  const passed = backwards ? verticesBetween(path, to, from).reverse() : verticesBetween(path, from, to)
  return dedupe([from.point, ...passed, to.point])
}

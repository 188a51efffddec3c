import { consecutivePairs, type LngLat } from './draft'
import { degrees, EARTH_RADIUS_M, radians } from './sphere'
import { dedupe } from './trace'

/** A corner whose mitre would reach further than this many offsets is cut off. */
const MITRE_LIMIT = 4

/** On the ground: east and north. */
type Vector = [east: number, north: number]

/** The unit vector to the right of the way from `a` to `b`. A degree of longitude shrinks with the latitude. */
function rightNormal([a, b]: [LngLat, LngLat]): Vector {
  const east = (b[0] - a[0]) * Math.cos(radians((a[1] + b[1]) / 2))
  const north = b[1] - a[1]
  const length = Math.hypot(east, north)
  return [north / length, -east / length]
}

/** Where a vertex goes, in units of the offset: to the mitre's tip, or to both ends of a bevel. */
function cornerShifts(before: Vector | undefined, after: Vector | undefined): Vector[] {
  if (!before || !after) return [before, after].filter((normal) => normal !== undefined)
  const agreement = 1 + before[0] * after[0] + before[1] * after[1]
  // The mitre is sqrt(2 / agreement) long.
  if (agreement < 2 / MITRE_LIMIT ** 2) return [before, after]
  return [[(before[0] + after[0]) / agreement, (before[1] + after[1]) / agreement]]
}

/** The line moved sideways by `metres`: to the right of the direction of travel, or to the left when negative. */
export function offsetPath(positions: LngLat[], metres: number): LngLat[] {
  const line = dedupe(positions)
  if (line.length < 2 || metres === 0) return positions
  const normals = consecutivePairs(line).map(rightNormal)
  const reach = degrees(metres / EARTH_RADIUS_M)
  const moved = line.flatMap(([lng, lat], i) =>
    cornerShifts(normals[i - 1], normals[i]).map(
      ([east, north]): LngLat => [lng + (east * reach) / Math.cos(radians(lat)), lat + north * reach],
    ),
  )
  return moved.flat().every(Number.isFinite) ? moved : positions
}

import { angleOn, counterClockwise, DEGREES, pathDisplayCoords, pointOn } from './arcs'
import { type DraftPath, EPS, type LngLat } from './draft'

export type Direction = [dx: number, dy: number]
export type ArcStep = { via: LngLat; end: LngLat }

function unit(dx: number, dy: number): Direction | null {
  const length = Math.hypot(dx, dy)
  return length < EPS ? null : [dx / length, dy / length]
}

/** The direction in which the path arrives at its last vertex, measured in `plane`. */
export function incomingTangent(path: DraftPath, plane = DEGREES): Direction | null {
  const [before, last] = pathDisplayCoords(path, plane).slice(-2).map(plane.into)
  return before && last ? unit(last[0] - before[0], last[1] - before[1]) : null
}

/** The midpoint of the arc that leaves `start` along `direction` and reaches `end`; null when that is a straight line. */
export function tangentArcVia(start: LngLat, end: LngLat, direction: Direction): LngLat | null {
  const tangent = unit(...direction)
  if (!tangent) return null
  const [nx, ny] = [-tangent[1], tangent[0]]
  const [dx, dy] = [end[0] - start[0], end[1] - start[1]]
  const leftward = nx * dx + ny * dy
  if (Math.abs(leftward) < EPS) return null
  const signedRadius = (dx * dx + dy * dy) / (2 * leftward)
  const circle = { cx: start[0] + signedRadius * nx, cy: start[1] + signedRadius * ny, r: Math.abs(signedRadius) }
  const from = angleOn(circle, start)
  const ccw = counterClockwise(from, angleOn(circle, end))
  return pointOn(circle, from + (signedRadius > 0 ? ccw : ccw - 2 * Math.PI) / 2)
}

function cubicBezier(p0: LngLat, c1: LngLat, c2: LngLat, p3: LngLat, t: number): LngLat {
  const u = 1 - t
  const at = (k: 0 | 1) => u ** 3 * p0[k] + 3 * u * u * t * c1[k] + 3 * u * t * t * c2[k] + t ** 3 * p3[k]
  return [at(0), at(1)]
}

export function densifyBezier(p0: LngLat, c1: LngLat, c2: LngLat, p3: LngLat, steps = 32): LngLat[] {
  const n = Math.max(1, Math.floor(steps))
  return Array.from({ length: n + 1 }, (_, i) => cubicBezier(p0, c1, c2, p3, i / n))
}

/** Drafts know only circular arcs, so a Bézier curve becomes a chain of arcs through points on it. */
export function bezierArcSpline(p0: LngLat, c1: LngLat, c2: LngLat, p3: LngLat, arcCount = 8): ArcStep[] {
  const n = Math.max(1, Math.floor(arcCount))
  const sample = (i: number) => cubicBezier(p0, c1, c2, p3, i / (2 * n))
  return Array.from({ length: n }, (_, i) => ({ via: sample(2 * i + 1), end: sample(2 * i + 2) }))
}

import { closingVertex, consecutivePairs, type DraftPath, EPS, type LngLat } from './draft'
import { degrees, radians } from './sphere'

const TURN = 2 * Math.PI

export type Circle = { cx: number; cy: number; r: number }

/** Where an arc is a circle: from degrees into that plane, and back. */
export type ArcPlane = { into(position: LngLat): LngLat; back(point: LngLat): LngLat }

export const DEGREES: ArcPlane = { into: (position) => position, back: (point) => point }

/** Stands in for any projected CRS: like most of them, it keeps small circles round. */
const MERCATOR: ArcPlane = {
  into: ([lng, lat]) => [lng, degrees(Math.asinh(Math.tan(radians(lat))))],
  back: ([x, y]) => [x, degrees(Math.atan(Math.sinh(radians(y))))],
}

/** R takes a stored arc for a circle in the layer's own CRS. */
export const arcPlaneOf = ({ projected }: { projected: boolean }) => (projected ? MERCATOR : DEGREES)

/** The circle through three points; null when they lie on one line or two coincide. */
function circumcircle(a: LngLat, b: LngLat, c: LngLat): Circle | null {
  // Measured from a: the squares of whole coordinates would drown a small arc in rounding errors.
  const [bx, by, cx, cy] = [b[0] - a[0], b[1] - a[1], c[0] - a[0], c[1] - a[1]]
  const d = 2 * (bx * cy - by * cx)
  if (Math.abs(d) < EPS) return null
  const [b2, c2] = [bx * bx + by * by, cx * cx + cy * cy]
  const x = (b2 * cy - c2 * by) / d
  const y = (c2 * bx - b2 * cx) / d
  return { cx: a[0] + x, cy: a[1] + y, r: Math.hypot(x, y) }
}

export const angleOn = ({ cx, cy }: Circle, [x, y]: LngLat) => Math.atan2(y - cy, x - cx)

export const pointOn = ({ cx, cy, r }: Circle, angle: number): LngLat => [
  cx + r * Math.cos(angle),
  cy + r * Math.sin(angle),
]

/** The angle from `from` to `to` going counter-clockwise, in [0, 2π). */
export const counterClockwise = (from: number, to: number) => (((to - from) % TURN) + TURN) % TURN

/** The one definition of an arc's shape: the positions after `start`, the last exactly `end`. */
export function densifyArc(start: LngLat, via: LngLat, end: LngLat, plane = DEGREES, maxStepDegrees = 4): LngLat[] {
  const last: LngLat = [...end]
  const [a, b, c] = [plane.into(start), plane.into(via), plane.into(end)]
  const circle = circumcircle(a, b, c)
  if (!circle) return [last]
  const from = angleOn(circle, a)
  const ccw = counterClockwise(from, angleOn(circle, c))
  const sweep = counterClockwise(from, angleOn(circle, b)) <= ccw ? ccw : ccw - TURN
  const steps = Math.max(1, Math.ceil(Math.abs(sweep) / radians(maxStepDegrees)))
  const step = (i: number) => plane.back(pointOn(circle, from + (sweep * (i + 1)) / steps))
  return [...Array.from({ length: steps - 1 }, (_, i) => step(i)), last]
}

export function pathDisplayCoords({ vertices, segments }: DraftPath, plane = DEGREES): LngLat[] {
  const first = vertices[0]
  if (!first) return []
  const rest = consecutivePairs(vertices).flatMap(([start, end], i): LngLat[] => {
    const segment = segments[i] ?? 'line'
    return segment === 'line' ? [[...end]] : densifyArc(start, segment.via, end, plane)
  })
  return [[...first], ...rest]
}

export function pathCoords(path: DraftPath, close: boolean, plane = DEGREES): LngLat[] {
  const closing = close ? closingVertex(path) : null
  return closing ? [...pathDisplayCoords(path, plane), [...closing]] : pathDisplayCoords(path, plane)
}

import { closingVertex, consecutivePairs, type DraftPath, EPS, type LngLat } from './draft'

const TURN = 2 * Math.PI

export type Circle = { cx: number; cy: number; r: number }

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
export function densifyArc(start: LngLat, via: LngLat, end: LngLat, maxStepDegrees = 4): LngLat[] {
  const last: LngLat = [...end]
  const circle = circumcircle(start, via, end)
  if (!circle) return [last]
  const from = angleOn(circle, start)
  const ccw = counterClockwise(from, angleOn(circle, end))
  const sweep = counterClockwise(from, angleOn(circle, via)) <= ccw ? ccw : ccw - TURN
  const steps = Math.max(1, Math.ceil(Math.abs(sweep) / ((maxStepDegrees * Math.PI) / 180)))
  return [...Array.from({ length: steps - 1 }, (_, i) => pointOn(circle, from + (sweep * (i + 1)) / steps)), last]
}

export function pathDisplayCoords({ vertices, segments }: DraftPath): LngLat[] {
  const first = vertices[0]
  if (!first) return []
  const rest = consecutivePairs(vertices).flatMap(([start, end], i): LngLat[] => {
    const segment = segments[i] ?? 'line'
    return segment === 'line' ? [[...end]] : densifyArc(start, segment.via, end)
  })
  return [[...first], ...rest]
}

export function pathCoords(path: DraftPath, close: boolean): LngLat[] {
  const closing = close ? closingVertex(path) : null
  return closing ? [...pathDisplayCoords(path), [...closing]] : pathDisplayCoords(path)
}

import Flatbush from 'flatbush'
import { consecutivePairs, type LngLat } from './draft'
import { between, nearestFraction, type Pixel, pixelDistance } from './plane'
import { degrees, EARTH_RADIUS_M, radians } from './sphere'
import { dedupe } from './trace'

/** A corner whose mitre would reach further than this many offsets is cut off. */
const MITRE_LIMIT = 4
/** The share of the offset that a point may lack and still count as clear of the line. */
const SLACK = 0.005
/** Beside a longer run, one of fewer offsets than this is what is left of a loop. */
const SCRAP_LENGTH = 4

/** On the ground: east and north. */
type Vector = [east: number, north: number]
type Side = { normal: Vector; length: number }
/** A piece of the moved line. `bend`: how far the line has turned towards the offset's side since its start. */
type Piece = { from: LngLat; to: LngLat; bend: number }

/** The length from `a` to `b`, and the unit vector to its right. A degree of longitude shrinks with the latitude. */
function sideOf([a, b]: [LngLat, LngLat]): Side {
  const east = (b[0] - a[0]) * Math.cos(radians((a[1] + b[1]) / 2))
  const north = b[1] - a[1]
  const length = Math.hypot(east, north)
  return { normal: [north / length, -east / length], length }
}

/** Where a vertex goes, in units of the offset: to the mitre's tip, or to the ends of both its sides. */
function corner(before: Side, after: Side, reach: number): { shifts: [Vector, Vector?]; inward: number } {
  const [[ax, ay], [bx, by]] = [before.normal, after.normal]
  const inward = Math.sign(reach) * Math.atan2(ay * bx - ax * by, ax * bx + ay * by)
  const agreement = 1 + Math.cos(inward)
  // An outer mitre is sqrt(2 / agreement) long; an inner one shortens both sides, which must be long enough for it.
  const fits =
    inward > 0
      ? Math.abs(reach) * Math.tan(inward / 2) < Math.min(before.length, after.length) / 2
      : agreement >= 2 / MITRE_LIMIT ** 2
  return { inward, shifts: fits ? [[(ax + bx) / agreement, (ay + by) / agreement]] : [before.normal, after.normal] }
}

/** Every side moved by `reach` degrees of latitude. At an inner corner without a mitre they overlap, unjoined. */
function movedPieces(line: LngLat[], reach: number): Piece[] {
  const shifted = ([lng, lat]: LngLat, [east, north]: Vector): LngLat => [
    lng + (east * reach) / Math.cos(radians(lat)),
    lat + north * reach,
  ]
  const sides = consecutivePairs(line).map((ends) => ({ ...sideOf(ends), ends }))
  const pieces: Piece[] = []
  let bend = 0
  let start: LngLat | undefined
  for (const [i, side] of sides.entries()) {
    const { shifts, inward } = corner(side, sides[i + 1] ?? side, reach)
    const to = shifted(side.ends[1], shifts[0])
    pieces.push({ from: start ?? shifted(side.ends[0], side.normal), to, bend })
    start = shifts[1] ? shifted(side.ends[1], shifts[1]) : to
    if (shifts[1] && inward < 0) pieces.push({ from: to, to: start, bend: bend + inward / 2 })
    bend += inward
  }
  return pieces
}

const boxOf = ({ from: [ax, ay], to: [bx, by] }: Piece) =>
  [Math.min(ax, bx), Math.min(ay, by), Math.max(ax, bx), Math.max(ay, by)] as const

const along = ({ from, to }: Piece, t: number): LngLat => [
  from[0] + t * (to[0] - from[0]),
  from[1] + t * (to[1] - from[1]),
]

/** How far along `a` it crosses `b`; null when it doesn't. */
function crossing(a: Piece, b: Piece): number | null {
  const cross = (p: LngLat, q: LngLat, r: LngLat, s: LngLat) =>
    (q[0] - p[0]) * (s[1] - r[1]) - (q[1] - p[1]) * (s[0] - r[0])
  const area = cross(a.from, a.to, b.from, b.to)
  const [t, u] = [cross(a.from, b.from, b.from, b.to) / area, cross(a.from, b.from, a.from, a.to) / area]
  return t > 0 && t <= 1 && u >= 0 && u < 1 ? t : null
}

/**
 * Follows the pieces, and goes over to a later one wherever that closes the loop of an inner corner. A loop that
 * stays open, as near an end of the line, breaks the way into several runs.
 */
function withoutLoops(pieces: Piece[]): LngLat[][] {
  const index = new Flatbush(pieces.length)
  for (const piece of pieces) index.add(...boxOf(piece))
  index.finish()

  const runs: LngLat[][] = []
  let entry: LngLat | undefined
  for (let i = 0, whole = pieces[0]; whole; whole = pieces[i]) {
    const piece = { ...whole, from: entry ?? whole.from }
    const [exit] = index
      .search(...boxOf(piece), (later) => later > i)
      .flatMap((later) => {
        const other = pieces[later] ?? piece
        // A loop that the line itself makes turns the other way, or by more than half a turn.
        const t = other.bend > piece.bend && other.bend - piece.bend <= Math.PI ? crossing(piece, other) : null
        return t === null ? [] : { t, later }
      })
      .sort((a, b) => a.t - b.t)
    entry = exit && along(piece, exit.t)
    if (runs.at(-1)?.at(-1) !== piece.from) runs.push([piece.from])
    runs.at(-1)?.push(entry ?? piece.to)
    i = exit?.later ?? i + 1
  }
  return runs
}

/** In degrees of latitude. */
function distanceFrom(line: LngLat[], [lng, lat]: LngLat): number {
  const origin = { x: 0, y: 0 }
  const local = ([x, y]: LngLat): Pixel => ({ x: (x - lng) * Math.cos(radians(lat)), y: y - lat })
  return consecutivePairs(line.map(local)).reduce(
    (least, [a, b]) => Math.min(least, pixelDistance(origin, between(a, b, nearestFraction(origin, a, b)))),
    Infinity,
  )
}

/** The path from where it is first clear. */
function fromFirstClear(path: LngLat[], isClear: (position: LngLat) => boolean): LngLat[] {
  const first = path.findIndex(isClear)
  const [from, to] = [path[first - 1], path[first]]
  if (!from || !to) return to ? path : []
  let [near, clear] = [0, 1]
  while (clear - near > 1e-6) {
    const middle = (near + clear) / 2
    if (isClear(along({ from, to, bend: 0 }, middle))) clear = middle
    else near = middle
  }
  return [along({ from, to, bend: 0 }, clear), ...path.slice(first)]
}

/**
 * The line moved sideways by `metres`: to the right of the direction of travel, or to the left when negative. Empty
 * when that side has no room for it.
 */
export function offsetPath(positions: LngLat[], metres: number): LngLat[] {
  const line = dedupe(positions)
  if (line.length < 2 || metres === 0) return positions
  const reach = degrees(metres / EARTH_RADIUS_M)
  const pieces = movedPieces(line, reach)
  if (!pieces.flatMap(boxOf).every(Number.isFinite)) return positions
  const isClear = (position: LngLat) => distanceFrom(line, position) >= Math.abs(reach) * (1 - SLACK)
  const runs = withoutLoops(pieces).map((run) => {
    const path = fromFirstClear(fromFirstClear(run, isClear).toReversed(), isClear).toReversed()
    return { path, length: consecutivePairs(path).reduce((sum, ends) => sum + sideOf(ends).length, 0) }
  })
  const longest = runs.reduce((most, { length }) => Math.max(most, length), 0)
  const least = Math.min(longest, SCRAP_LENGTH * Math.abs(reach))
  return dedupe(runs.flatMap(({ path, length }) => (length >= least ? path : [])))
}

/*
 * Builds a rectangle or circle from two positions, and thins a path to fewer vertices. The work is
 * plane geometry on projected pixels; the two shapes are then unprojected, while the thinning
 * picks from the positions it was given. Rings come back open, without a repeated first vertex.
 */
import type { LngLat } from './draft'
import { type Pixel, type Projection, pixelDistance } from './plane'

// These shapes are built in pixels, so that they look right on screen at any latitude and rotation.

export function rectangleCorners(a: LngLat, b: LngLat, square: boolean, view: Projection): LngLat[] {
  const [from, to] = [view.project(a), view.project(b)]
  const side = Math.max(Math.abs(to.x - from.x), Math.abs(to.y - from.y))
  // For a square both axes take the longer side but keep their own direction: deltas of 30 and -50
  // become 50 and -50. A delta of 0 counts as positive.
  const reach = (delta: number) => (square ? (delta < 0 ? -side : side) : delta)
  const far = { x: from.x + reach(to.x - from.x), y: from.y + reach(to.y - from.y) }
  return [from, { x: far.x, y: from.y }, far, { x: from.x, y: far.y }].map((corner) => view.unproject(corner))
}

export function circleVertices(center: LngLat, edge: LngLat, view: Projection, segments = 64): LngLat[] {
  const middle = view.project(center)
  const radius = pixelDistance(middle, view.project(edge))
  if (radius === 0) return []
  return Array.from({ length: segments }, (_, i) => {
    const angle = (i / segments) * 2 * Math.PI
    return view.unproject({ x: middle.x + radius * Math.cos(angle), y: middle.y + radius * Math.sin(angle) })
  })
}

function distanceToLine(p: Pixel, a: Pixel, b: Pixel): number {
  const length = pixelDistance(a, b)
  if (length === 0) return pixelDistance(p, a)
  // Twice the triangle's area over its base gives the distance to the endless line through `a` and
  // `b`, not to the stretch between them.
  return Math.abs((b.x - a.x) * (a.y - p.y) - (a.x - p.x) * (b.y - a.y)) / length
}

/** Douglas-Peucker. */
export function simplifyPathPx(positions: readonly LngLat[], view: Projection, tolerance = 2): LngLat[] {
  const pixels = positions.map((position) => view.project(position))
  const kept = new Set([0, positions.length - 1])
  const ranges: [number, number][] = [[0, positions.length - 1]]
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [start, end] = range
    const [a, b] = [pixels[start], pixels[end]]
    // An empty path starts with the range 0 to -1, which has no pixels at its ends, so the result
    // stays empty.
    if (!a || !b) continue
    const distances = pixels.slice(start + 1, end).map((pixel) => distanceToLine(pixel, a, b))
    const largest = distances.reduce((most, distance) => Math.max(most, distance), 0)
    if (largest <= tolerance) continue
    const farthest = start + 1 + distances.indexOf(largest)
    kept.add(farthest)
    ranges.push([start, farthest], [farthest, end])
  }
  return positions.filter((_, i) => kept.has(i))
}

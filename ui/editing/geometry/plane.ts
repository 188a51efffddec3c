import type { LngLat } from './draft'

export type Pixel = { x: number; y: number }

/** The map's current view: between degrees and pixels of its canvas. */
export type Projection = { project: (position: LngLat) => Pixel; unproject: (pixel: Pixel) => LngLat }

export const pixelDistance = (a: Pixel, b: Pixel) => Math.hypot(a.x - b.x, a.y - b.y)

/** How far along the segment from `a` to `b` its point nearest to `p` lies, from 0 to 1. */
export function nearestFraction(p: Pixel, a: Pixel, b: Pixel): number {
  const [dx, dy] = [b.x - a.x, b.y - a.y]
  const lengthSquared = dx * dx + dy * dy
  if (lengthSquared === 0) return 0
  return Math.max(0, Math.min(1, ((p.x - a.x) * dx + (p.y - a.y) * dy) / lengthSquared))
}

export const between = (a: Pixel, b: Pixel, t: number): Pixel => ({
  x: a.x + t * (b.x - a.x),
  y: a.y + t * (b.y - a.y),
})

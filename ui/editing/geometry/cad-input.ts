/*
 * Turns typed text into a position, trying the distance and angle form first and plain coordinates
 * second.
 */
import type { LngLat } from './draft'
import { destination } from './sphere'

export type CadResult = { position: LngLat; relative: boolean }

/**
 * The letter must follow a space or start the text, so "d100a45" yields no angle and is refused.
 */
const DISTANCE = /(?:^|\s)d\s*(-?\d+(?:\.\d+)?)/i
const ANGLE = /(?:^|\s)a\s*(-?\d+(?:\.\d+)?)/i

/** Reads "lng, lat", or "d100 a45": metres and degrees from north, measured from the last vertex. */
export function parseCadInput(text: string, lastVertex: LngLat | null): CadResult | null {
  const distance = DISTANCE.exec(text)?.[1]
  const angle = ANGLE.exec(text)?.[1]
  if (distance || angle) {
    if (!distance || !angle || !lastVertex || Number(distance) < 0) return null
    return { position: destination(lastVertex, Number(distance), Number(angle)), relative: true }
  }
  const [lng, lat, ...more] = text
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number.parseFloat)
  if (lng === undefined || lat === undefined || more.length > 0) return null
  // Text such as "x y" parses to NaN, which fails both comparisons.
  return Math.abs(lng) <= 180 && Math.abs(lat) <= 90 ? { position: [lng, lat], relative: false } : null
}

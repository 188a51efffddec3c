import type { LngLat } from './draft'

export const EARTH_RADIUS_M = 6371008.8

export const radians = (degrees: number) => (degrees * Math.PI) / 180
export const degrees = (radians: number) => (radians * 180) / Math.PI

/** Where the great circle from `start` along `bearing` (degrees clockwise from north) is after `metres`. */
export function destination(start: LngLat, metres: number, bearing: number): LngLat {
  const [lat, course, arc] = [radians(start[1]), radians(bearing), metres / EARTH_RADIUS_M]
  const sinEnd = Math.sin(lat) * Math.cos(arc) + Math.cos(lat) * Math.sin(arc) * Math.cos(course)
  const eastward = Math.atan2(Math.sin(course) * Math.sin(arc) * Math.cos(lat), Math.cos(arc) - Math.sin(lat) * sinEnd)
  return [start[0] + degrees(eastward), degrees(Math.asin(Math.max(-1, Math.min(1, sinEnd))))]
}

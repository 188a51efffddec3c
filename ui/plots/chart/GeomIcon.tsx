/*
 * Draws a small picture for each geom, in the current text colour, on a shared grid of 32 by 22
 * units.
 */
import type { ReactNode } from 'react'
import type { GeomType } from './geoms'

const SOLID = { fill: 'currentColor', stroke: 'none' }
/**
 * Sets no stroke, so a shape keeps the outline it inherits from the `svg` unless it turns that off
 * itself, as in `area` and `smooth`.
 */
const TINT = { fill: 'currentColor', fillOpacity: 0.22 }

/**
 * The `Record` type demands a picture for each geom. In `point` the strokes have no length (`h0`);
 * the round caps inherited from the `svg` turn them into dots 4 units wide.
 */
const PICTURES: Record<GeomType, ReactNode> = {
  point: <path d="M5 17h0M11 11h0M16 14h0M21 7h0M27 4h0" strokeWidth={4} />,
  line: <path d="M3 18l7-8 6 4 6-7 7-3" />,
  bar: <path {...SOLID} d="M4 20V10h6v10zM13 20V3h6v17zM22 20v-7h6v7z" />,
  col: <path {...SOLID} d="M3 20v-6h5v6zM10 20V7h5v13zM17 20v-9h5v9zM24 20V3h5v17z" />,
  histogram: <path {...SOLID} d="M3.5 20v-5h5V8h5V2h5v7h5v7h5v4z" />,
  boxplot: <path d="M10 7h12v8H10zM10 11h12M16 7V2M13 2h6M16 15v5M13 20h6" />,
  density: <path {...TINT} d="M2 19c8 0 9-16 14-16s6 16 14 16" />,
  violin: <path {...TINT} d="M16 2c0 6 7 7 7 12 0 3-5 4-7 6-2-2-7-3-7-6 0-5 7-6 7-12z" />,
  area: (
    <>
      <path {...TINT} stroke="none" d="M3 20v-5l8-8 7 5 11-8v16z" />
      <path d="M3 15l8-8 7 5 11-8" />
    </>
  ),
  smooth: (
    <>
      <path {...TINT} stroke="none" d="M3 13C14 14 17 2 29 1v8C17 8 14 20 3 21z" />
      <path d="M3 17C14 17 17 5 29 5" />
    </>
  ),
}

export function GeomIcon({ geom, small }: { geom: GeomType; small?: boolean }) {
  return (
    <svg
      aria-hidden="true"
      viewBox="0 0 32 22"
      className={small ? 'w-5 flex-none' : 'w-8 flex-none'}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {PICTURES[geom]}
    </svg>
  )
}

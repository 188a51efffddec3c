/*
 * Builds a CSS cursor for each kind of snap as inline SVG, once when the module loads, so no image
 * has to be fetched.
 */
import type { SnapKind } from '@/core/stores/spatial-settings'
import { shapePath } from '@/styling/point-shapes'

/** White over black, so that it shows on light and dark maps. */
function cursor(path: string): string {
  const stroke = (color: string, width: number) => `<path d="${path}" stroke="${color}" stroke-width="${width}"/>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" fill="none">${stroke('black', 3.5)}${stroke('white', 2)}</svg>`
  // The hotspot 12 12 is the middle of the 24-pixel box; crosshair is the fallback that CSS
  // requires.
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}") 12 12, crosshair`
}

export const SNAP_CURSORS: Record<SnapKind, string> = {
  vertex: cursor(shapePath('circle', 12, 12, 8)),
  edge: cursor(shapePath('square', 12, 12, 8)),
  midpoint: cursor(shapePath('triangle', 12, 12, 10)),
  intersection: cursor('M4 4L20 20M20 4L4 20'),
}

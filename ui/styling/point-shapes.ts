/*
 * Turns a shape's name, centre and radius into closed path data. Each outline stays within the
 * square that reaches r from the centre on every side.
 */
import type { PointShape } from '@/layers/styles'

export const POINT_SHAPES: readonly PointShape[] = ['circle', 'square', 'triangle', 'cross', 'diamond']

/** A shape's outline as path data, for an SVG `path` or a canvas `Path2D`. */
export function shapePath(shape: PointShape, cx: number, cy: number, r: number): string {
  const [left, right, top, bottom] = [cx - r, cx + r, cy - r, cy + r]
  switch (shape) {
    case 'square':
      return `M${left} ${top}H${right}V${bottom}H${left}Z`
    case 'triangle':
      return `M${cx} ${top}L${right} ${bottom}H${left}Z`
    case 'diamond':
      return `M${cx} ${top}L${right} ${cy}L${cx} ${bottom}L${left} ${cy}Z`
    case 'cross': {
      // The arms are 0.7 r wide: with cx 10 and r 10 the upright one runs from 6.5 to 13.5.
      const t = 0.35 * r
      const upperHalf = `M${left} ${cy - t}H${cx - t}V${top}H${cx + t}V${cy - t}H${right}`
      return `${upperHalf}V${cy + t}H${cx + t}V${bottom}H${cx - t}V${cy + t}H${left}Z`
    }
    // An arc that ends where it starts draws nothing, so the circle is two half circles.
    default:
      return `M${left} ${cy}A${r} ${r} 0 0 1 ${right} ${cy}A${r} ${r} 0 0 1 ${left} ${cy}Z`
  }
}

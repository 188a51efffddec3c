/**
 * Names the sides of a margin once; the record type is derived from that list.
 */
export const SIDES = ['Top', 'Right', 'Bottom', 'Left'] as const

export type Margins = Record<(typeof SIDES)[number], number>

export const uniformMargins = (margin: number): Margins => ({
  Top: margin,
  Right: margin,
  Bottom: margin,
  Left: margin,
})

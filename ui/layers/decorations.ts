/** The settings of what is drawn over the map's corners: the legend and the north arrow. */
import type { CornerPlacement } from '@/core/controls/corner'

/**
 * Extends the corner placement, as the north arrow's settings do, so overlayStyle can place either
 * of them.
 */
export type LegendSettings = CornerPlacement & {
  title: string
  showTitle: boolean
  titleSize: number
  bgColor: string
  bgOpacity: number
  showBorder: boolean
  borderColor: string
  borderWidth: number
  borderRadius: number
  itemFontSize: number
  maxCategories: number
  catColumns: 1 | 2
  maxWidth: number
  maxHeight: number
}

export type NorthArrowStyle = 'split' | 'simple' | 'open' | 'dot' | 'compass'

export type NorthArrowSettings = CornerPlacement & {
  style: NorthArrowStyle
  size: number
  primaryColor: string
  secondaryColor: string
  showLabel: boolean
  labelColor: string
  /** In units of the drawing, so the letter grows with the arrow. */
  labelSize: number
  opacity: number
}

/**
 * Typed in full, so a setting added to the type won't compile until it has a default here.
 */
export const DEFAULT_LEGEND_SETTINGS: LegendSettings = {
  position: 'bottom-left',
  offsetX: 16,
  offsetY: 16,
  title: 'Legend',
  showTitle: true,
  titleSize: 11,
  bgColor: '#161b22',
  bgOpacity: 0.95,
  showBorder: true,
  borderColor: '#21262d',
  borderWidth: 1,
  borderRadius: 8,
  itemFontSize: 11,
  maxCategories: 8,
  catColumns: 1,
  maxWidth: 220,
  maxHeight: 288,
}

/**
 * Starts in the corner diagonally opposite the legend's, so the two don't begin on top of each
 * other.
 */
export const DEFAULT_NORTH_ARROW_SETTINGS: NorthArrowSettings = {
  style: 'split',
  position: 'top-right',
  offsetX: 16,
  offsetY: 16,
  size: 22,
  primaryColor: '#e6edf3',
  secondaryColor: '#0f1117',
  showLabel: true,
  labelColor: '#8b949e',
  labelSize: 9,
  opacity: 1,
}

/**
 * Offsets count inward from the chosen corner: "bottom-left" with 16 and 16 gives bottom: 16 and
 * left: 16. Just one edge of each pair is set, which leaves width and height to the content. `as
 * const` keeps "absolute" a literal, as style types demand, instead of a plain string.
 */
export function overlayStyle({ position, offsetX, offsetY }: CornerPlacement) {
  return {
    position: 'absolute',
    zIndex: 10,
    [position.includes('top') ? 'top' : 'bottom']: offsetY,
    [position.includes('left') ? 'left' : 'right']: offsetX,
  } as const
}

/*
 * Draws the north arrow over the map in the chosen style and turns it against the map's bearing.
 * The shapes are kept apart from the component, so that the settings dialog can draw the same
 * arrows as previews. Both use one coordinate system, 24 units wide with the tip at the top.
 */
import type { ReactNode } from 'react'
import { type NorthArrowStyle, overlayStyle } from '@/layers/decorations'
import { useSpatialStore } from '@/layers/spatial-store'

/**
 * Tip, right foot, notch and left foot, in this order.
 */
const DART = '12,3 19,30 12,22 5,30'

/** A light hairline, without which the dark parts vanish on a dark map. */
const RIM = 'drop-shadow(0 0 0.8px white) drop-shadow(0 0 0.8px white)'

/**
 * Shapes end at about 32 units down, which leaves the rest of the drawing for the letter. The
 * record is partial, so a style without an entry draws an empty group.
 */
const BODIES: Partial<Record<NorthArrowStyle, (primary: string, secondary: string) => ReactNode>> = {
  // The halves meet along the middle line, and the unfilled outline on top frames both in the
  // secondary colour.
  split: (primary, secondary) => (
    <>
      <polygon points="12,3 19,30 12,23" fill={primary} />
      <polygon points="12,3 5,30 12,23" fill={secondary} />
      <polygon points="12,3 19,30 12,23 5,30" fill="none" stroke={secondary} strokeWidth={0.75} />
    </>
  ),
  simple: (_, secondary) => <polygon points={DART} fill={secondary} />,
  open: (_, secondary) => (
    <g fill="none" stroke={secondary}>
      <polygon points={DART} strokeWidth={1.5} />
      <line x1={12} y1={3} x2={12} y2={22} strokeWidth={0.75} />
    </g>
  ),
  // The ring sets its own `fill` to none, or it would take the group's and hide the small disc's
  // edge.
  dot: (_, secondary) => (
    <g fill={secondary}>
      <polygon points="12,2 18,22 12,17 6,22" />
      <circle cx={12} cy={26} r={4} fill="none" stroke={secondary} strokeWidth={1.5} />
      <circle cx={12} cy={26} r={1.5} />
    </g>
  ),
  // Only the upper point has the primary colour, which marks north; the rest take the group's.
  compass: (primary, secondary) => (
    <g fill={secondary}>
      <polygon points="12,2 14,18 12,14 10,18" fill={primary} />
      <polygon points="12,32 14,16 12,20 10,16" />
      <polygon points="22,17 14,15 16,17 14,19" />
      <polygon points="2,17 10,15 8,17 10,19" />
      <circle cx={12} cy={17} r={1.5} />
    </g>
  ),
}

/** The shapes of one style in a drawing 24 wide and 44 high. */
export function renderArrowBody(style: NorthArrowStyle, primary: string, secondary: string): ReactNode {
  return <g strokeLinejoin="round">{BODIES[style]?.(primary, secondary)}</g>
}

export function NorthArrow() {
  const settings = useSpatialStore((spatial) => spatial.northArrowSettings)
  // Selecting just the number means that panning and zooming don't draw the arrow again.
  const bearing = useSpatialStore((spatial) => spatial.viewState.bearing ?? 0)
  const { style, size, primaryColor, secondaryColor, showLabel, labelColor, labelSize, opacity } = settings
  // The height keeps the ratio of the drawing, so a size of 30 gives 55. With east up, a bearing
  // of 90, the arrow turns by -90 degrees and points left, where north then lies.
  return (
    <svg
      role="img"
      aria-label="North arrow"
      viewBox="0 0 24 44"
      width={size}
      height={Math.round((size * 44) / 24)}
      className="pointer-events-none"
      style={{ ...overlayStyle(settings), opacity, transform: `rotate(${-bearing}deg)` }}
    >
      <g style={{ filter: RIM }}>{renderArrowBody(style, primaryColor, secondaryColor)}</g>
      {showLabel && (
        <text
          x={12}
          y={42}
          textAnchor="middle"
          fontSize={labelSize}
          fontWeight={600}
          fontFamily="system-ui, sans-serif"
          fill={labelColor}
        >
          N
        </text>
      )}
    </svg>
  )
}

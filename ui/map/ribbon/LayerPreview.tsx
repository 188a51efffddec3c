/*
 * Draws a layer's style as a small SVG, 32 by 18 units. Rasters show stripes or a gradient
 * according to their mode; vector layers take their drawn symbology and pick a point, line or
 * polygon drawing by geometry family. The vector drawings scale map sizes down and cap them, so
 * that a heavy style still fits, and put the halo first because SVG paints later shapes on top.
 */
import { useId } from 'react'
import { drawnFamily } from '@/layers/families'
import type { LayerSymbology, LineDash, RasterLayerInfo } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { RGB_STRIPES, rampColors } from '@/styling/colors'
import { drawnSymbology } from '@/styling/drawn-colors'
import { shapePath } from '@/styling/point-shapes'
import { rasterCategories } from '@/styling/raster-symbology'

/**
 * A line style without an entry gives undefined, which leaves the dash attribute out and draws a
 * solid line.
 */
const DASH_PREVIEW: Partial<Record<LineDash, string>> = { dashed: '5 2.5', dotted: '1.5 2.5' }
/**
 * The swatch is centred in the drawing: 4 units free on the left and right, 3 above and below,
 * with its middle at y = 9, where the line runs too.
 */
const SWATCH = { x: 4, y: 3, width: 24, height: 12 }
const STROKE = { x1: 3, y1: 9, x2: 29, y2: 9 }

/** `blur` is the filter for the halo, and is given only when there is one. */
type VectorProps = { sym: LayerSymbology; blur: string | null }

function PointPreview({ sym, blur }: VectorProps) {
  // A point size of 10 gives a radius of 5.5; from about 14.3 on the radius stays at 7.
  const r = Math.min(7, 2 + 0.35 * sym.pointSize)
  // The halo reaches beyond the shape by half its strength, at most 5: strength 4 adds 2 units.
  const glow = r + Math.min(0.5 * sym.haloStrength, 5)
  const strokeWidth = Math.min(3, 0.7 * sym.borderWidth)
  return (
    <>
      {blur && <circle cx={16} cy={9} r={glow} fill={sym.haloColor} opacity={0.55} filter={blur} />}
      <path
        d={shapePath(sym.pointShape, 16, 9, r)}
        fill={sym.fillColor}
        stroke={sym.borderColor}
        strokeWidth={strokeWidth}
      />
    </>
  )
}

function LinePreview({ sym, blur }: VectorProps) {
  // A line width of 5 is drawn 3 wide, and 10 or more is drawn 6 wide. The coloured line below is
  // at least 1 wide, so a thin one stays visible.
  const width = Math.min(6, 0.6 * sym.lineWidth)
  const glow = width + Math.min(0.5 * sym.haloStrength, 5)
  return (
    <>
      {blur && <line {...STROKE} stroke={sym.haloColor} strokeWidth={glow} opacity={0.5} filter={blur} />}
      {sym.borderWidth > 0 && <line {...STROKE} stroke={sym.borderColor} strokeWidth={width + 0.8 * sym.borderWidth} />}
      <line
        {...STROKE}
        stroke={sym.fillColor}
        strokeWidth={Math.max(1, width)}
        strokeDasharray={DASH_PREVIEW[sym.lineDash]}
        strokeLinecap="round"
      />
    </>
  )
}

function PolygonPreview({ sym, blur }: VectorProps) {
  const border = Math.min(4, 0.9 * sym.borderWidth)
  // The halo is a wider stroke on the same outline as the border, so it shows on both sides of it,
  // though the fill drawn later covers the inner part.
  const glow = border + Math.min(0.6 * sym.haloStrength, 6)
  return (
    <>
      {blur && <rect {...SWATCH} fill="none" stroke={sym.haloColor} strokeWidth={glow} opacity={0.5} filter={blur} />}
      <rect
        {...SWATCH}
        fill={sym.fillColor}
        fillOpacity={sym.fillOpacity}
        stroke={sym.borderColor}
        strokeWidth={border}
      />
    </>
  )
}

const VECTOR_PREVIEWS = { point: PointPreview, line: LinePreview, polygon: PolygonPreview }

function VectorPreview({ layer }: { layer: SpatialLayer }) {
  // Filter ids are looked up across the whole page, and the list shows many previews at once, so
  // each needs its own.
  const id = useId()
  const sym = drawnSymbology(layer)
  const Preview = VECTOR_PREVIEWS[drawnFamily(layer.geometryType)]
  return (
    <>
      {/* In the drawing's units: a level line has no height for a region in per cent to refer to. */}
      <filter id={id} filterUnits="userSpaceOnUse" x={-16} y={-16} width={64} height={50}>
        <feGaussianBlur stdDeviation={2} />
      </filter>
      <Preview sym={sym} blur={sym.haloStrength > 0 ? `url(#${id})` : null} />
    </>
  )
}

function Stripes({ colors }: { colors: readonly string[] }) {
  // Three colours give stripes 8 wide at x = 4, 12 and 20. Their x and width come after the spread
  // so that they override the swatch's own.
  const width = SWATCH.width / colors.length
  return colors.map((color, i) => <rect key={i} {...SWATCH} x={SWATCH.x + i * width} width={width} fill={color} />)
}

/**
 * Spaces the colours evenly from 0 to 1: five of them stop at 0, 0.25, 0.5, 0.75 and 1.
 */
function Gradient({ colors }: { colors: readonly string[] }) {
  const id = useId()
  return (
    <>
      <linearGradient id={id}>
        {colors.map((color, i) => (
          <stop key={i} offset={i / (colors.length - 1)} stopColor={color} />
        ))}
      </linearGradient>
      <rect {...SWATCH} fill={`url(#${id})`} />
    </>
  )
}

function RasterPreview({ raster }: { raster: RasterLayerInfo }) {
  const { mode, ramp, invertRamp } = raster.symbology
  // At most four categories are shown, which keeps each stripe at least 6 units wide.
  const firstCategories = rasterCategories(raster).slice(0, 4)
  return (
    <>
      {mode === 'rgb' && <Stripes colors={RGB_STRIPES} />}
      {mode === 'categorical' && <Stripes colors={firstCategories.map(({ color }) => color)} />}
      {mode === 'singleband' && <Gradient colors={rampColors(ramp, invertRamp)} />}
      <rect {...SWATCH} fill="none" stroke="#21262d" />
    </>
  )
}

/** A small drawing of how a layer is styled, in its fixed colours. */
export function LayerPreview({ layer }: { layer: SpatialLayer }) {
  return (
    <svg aria-hidden viewBox="0 0 32 18" className="h-4.5! w-8! flex-none overflow-visible">
      {layer.raster ? <RasterPreview raster={layer.raster} /> : <VectorPreview layer={layer} />}
    </svg>
  )
}

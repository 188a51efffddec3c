/*
 * Shows the figures of a raster layer's active band and, unless the layer is drawn by category,
 * its histogram. The figures come with the layer info and appear at once, while the histogram is
 * asked of R separately and drawn when the reply arrives. For a single band, the ends of the
 * stretch range are marked on the histogram. A change of layer or band sends a new request and
 * drops the reply to the old one.
 */
import { useEffect, useState } from 'react'
import { rClient } from '@/core/r/client'
import type { RasterHistogram } from '@/core/r/protocol'
import type { RasterLayerInfo } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { activeBand } from './raster-symbology'
import { shortNumber } from './short-number'

/**
 * Units of the viewBox, not screen pixels. The tallest bar stops 4 units short of the top.
 */
const [WIDTH, HEIGHT, TALLEST_BAR] = [336, 64, 60]

function Histogram({ breaks, counts, markers }: RasterHistogram & { markers: readonly number[] }) {
  const [start, end] = [breaks[0], breaks.at(-1)]
  // Without a bar or two breaks there is no scale to draw on.
  if (counts.length === 0 || breaks.length < 2 || start === undefined || end === undefined) return null
  const pitch = WIDTH / counts.length
  // At least 1, so that counts that are all zero give flat bars and not a division by zero.
  const largest = Math.max(1, ...counts)
  // Places a value linearly between the first and last break and holds it inside the drawing. With
  // breaks from 0 to 200, 50 lands at 84, and 250 would give 420 but stops at 336. If both ends
  // are equal, the divisor becomes 1.
  const xOf = (value: number) => Math.min(WIDTH, Math.max(0, ((value - start) / (end - start || 1)) * WIDTH))
  return (
    <svg role="img" aria-label="Histogram" viewBox={`0 0 ${WIDTH} ${HEIGHT}`} className="size-full overflow-visible">
      <g className="fill-muted/60">
        {counts.map((count, i) => {
          const height = (count / largest) * TALLEST_BAR
          return (
            <rect key={i} x={i * pitch + 0.5} y={HEIGHT - height} width={Math.max(0.5, pitch - 1)} height={height} />
          )
        })}
      </g>
      {markers.map(xOf).map((x, i) => (
        <line key={i} x1={x} x2={x} y2={HEIGHT} strokeWidth={1.5} className="stroke-accent" />
      ))}
    </svg>
  )
}

/** The last histogram received. It is only for guidance, so a failure is not reported. */
function useHistogram({ name, envName }: SpatialLayer, band: number): RasterHistogram | null {
  const [histogram, setHistogram] = useState<RasterHistogram | null>(null)
  useEffect(() => {
    let isWanted = true
    // An unsuccessful reply leaves the earlier histogram in place, and the empty handler keeps a
    // rejected promise from surfacing as unhandled.
    rClient.rasterHistogram(name, envName, band).then(
      (reply) => isWanted && reply.success && setHistogram(reply),
      () => {},
    )
    // Replies may arrive out of order. Without this flag, a slow one for the previous band could
    // replace the histogram of the current band.
    return () => {
      isWanted = false
    }
  }, [name, envName, band])
  return histogram
}

/** The figures and the histogram of the band that is drawn, or of the red one. */
export function BandStatistics({ layer, info }: { layer: SpatialLayer; info: RasterLayerInfo }) {
  const { meta, symbology, stretchRange } = info
  const band = activeBand(info)
  // Hooks must run on each render, so this comes before the early return and falls back to band 1
  // when none is active.
  const histogram = useHistogram(layer, band?.index ?? 1)
  if (!band) return null

  const figures = { min: band.min, max: band.max, μ: band.mean, σ: band.sd }
  // Slicing instead of indexing yields no marker for an empty range, where an index would pass
  // undefined on to the scale.
  const markers =
    symbology.mode === 'singleband' ? [...stretchRange.lo.slice(0, 1), ...stretchRange.hi.slice(0, 1)] : []
  return (
    <figure aria-label="Band statistics" className="flex flex-col gap-1 rounded-md border bg-canvas px-3 py-2">
      <figcaption className="flex justify-between gap-3">
        <span className="truncate font-medium" title={band.name}>
          {band.name}
        </span>
        <span className="flex-none text-2xs/4.5 text-muted">
          {meta.dtype}
          {meta.approx && ' · sampled'}
        </span>
      </figcaption>
      <div className="flex select-text flex-wrap justify-between gap-x-3 text-2xs tabular-nums">
        {Object.entries(figures).map(([name, value]) => (
          <span key={name}>
            <span className="text-muted">{name}</span> {shortNumber(value)}
          </span>
        ))}
      </div>
      {/* Its room is kept from the start, so that the controls below don't move when it arrives. */}
      {symbology.mode !== 'categorical' && (
        <div className="mt-1" style={{ aspectRatio: WIDTH / HEIGHT }}>
          {histogram && <Histogram breaks={histogram.breaks} counts={histogram.counts} markers={markers} />}
        </div>
      )}
    </figure>
  )
}

/** From the export panel's choice to an estimate and to the options of the provider's code. */
import type { Bbox } from '@/core/r/protocol'
import type { DownloadOptions, ImageExportInfo } from './contract'
import { exportView } from './view-box'

export type ImageChoice = { extent: 'view' | 'full'; size: number; time: string }

export const DEFAULT_IMAGE_CHOICE: ImageChoice = { extent: 'view', size: 2048, time: '' }

export const IMAGE_SIZE_CHOICES = [1024, 2048, 4096, 8192, 16384]
export const MIN_IMAGE_SIZE = 64

/** The requests that a reader allows itself unless told otherwise. */
export const DEFAULT_MAX_TILES = 64

const METERS_PER_DEGREE = 111_320
/**
 * Bytes for one band of one pixel. Types not listed, F32 among them, count as 4 in the estimate,
 * and so does a missing type.
 */
const PIXEL_BYTES: Record<string, number> = { U1: 1, U2: 1, U4: 1, U8: 1, S8: 1, U16: 2, S16: 2, F64: 8, D64: 8 }

export type ImageEstimate = { pxW: number; pxH: number; chunks: number; megabytes: number; metersPerPx?: number }

/**
 * Zero and NaN, which an emptied number box can yield, give the default of 2048. Otherwise 10 is
 * raised to 64 and 100.7 is cut to 100; there is no upper limit.
 */
export const typedImageSize = (typed: number): number =>
  typed ? Math.max(MIN_IMAGE_SIZE, Math.floor(typed)) : DEFAULT_IMAGE_CHOICE.size

/** Null leaves it to the reader, which takes the service's full extent. */
export function exportBox(info: ImageExportInfo, choice: ImageChoice, view: Bbox | null): Bbox | null {
  // With no view to go by, the choice "view" also ends at the service's extent.
  return choice.extent === 'view' && view ? exportView(view, info.extent4326) : (info.extent4326 ?? null)
}

export function estimateImageExport(
  box: Bbox | null,
  size: number,
  { bandCount, pixelType = '', chunkPx }: Pick<ImageExportInfo, 'bandCount' | 'pixelType' | 'chunkPx'>,
): ImageEstimate | undefined {
  if (!box) return undefined
  const [west, south, east, north] = box
  const [width, height] = [east - west, north - south]
  // Written as a negated test so that NaN is turned away along with empty and reversed boxes.
  if (!(width > 0 && height > 0)) return undefined
  // The longer side gets `size` and the other its share: 10 by 5 degrees at 8192 give 8192 and
  // 4096. A very thin box still gets one pixel.
  const pixels = (side: number) => Math.max(1, Math.round((size * side) / Math.max(width, height)))
  const [pxW, pxH] = [pixels(width), pixels(height)]
  // A degree of longitude shrinks with the cosine of the latitude, taken here at the middle of the
  // box. Ten degrees around 42.5° are about 821 km, which over 8192 pixels is 100 m each.
  const groundWidth = width * METERS_PER_DEGREE * Math.cos(((south + north) / 2) * (Math.PI / 180))
  return {
    pxW,
    pxH,
    chunks: Math.ceil(pxW / chunkPx) * Math.ceil(pxH / chunkPx),
    megabytes: (pxW * pxH * bandCount * (PIXEL_BYTES[pixelType] ?? 4)) / 1e6,
    metersPerPx: groundWidth > 0 ? groundWidth / pxW : undefined,
  }
}

export function downloadOptions(info: ImageExportInfo, choice: ImageChoice, view: Bbox | null): DownloadOptions {
  const bbox = exportBox(info, choice, view)
  // Made from the very box that is sent, so the request limit below fits the export. 64 chunks
  // raise it to 72, while 8 chunks leave it at 64; without an estimate it stays undefined and the
  // reader's own limit holds.
  const estimate = estimateImageExport(bbox, choice.size, info)
  return {
    bbox,
    size: choice.size,
    maxTiles: estimate && Math.max(DEFAULT_MAX_TILES, estimate.chunks + 8),
    time: (info.time && choice.time.trim()) || undefined,
  }
}

/**
 * One decimal below 10 and none up to 1000, where the larger unit takes over: "6.3 MB", "101 MB",
 * "1.1 GB".
 */
function inUnits(value: number, unit: string, thousand: string): string {
  if (value >= 1000) return `${(value / 1000).toFixed(1)} ${thousand}`
  return `${value.toFixed(value < 10 ? 1 : 0)} ${unit}`
}

export const fmtMb = (megabytes: number): string => inUnits(megabytes, 'MB', 'GB')
export const fmtRes = (meters: number): string => inUnits(meters, 'm/px', 'km/px')

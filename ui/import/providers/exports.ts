/** What the providers share that export a raster of an area in place of answering a query. */
import { type Argument, rVector } from '@/core/r/calls'
import type { Bbox } from '@/core/r/protocol'
import { useSpatialStore } from '@/layers/spatial-store'
import type { ApiProvider, DownloadOptions, ImageExportInfo, ResourceMetadata } from '../web/contract'
import { DEFAULT_IMAGE_CHOICE, DEFAULT_MAX_TILES } from '../web/image-export'
import { exportView } from '../web/view-box'
import { importScript } from './r-lines'

/** The longest edge of one request, as the readers cap it. */
export const CHUNK_PX = 2048

/** As `chunkPx`, for services that scale any area in one request. */
export const ONE_REQUEST = 1_000_000

export const SIZE_REMARK = 'pixels on the long side'

/** `maxTiles` is there only when the reader's own allowance is too small. */
export type Export = Omit<DownloadOptions, 'bbox'> & { bbox: Bbox | null }

/** `what` is the plural of what the provider lists. */
export function withoutQuery(what: string): Pick<ApiProvider, 'category' | 'opsFor' | 'preview' | 'buildCode'> {
  return {
    category: 'Raster / Image Layers',
    opsFor: () => [],
    preview: async () => [],
    buildCode: () => `# ${what} import via the export panel above.`,
  }
}

type Exportable = { note: string; imageExport: ImageExportInfo; comments: string[]; call(options: Export): string }

export function exportMetadata({ note, imageExport, comments, call }: Exportable): ResourceMetadata {
  const downloadCode = (varName: string, options: DownloadOptions = { size: DEFAULT_IMAGE_CHOICE.size }) => {
    const view = useSpatialStore.getState().viewBbox
    const { bbox = view && exportView(view, imageExport.extent4326), maxTiles = 0, ...rest } = options
    const assigned = call({ ...rest, bbox, maxTiles: maxTiles > DEFAULT_MAX_TILES ? maxTiles : undefined })
    return importScript({ packages: ['terra'], comments, varName, value: assigned })
  }
  return { fields: [], spatial: true, queryable: false, rasterResult: true, note, imageExport, downloadCode }
}

/** `name` is "bbox" with its padding; `whole` is what the reader takes when it gets no box. */
export function boxArgument(name: string, bbox: Bbox | null, whole?: string): Argument {
  if (bbox) {
    const numbers = bbox.map((degrees) => Number(degrees.toFixed(6)))
    return [`${name} = ${rVector(numbers)}`, 'EPSG:4326 — edit to your AOI']
  }
  return [`${name} = NULL`, `${whole ? `NULL = full ${whole} extent; ` : ''}pass c(xmin, ymin, xmax, ymax) for an AOI`]
}

/** Nothing unless all four are numbers. */
export function asBox(...[west, south, east, north]: (number | undefined)[]): Bbox | undefined {
  const box: Bbox = [west ?? Number.NaN, south ?? Number.NaN, east ?? Number.NaN, north ?? Number.NaN]
  return box.every(Number.isFinite) ? box : undefined
}

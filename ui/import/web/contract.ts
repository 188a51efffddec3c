/** What the web API browser asks of a provider. The browser speaks no protocol; a provider draws nothing. */
import type { Bbox } from '@/core/r/protocol'
import type { ConnectorQuery, FieldKind, FilterOp, ResourceField, SelectOption } from './query'

export const API_CATEGORY_ORDER = [
  'Open Data',
  'Geospatial',
  'Raster / Image Layers',
  'Scientific',
  'Statistics',
] as const

export type ApiServer = { id: string; label: string; baseUrl: string; builtin?: true }

export type CascadeLevel = { key: string; label: string; placeholder?: string }

/** The value chosen in each level, from the top down to the one chosen last. */
export type LevelSelection = Record<string, string>

export type ProviderContext = { baseUrl: string; apiKeys: Record<string, string> }

export type PreviewRow = Record<string, unknown>

export type RasterAsset = { key: string; title?: string; type?: string }

export type ImageExportInfo = {
  serviceUrl: string
  name: string
  /** "U8", "S16", "F32" and their kin. */
  pixelType?: string
  bandCount: number
  extent4326?: Bbox
  /** The longest edge that one request may cover. */
  chunkPx: number
  time?: { default?: string; extent?: string }
}

export type DownloadOptions = {
  /** Null is the service's full extent; without the entry, the map view's box counts. */
  bbox?: Bbox | null
  /** Pixels on the long side. */
  size: number
  maxTiles?: number
  time?: string
}

export type ResourceMetadata = {
  fields: ResourceField[]
  total?: number
  spatial: boolean
  /** True: query form, preview and `buildCode`. False: the note, the export panel and `downloadCode`. */
  queryable: boolean
  /** The provider's own; it comes back in `opsFor`. */
  caps?: Record<string, unknown>
  note?: string
  previewColumns?: string[]
  rasterAssets?: RasterAsset[]
  rasterResult?: boolean
  imageExport?: ImageExportInfo
  downloadCode?: (varName: string, opts?: DownloadOptions) => string
}

export type BuildOptions = { pageSize?: number; rasterAsset?: string; rasterMaxItems?: number }

export type CapacityChoice = { label: string; limit: number; note?: string }

export type CapacityProbe = {
  requestedPageSize: number
  workingPageSize: number
  /** The server failed at the requested size. */
  reduced: boolean
  /** False lets the import run at once. */
  prompt: boolean
  total?: number
  unit?: string
  description?: string
  choices?: CapacityChoice[]
}

/** Rows to a request, and the number of rows above which Load asks the provider's probe first. */
export const IMPORT_PAGE_SIZE = 1000

/** Operations fail by throwing; the browser shows the message as it is. */
export type ApiProvider = {
  id: string
  label: string
  category: (typeof API_CATEGORY_ORDER)[number]
  description: string
  builtinServers: readonly ApiServer[]
  /** Top first; the last level is the resource that gets imported. */
  cascade: CascadeLevel[]
  /** Only a provider that reads the query's `q` gets the search box. */
  fullTextSearch?: true
  listLevel(levelKey: string, sel: LevelSelection, ctx: ProviderContext): Promise<SelectOption[]>
  getMetadata(sel: LevelSelection, ctx: ProviderContext): Promise<ResourceMetadata>
  opsFor(kind: FieldKind, caps?: ResourceMetadata['caps']): FilterOp[]
  distinctValues?(sel: LevelSelection, field: string, ctx: ProviderContext): Promise<string[]>
  /** Why the query can't be run; a text blocks the preview and the import. */
  validateQuery?(sel: LevelSelection, query: ConnectorQuery, ctx: ProviderContext): string | undefined
  preview(sel: LevelSelection, query: ConnectorQuery, ctx: ProviderContext): Promise<PreviewRow[]>
  probeCapacity?(sel: LevelSelection, query: ConnectorQuery, ctx: ProviderContext): Promise<CapacityProbe>
  /**
   * Asks nothing of the service: what it needs, the listing or the metadata left in the provider's caches.
   * `varName` is the name as typed, here and in `downloadCode`: write it through `rName`.
   */
  buildCode(
    sel: LevelSelection,
    query: ConnectorQuery,
    varName: string,
    ctx: ProviderContext,
    opts?: BuildOptions,
  ): string
}

/** From what the browser shows to what Load does. */
import type { Bbox } from '@/core/r/protocol'
import { type ImportCode, loadsNothing, withKeys } from '../run-import'
import {
  type ApiProvider,
  type BuildOptions,
  type CapacityProbe,
  IMPORT_PAGE_SIZE,
  type LevelSelection,
  type PreviewRow,
  type ProviderContext,
  type ResourceMetadata,
} from './contract'
import { DEFAULT_IMAGE_CHOICE, downloadOptions, type ImageChoice } from './image-export'
import { type ConnectorQuery, DEFAULT_QUERY, unsentIssue } from './query'

export type ImportForm = {
  query: ConnectorQuery
  varName: string
  mode: 'features' | 'raster'
  /**
   * Empty means that no asset is chosen, and the plan then counts as a feature import even in
   * raster mode.
   */
  assetKey: string
  assetItems: number
  image: ImageChoice
  addToMap: boolean
}

export const BLANK_FORM: ImportForm = {
  query: DEFAULT_QUERY,
  varName: 'mydata',
  mode: 'features',
  assetKey: '',
  assetItems: 1,
  image: DEFAULT_IMAGE_CHOICE,
  addToMap: true,
}

export type ImportPlan = ImportForm & {
  provider: ApiProvider
  ctx: ProviderContext
  sel: LevelSelection
  metadata: ResourceMetadata
  /**
   * Null when there is no map view to go by; an image export then falls back to the service's
   * extent.
   */
  mapView: Bbox | null
}

/**
 * Lets the code be shown while the name box is blank. `canLoad` tests the typed name itself, so
 * the fallback is never loaded under.
 */
export const resultName = ({ varName }: ImportForm): string => varName.trim() || BLANK_FORM.varName

const isRasterMode = ({ mode, metadata, assetKey }: ImportPlan) =>
  mode === 'raster' && metadata.rasterAssets !== undefined && assetKey !== ''

export const yieldsRaster = (plan: ImportPlan): boolean => isRasterMode(plan) || plan.metadata.rasterResult === true

type Asked = Pick<ImportPlan, 'provider' | 'sel' | 'query' | 'ctx'>

/**
 * The form's own issue comes first, and the provider's check runs when there is none.
 */
export const queryIssue = ({ provider, sel, query, ctx }: Asked): string | undefined =>
  unsentIssue(query) ?? provider.validateQuery?.(sel, query, ctx)

function queryCode(plan: ImportPlan, query: ConnectorQuery, opts?: BuildOptions): ImportCode {
  const { provider, sel, ctx } = plan
  // The code is built with the keys that `withKeys` passes to the callback and not with those in
  // `ctx`, so the spread has to put `apiKeys` last.
  return withKeys(ctx.apiKeys, (apiKeys) => provider.buildCode(sel, query, resultName(plan), { ...ctx, apiKeys }, opts))
}

export function importCode(plan: ImportPlan): ImportCode {
  const { metadata, query, assetKey, assetItems } = plan
  // Queryable resources get their code from the provider's `buildCode`, the others from the
  // metadata's `downloadCode`. The image options come into play on the second path alone.
  if (metadata.queryable) {
    return queryCode(
      plan,
      query,
      isRasterMode(plan) ? { rasterAsset: assetKey, rasterMaxItems: assetItems } : undefined,
    )
  }
  const options = metadata.imageExport && downloadOptions(metadata.imageExport, plan.image, plan.mapView)
  // The fallback is a mere comment, which `loadsNothing` recognises, so Load stays off without a
  // separate flag.
  const code = metadata.downloadCode?.(resultName(plan), options) ?? '# This resource is not importable.'
  return { run: code, shown: code }
}

/** The code for the amount chosen in the capacity dialog. */
export function amountCode(plan: ImportPlan, probe: CapacityProbe, limit: number): ImportCode {
  // No page is larger than the amount asked for: with a working size of 250, a limit of 10 gives
  // pages of 10. The plan's own query is left unchanged.
  return queryCode(plan, { ...plan.query, limit }, { pageSize: Math.min(limit, probe.workingPageSize) })
}

/**
 * Query issues count for queryable resources alone, since `downloadCode` never sees the query.
 */
export const canLoad = (plan: ImportPlan, code: ImportCode): boolean =>
  plan.varName.trim() !== '' && !loadsNothing(code.run) && !(plan.metadata.queryable && queryIssue(plan))

export function isLarge(plan: ImportPlan): boolean {
  // An unknown total counts as endless, which leaves the decision to the query's limit: 500 is not
  // large, 1001 is.
  const { queryable, total = Infinity } = plan.metadata
  return queryable && !isRasterMode(plan) && Math.min(plan.query.limit, total) > IMPORT_PAGE_SIZE
}

export function previewColumns({ previewColumns, fields }: ResourceMetadata, [first = {}]: PreviewRow[]): string[] {
  // The provider's list wins, even an empty one; then come the declared fields, and last the keys
  // of the first row. Without rows that row is an empty object, so the result is an empty list.
  const columns = previewColumns ?? (fields.length > 0 ? fields.map(({ id }) => id) : Object.keys(first))
  return columns.filter((column) => column !== '_id')
}

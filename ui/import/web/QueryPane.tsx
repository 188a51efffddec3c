/*
 * Shows a resource ready to be queried: a summary, the raster options if it has such assets, the
 * query builder and a preview of the rows. All of it is read from one plan, and edits go up as
 * partial changes to the form. The preview runs on request through `onPreview`, and its state
 * comes down from the parent.
 */
import { RefreshCw } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { Notice } from '../Notice'
import type { PreviewRow, ResourceMetadata } from './contract'
import { type ImportForm, type ImportPlan, previewColumns, queryIssue } from './import-plan'
import { QueryBuilder } from './QueryBuilder'
import { RasterAssetPanel } from './RasterAssetPanel'
import { RecordsPreview } from './RecordsPreview'
import type { RequestState } from './use-request'
import { PREVIEW_LIMIT } from './use-resource'

type QueryPaneProps = {
  plan: ImportPlan
  preview: RequestState<PreviewRow[]>
  onChange(change: Partial<ImportForm>): void
  onPreview(): void
}

/**
 * With 12 fields, a total of 340 and a geometry this reads "12 columns · 340 rows available ·
 * spatial (sf)". An unknown total is filtered out, but a total of 0 is still told, as its text
 * isn't empty.
 */
function summary({ fields, total, spatial }: ResourceMetadata): string {
  const rows = total !== undefined && `${total.toLocaleString()} rows available`
  return [`${fields.length} columns`, rows, spatial && 'spatial (sf)'].filter(Boolean).join(' · ')
}

/** What the browser shows of a resource that can be queried. */
export function QueryPane({ plan, preview, onChange, onPreview }: QueryPaneProps) {
  const { provider, sel, ctx, metadata, query } = plan
  // Taken off the provider and called without it, so an implementation can't use `this`. A
  // provider without it gets filters with no lookup of values.
  const { distinctValues } = provider
  // There are no rows before the first answer, so the table starts from an empty list.
  const { value: rows = [], loading, error } = preview
  // Shown as a warning above the preview; the preview button itself depends on `loading` alone.
  const issue = queryIssue(plan)
  return (
    <>
      <p className="font-medium">{summary(metadata)}</p>
      {metadata.note && <Notice tone="note">{metadata.note}</Notice>}
      {metadata.rasterAssets && <RasterAssetPanel assets={metadata.rasterAssets} form={plan} onChange={onChange} />}
      <QueryBuilder
        fields={metadata.fields}
        query={query}
        fullTextSearch={provider.fullTextSearch}
        opsFor={(kind) => provider.opsFor(kind, metadata.caps)}
        fetchDistinct={distinctValues && ((field) => distinctValues(sel, field, ctx))}
        onChange={(query) => onChange({ query })}
      />
      {issue && <Notice tone="warning">{issue}</Notice>}
      <div className="flex flex-col gap-1">
        <div className="flex items-center justify-between text-muted">
          Preview (first {PREVIEW_LIMIT} rows)
          <Button variant="link" size="xs" disabled={loading} onClick={onPreview}>
            <RefreshCw className={cn(loading && 'animate-spin')} /> Run preview
          </Button>
        </div>
        <RecordsPreview cols={previewColumns(metadata, rows)} rows={rows} loading={loading} error={error} />
      </div>
    </>
  )
}

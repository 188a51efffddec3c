/*
 * Shows what is known of one chosen resource, from the loading line down to the generated code. It
 * holds no state of its own: what it draws comes from the `useResource` result and the plan, and
 * edits go back through `change` as partial forms. The plan's `queryable` flag decides between the
 * query pane and a notice, while the image export panel depends on a metadata entry of its own.
 */
import { CodePane } from '@/core/components/CodeBlock'
import { Checkbox, Field, Input } from '@/core/components/fields'
import { Spinner } from '@/core/components/Spinner'
import { Notice } from '../Notice'
import { ImageExportPanel } from './ImageExportPanel'
import { type ImportPlan, yieldsRaster } from './import-plan'
import { QueryPane } from './QueryPane'
import type { useResource } from './use-resource'

type ResourcePaneProps = {
  resource: ReturnType<typeof useResource>
  /** Absent until the metadata have come. */
  plan?: ImportPlan
  /**
   * Undefined and an empty string both give way to the placeholder line, because the fallback in
   * the code pane uses `||`.
   */
  code?: string
}

/** Everything below the pickers, once a resource is chosen. */
export function ResourcePane({ resource, plan, code }: ResourcePaneProps) {
  // `form` exists before any plan does, so the name box is bound to it and stays editable while
  // the metadata load.
  const { metadata, preview, form, change, runPreview } = resource
  return (
    <div className="flex flex-col gap-3 border-t px-4 py-3">
      {metadata.loading && (
        <p className="flex items-center gap-2 text-muted">
          <Spinner /> Reading metadata…
        </p>
      )}
      {metadata.error && <Notice tone="error">{metadata.error}</Notice>}
      {plan?.metadata.queryable && (
        <QueryPane plan={plan} preview={preview} onChange={change} onPreview={() => runPreview(plan.sel, plan.query)} />
      )}
      {plan && !plan.metadata.queryable && (
        <Notice tone="warning">{plan.metadata.note ?? 'This resource will be downloaded and read directly.'}</Notice>
      )}
      {plan?.metadata.imageExport && (
        <ImageExportPanel
          info={plan.metadata.imageExport}
          choice={form.image}
          onChange={(image) => change({ image })}
        />
      )}
      <div className="flex items-center gap-4">
        <Field label="Variable name">
          <Input
            className="w-64 font-mono"
            value={form.varName}
            onChange={({ target }) => change({ varName: target.value })}
          />
        </Field>
        {plan && yieldsRaster(plan) && (
          <Checkbox checked={form.addToMap} onChange={(addToMap) => change({ addToMap })}>
            <span>
              Add to map when done{' '}
              <span className="text-muted">— appears in the Spatial Editor, zoomed to the layer</span>
            </span>
          </Checkbox>
        )}
      </div>
      <CodePane label="Generated R code">{code || '# Select a resource'}</CodePane>
    </div>
  )
}

/*
 * Keeps the metadata, the preview and the import form of one chosen resource in step. Opening a
 * resource drops what is under way, resets the form, reads the metadata, and only then fills in
 * the defaults that depend on it and asks for a preview.
 */
import { useState } from 'react'
import { toRVarName } from '../var-name'
import type { ApiProvider, LevelSelection, PreviewRow, ProviderContext, ResourceMetadata } from './contract'
import { BLANK_FORM, type ImportForm, queryIssue } from './import-plan'
import { type ConnectorQuery, DEFAULT_QUERY } from './query'
import { useRequest } from './use-request'

export const PREVIEW_LIMIT = 20

/** The chosen resource: what its service says of it, its preview, and the user's choices for the import. */
export function useResource(provider: ApiProvider, ctx: ProviderContext) {
  const metadata = useRequest<ResourceMetadata>()
  const preview = useRequest<PreviewRow[]>()
  const [form, setForm] = useState(BLANK_FORM)

  const change = (changes: Partial<ImportForm>) => setForm((form) => ({ ...form, ...changes }))

  function runPreview(sel: LevelSelection, query: ConnectorQuery) {
    // A refused query still goes through run with no rows, so that a late answer to the query
    // before it can't appear.
    const isRefused = queryIssue({ provider, sel, query, ctx }) !== undefined
    void preview.run(async () => (isRefused ? [] : provider.preview(sel, { ...query, limit: PREVIEW_LIMIT }, ctx)))
  }

  function clear() {
    metadata.clear()
    preview.clear()
  }

  async function open(sel: LevelSelection, label: string) {
    clear()
    const varName = label ? toRVarName(label) : BLANK_FORM.varName
    // The image settings and the map choice carry over from the resource before; all else starts
    // blank.
    setForm(({ image, addToMap }) => ({ ...BLANK_FORM, varName, image, addToMap }))
    const read = (await metadata.run(() => provider.getMetadata(sel, ctx)))?.value
    // Nothing was read: the request failed, or another resource or clear() has overtaken it.
    if (!read) return
    const [assetKey, time] = [read.rasterAssets?.[0]?.key ?? '', read.imageExport?.time?.default ?? '']
    setForm((form) => ({ ...form, assetKey, image: { ...form.image, time } }))
    if (read.queryable) runPreview(sel, DEFAULT_QUERY)
  }

  return { metadata, preview, form, change, runPreview, open, clear }
}

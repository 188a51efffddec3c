import type { RowChange } from '@/core/row-changes'
import { withGeometryById } from './layers'
import type { PendingEdit, PendingEditMeta, SpatialLayer } from './types'

/** The edits that wait to be saved, grouped per layer or, without a layer, per R object. */
export type StagedEdits = {
  pendingGeometryEdits: Record<string, PendingEdit[]>
  pendingEditMeta: Record<string, PendingEditMeta>
}

export const pendingGroupKey = (meta: PendingEditMeta) => meta.layerId ?? `mem::${meta.accessPath}::${meta.envName}`

export const isGeometryEdit = (edit: PendingEdit) => edit.kind !== 'row-add'

export const withoutGeometryEdit = (edits: readonly PendingEdit[], rowId: number) =>
  edits.filter((edit) => !isGeometryEdit(edit) || edit.rowId !== rowId)

export function geometryEditsByRow(edits: readonly PendingEdit[] = []): Map<number, PendingEdit> {
  return new Map(edits.filter(isGeometryEdit).map((edit) => [edit.rowId, edit]))
}

/** The layer with the geometries that its rows had before these edits. */
export function withoutEdits(layer: SpatialLayer, edits: readonly PendingEdit[] = []): SpatialLayer {
  return edits
    .filter(isGeometryEdit)
    .reduce((was, edit) => withGeometryById(was, edit.rowId, edit.originalGeometry), layer)
}

/** Replaces a group's edits; a group without edits ceases to exist. */
export function withGroup(staged: StagedEdits, key: string, edits: PendingEdit[]): StagedEdits {
  if (edits.length > 0) {
    const pendingGeometryEdits = { ...staged.pendingGeometryEdits, [key]: edits }
    return { pendingGeometryEdits, pendingEditMeta: staged.pendingEditMeta }
  }
  const { [key]: _edits, ...pendingGeometryEdits } = staged.pendingGeometryEdits
  const { [key]: _meta, ...pendingEditMeta } = staged.pendingEditMeta
  return { pendingGeometryEdits, pendingEditMeta }
}

function withEdit(edits: readonly PendingEdit[], edit: PendingEdit): PendingEdit[] {
  if (!isGeometryEdit(edit)) return [...edits, edit]
  // The first original is what R still holds, also when that is no geometry at all.
  const { originalGeometry } = geometryEditsByRow(edits).get(edit.rowId) ?? edit
  return [...withoutGeometryEdit(edits, edit.rowId), { ...edit, kind: 'geometry', originalGeometry }]
}

export function stageEdit(staged: StagedEdits, meta: PendingEditMeta, edit: PendingEdit): StagedEdits {
  const key = pendingGroupKey(meta)
  const edits = withEdit(staged.pendingGeometryEdits[key] ?? [], edit)
  return {
    pendingGeometryEdits: { ...staged.pendingGeometryEdits, [key]: edits },
    pendingEditMeta: { ...staged.pendingEditMeta, [key]: meta },
  }
}

/** Lets the staged edits of an object in memory follow its rows; those of deleted rows go. */
export function remapStagedEdits(staged: StagedEdits, { accessPath, envName, mapRow }: RowChange): StagedEdits {
  let next: StagedEdits = { pendingGeometryEdits: staged.pendingGeometryEdits, pendingEditMeta: staged.pendingEditMeta }
  for (const [key, meta] of Object.entries(staged.pendingEditMeta)) {
    if (meta.source !== 'memory' || meta.accessPath !== accessPath || meta.envName !== envName) continue
    const edits = (staged.pendingGeometryEdits[key] ?? []).flatMap((edit) => {
      const rowId = mapRow(edit.rowId)
      return rowId === null ? [] : [{ ...edit, rowId }]
    })
    next = withGroup(next, key, edits)
  }
  return next
}

/** The R line that deletes 0-based rows; `drop = FALSE` keeps a one-column table a table. */
export function buildDeleteRowsRCode(accessPath: string, rows: readonly number[]): string {
  const positions = rows.toSorted((a, b) => a - b).map((row) => `${row + 1}L`)
  return `${accessPath} <- ${accessPath}[-c(${positions.join(', ')}), , drop = FALSE]`
}

/** A number in WKT: the shortest text that reads back the same. */
export const fmt = (value: number) => (Number.isFinite(value) ? String(value) : '0')

/** WKT as R prints it in the grid, with one blank before the first parenthesis. */
export const wktToCellDisplay = (wkt: string) => wkt.replace(/^([a-z]+)\s*\(/i, '$1 (')

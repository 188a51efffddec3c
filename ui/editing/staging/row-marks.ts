/**
 * Editing knows rows by position, and any code may move them. So R gives a mark for each row that is staged, open or
 * asked about, by which it tells later whether the same row still stands there. Marks are renewed after every
 * evaluation, so that a changed value and a later sort are seen one at a time.
 */
import { endAll } from '@/core/end-all'
import { createQueue } from '@/core/queue'
import { rClient } from '@/core/r/client'
import { onEvaluated } from '@/core/r/run'
import type { RowChange } from '@/core/row-changes'
import { useSessionStore } from '@/core/stores/session'
import { layerOf, spatialStore, stagedEditsOf } from '../edited-layer'
import { type EditedColumn, type EditedRow, sameObject } from '../session'
import { editStore, selectActiveSession, useGeometryEditStore } from '../store'

let marked: (EditedRow & { mark: string })[] = []

const sameColumn = (a: EditedColumn, b: EditedColumn) => sameObject(a, b) && a.columnName === b.columnName

/** The rows of objects in memory that may yet be written or deleted. */
function heldRows(): EditedRow[] {
  const { pendingGeometryEdits, pendingEditMeta } = spatialStore()
  const { namedSessions, attributePrompt } = editStore()
  const staged = Object.entries(pendingEditMeta).flatMap(([key, meta]) =>
    meta.source === 'memory' ? (pendingGeometryEdits[key] ?? []).map(({ rowId }) => ({ ...meta, row: rowId })) : [],
  )
  const open = namedSessions.flatMap(({ session }) =>
    session && !session.databaseRow ? { ...session, row: session.currentRow } : [],
  )
  return [...staged, ...open, ...(attributePrompt ? [attributePrompt] : [])]
}

/** The held rows of the column in whose places other rows stand now. These keep their marks: that may be undone. */
export async function displacedRows({ accessPath, envName, columnName, colLib }: EditedColumn): Promise<number[]> {
  const column = { accessPath, envName, columnName, colLib }
  const rows = [...new Set(heldRows().flatMap((held) => (sameColumn(held, column) ? held.row : [])))]
  const asOf = marked
  const known = new Map(asOf.filter((held) => sameColumn(held, column)).map(({ row, mark }) => [row, mark]))
  const asked = rows.map((row) => ({ row, mark: known.get(row) }))
  const reply = await rClient.recognizeRows(accessPath, envName, columnName, asked)
  if (!reply.success) throw new Error(reply.error)
  if (marked !== asOf) return displacedRows(column)

  const renewed = reply.rows.flatMap(({ row, mark }) => (mark ? { ...column, row, mark } : []))
  // This reply may have overtaken that of code which moved the rows; its end renews the marks anyway.
  if (!useSessionStore.getState().isExecuting)
    marked = [...marked.filter((held) => !sameColumn(held, column)), ...renewed]
  // A layer is compared with R by itself, and in degrees, so that its object may be transformed meanwhile.
  const harmless = layerOf(column) ? ['same', 'reshaped'] : ['same']
  return reply.rows.filter(({ state }) => !harmless.includes(state)).map(({ row }) => row)
}

const enqueue = createQueue()

export function renewMarks() {
  void enqueue(async () => {
    const held = heldRows()
    const columns = held.filter((row, i) => i === held.findIndex((first) => sameColumn(first, row)))
    marked = marked.filter((known) => columns.some((column) => sameColumn(column, known)))
    // Whatever is wrong with the object is told when its edits are saved.
    for (const column of columns) await displacedRows(column).catch(() => {})
  })
}

/** A row that was just opened or saved is the right one as it stands. Staged rows keep their marks. */
export function markAnew(column: EditedColumn) {
  const staged = new Set(stagedEditsOf(column).map(({ rowId }) => rowId))
  marked = marked.filter((held) => !sameObject(held, column) || staged.has(held.row))
  renewMarks()
}

export function remapMarks(change: RowChange) {
  marked = marked.flatMap((held) => {
    const row = sameObject(held, change) ? change.mapRow(held.row) : held.row
    return row === null ? [] : { ...held, row }
  })
  renewMarks()
}

export function renameMarks(renamed: (column: EditedColumn) => EditedColumn) {
  marked = marked.map((held) => ({ ...held, ...renamed(held) }))
}

/** Returns its end. */
export function watchHeldRows(): () => void {
  return endAll(
    onEvaluated(renewMarks),
    useGeometryEditStore.subscribe((now, before) => {
      if (selectActiveSession(now)?.currentRow !== selectActiveSession(before)?.currentRow) renewMarks()
    }),
  )
}

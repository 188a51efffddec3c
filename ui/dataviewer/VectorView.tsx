/*
 * Shows an R vector as a grid with a single column, read page by page. Edited cells are written
 * back through `runEdit` as R code. A vector can't take a second column, so the grid's add button
 * opens a dialog that converts it to another structure. After a successful conversion the parent
 * learns the new class and can change to the view for it.
 */
import { useState } from 'react'
import { rClient } from '@/core/r/client'
import { vectorCellCode } from '@/core/tables/cell-code'
import { AddColumnDialog } from './add-column/AddColumnDialog'
import { Grid } from './grid/Grid'
import { HeaderCell } from './grid/HeaderCell'
import type { ReadPage } from './grid/sheet'
import { allRows } from './grid/shown-rows'
import { useCellEditor } from './grid/use-cell-editor'
import { useSheet } from './grid/use-sheet'
import { ViewFrame } from './grid/ViewFrame'
import { runEdit } from './run-edit'
import { useReload } from './use-reload'
import { pathOf, type ViewedObject } from './viewed-object'

/**
 * The counterpart of a matrix reader for one dimension: the object itself becomes the only column,
 * and a value becomes a row of one cell.
 */
const readVector =
  ({ name, envName, accessPath }: ViewedObject): ReadPage =>
  async (offset, limit) => {
    const reply = await rClient.getObjectVector(name, envName, accessPath, offset, limit)
    // A failed reply goes to the sheet unchanged.
    if (!reply.success) return reply
    return {
      columns: [{ name, type: reply.type }],
      rows: reply.values.map((value) => ({ cells: [value], key: null })),
      totalRows: reply.totalLength,
      classes: [reply.type],
      sfColumn: null,
    }
  }

export function VectorView({ object, onClassChange }: { object: ViewedObject; onClassChange(cls: string): void }) {
  const [sheet, state] = useSheet(readVector(object))
  useReload(sheet, object)
  const [converting, setConverting] = useState(false)
  const path = pathOf(object)
  // Before the first page arrives the class known from the tab stands in for the type.
  const type = state.columns[0]?.type ?? object.cls
  const shown = allRows(state.totalRows)
  const editor = useCellEditor({
    sheet,
    shown,
    // The index counts from 0, so row 4 is written as `[5]`. `seen` tells whether the text already
    // stands in column 0. For a factor that saves a step: a text not seen there is first added to
    // the levels, as R would otherwise store NA.
    write: ({ row, text }) =>
      runEdit(object, sheet, () => vectorCellCode(path, type, row, { text, seen: sheet.holds(0, text) }), {
        rows: [row],
      }),
  })

  async function convert(code: string, newClass: string) {
    // The class changes only after the code has run with success. Otherwise the tab would move to
    // a view for a structure that the object doesn't have.
    if (await runEdit(object, sheet, () => code)) onClassChange(newClass)
  }

  // The reload button asks for `dropRows`, which the matrix view's reload does not.
  return (
    <ViewFrame
      name={object.name}
      facts={[type, `length ${state.totalRows}`]}
      state={state}
      onReload={() => sheet.refresh({ dropRows: true })}
    >
      <Grid
        singleColumn
        sheet={sheet}
        shown={shown}
        editor={editor}
        onAddColumn={() => setConverting(true)}
        header={(column) => (
          <HeaderCell key={column.index} column={column}>
            <span className="max-w-full truncate">{object.name}</span>
            <span className="font-normal text-2xs text-accent leading-3.5">{type}</span>
          </HeaderCell>
        )}
      />
      {converting && (
        <AddColumnDialog mode="vector" path={path} onConfirm={convert} onClose={() => setConverting(false)} />
      )}
    </ViewFrame>
  )
}

/*
 * Shows an R matrix as an editable grid that is read page by page. `readMatrix` turns replies from
 * R into the sheet's format, and the grid draws from that sheet. Cell edits and new columns become
 * R code that `runEdit` executes. A new column also needs a refresh, because it changes the width
 * of the matrix.
 */
import { useState } from 'react'
import { rClient } from '@/core/r/client'
import { matrixCellCode } from '@/core/tables/cell-code'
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
 * Binds the object first and returns the page reader that the sheet calls with an offset and a
 * limit.
 */
const readMatrix =
  ({ name, envName, accessPath }: ViewedObject): ReadPage =>
  async (offset, limit) => {
    const reply = await rClient.getObjectMatrix(name, envName, accessPath, offset, limit)
    // A failed reply goes to the sheet unchanged.
    if (!reply.success) return reply
    // Columns are named by position, counted from 1 as in R: three columns give [1], [2] and [3].
    // They share one type, since a matrix has a single one.
    return {
      columns: Array.from({ length: reply.ncol }, (_, index) => ({ name: `[${index + 1}]`, type: reply.type })),
      rows: reply.rows.map((cells) => ({ cells, key: null })),
      totalRows: reply.nrow,
      classes: ['matrix'],
      sfColumn: null,
    }
  }

export function MatrixView({ object }: { object: ViewedObject }) {
  const [sheet, state] = useSheet(readMatrix(object))
  useReload(sheet, object)
  const [adding, setAdding] = useState(false)
  const path = pathOf(object)
  // The first column speaks for the whole matrix. Until columns have arrived the type is an empty
  // string.
  const type = state.columns[0]?.type ?? ''
  const shown = allRows(state.totalRows)
  const editor = useCellEditor({
    sheet,
    shown,
    // `matrixCellCode` throws for text that doesn't fit the matrix type. It is called inside the
    // callback, so that happens under `runEdit` and not before it. Row and column count from 0
    // here: row 0, column 2 becomes `[1, 3]` in R.
    write: ({ row, column, text }) =>
      runEdit(object, sheet, () => matrixCellCode(path, type, row, column, text), { rows: [row] }),
  })

  async function handleAddColumn(code: string) {
    // If this throws, the refresh is skipped and the dialog, which awaits this function, shows the
    // error and stays open.
    await runEdit(object, sheet, () => code)
    // Not awaited, so the dialog can close before the new column has been read.
    void sheet.refresh()
  }

  return (
    <ViewFrame
      name={object.name}
      facts={[`matrix [${type}]`, `${state.totalRows} x ${state.columns.length}`]}
      state={state}
      onReload={() => sheet.refresh()}
    >
      <Grid
        sheet={sheet}
        shown={shown}
        editor={editor}
        onAddColumn={() => setAdding(true)}
        header={(column) => (
          <HeaderCell key={column.index} column={column} sheet={sheet}>
            {column.name}
          </HeaderCell>
        )}
      />
      {adding && (
        <AddColumnDialog
          mode="matrix"
          path={path}
          type={type}
          onConfirm={handleAddColumn}
          onClose={() => setAdding(false)}
        />
      )}
    </ViewFrame>
  )
}

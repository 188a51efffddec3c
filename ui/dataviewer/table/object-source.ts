/*
 * Provides the table source for an object in R's memory. Reads ask R for a page of rows, and each
 * change is built as R code from the table's shape and handed to runEdit together with what the
 * code relies on. The shape is taken from the sheet when the source is made, so a source should
 * serve the change at hand and not be kept across reloads.
 */
import { rClient } from '@/core/r/client'
import type { Guarded } from '@/core/r/plainest'
import { tableCellCode } from '@/core/tables/cell-code'
import { deleteColumnCode, renameColumnCode, reorderColumnsCode, typeChange } from '@/core/tables/column-code'
import { appendRowCode, deleteRowCode, deleteRowsCode, moveRowCode } from '@/core/tables/row-code'
import type { TableShape } from '@/core/tables/table-shape'
import type { Outline, Sheet } from '../grid/sheet'
import { type Premises, runEdit } from '../run-edit'
import { pathOf, refuse, type ViewedObject } from '../viewed-object'
import type { TableSource } from './source'

export const shapeOf = (object: ViewedObject, { classes, columns, sfColumn, totalRows }: Outline): TableShape => ({
  path: pathOf(object),
  classes,
  columns,
  sfColumn,
  totalRows,
})

/** A table in R's memory: every change is R code, shown in the console. */
export function objectSource(object: ViewedObject, sheet: Sheet): TableSource {
  const table = shapeOf(object, sheet.state)
  // Bare geometries are shown as a table too, but a new column would become one more geometry.
  const isTable = table.classes.includes('data.frame')
  // Takes a function instead of finished code, so nothing is built when the object is refused for
  // not being a data frame.
  const edit = (build: () => string | Guarded, premises?: Premises) =>
    isTable
      ? runEdit(object, sheet, build, premises)
      : refuse(`Cannot change ${object.name} as a table: it is not a data frame`)
  return {
    async read(offset, limit) {
      const reply = await rClient.getObjectDataFrame(object.name, object.envName, object.accessPath, offset, limit)
      if (!reply.success) return reply
      const { totalRows, classes, sfColumn, storages } = reply
      // The storages arrive as a separate list in column order and are joined to the columns by
      // index.
      const columns = reply.columns.map((column, index) => ({ ...column, storage: storages[index] }))
      // The key is null because rows in memory are known by position alone, which is why edits
      // that touch existing rows pass their numbers along as premises.
      return { columns, totalRows, classes, sfColumn, rows: reply.rows.map((cells) => ({ cells, key: null })) }
    },
    writeCell: ({ row, column, text }) =>
      edit(() => tableCellCode(table, row, column, { text, seen: sheet.holds(column, text) }), {
        rows: [row],
        reloads: false,
      }),
    renameColumn: (column, name) => edit(() => renameColumnCode(table, column, name)),
    deleteColumn: (column) => edit(() => deleteColumnCode(table, column)),
    changeType: (column, type) => edit(() => typeChange(table, column, type)),
    reorderColumns: (order) => edit(() => reorderColumnsCode(table, order)),
    // Only a column without a formula passes its name as freeName; one with a formula goes without
    // premises.
    addColumn: ({ code, name, formula }) => edit(() => code, formula === null ? { freeName: name } : {}),
    appendRow: () => edit(() => appendRowCode(table)),
    // The lower position comes first whichever way the row moves: from 5 to 2 gives [2, 5].
    moveRow: (from, to) => edit(() => moveRowCode(table, from, to), { rows: [Math.min(from, to), Math.max(from, to)] }),
    deleteRow: (row) => edit(() => deleteRowCode(table.path, row), { rows: [row] }),
    deleteRows: (rows) => edit(() => deleteRowsCode(table.path, rows), { rows }),
  }
}

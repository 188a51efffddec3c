import type { ColumnType } from '@/core/column-types'
import { afterDeletion, afterMove, type RowMapping } from '@/core/row-changes'
import type { NewColumn } from '@/core/tables/add-column-code'
import { followColumn } from '@/editing/staging/follow'
import { announceRowChange } from '@/layers/announce-row-change'
import type { Sheet } from '../grid/sheet'
import type { ViewedObject } from '../viewed-object'
import { sourceOf } from './source'

export type TableOperations = ReturnType<typeof tableOperations>

/** The changes of a table's shape, each with what the grid shows before the reply and does after it. */
export function tableOperations(object: ViewedObject, sheet: Sheet) {
  const source = () => sourceOf(object, sheet)

  async function thenReload(change: Promise<boolean>) {
    await change
    void sheet.refresh()
  }

  async function changeRows(change: Promise<boolean>, mapRow: RowMapping) {
    if (await sheet.shiftRows(change))
      announceRowChange({ accessPath: object.accessPath, envName: object.envName, mapRow })
  }

  return {
    async handleRenameColumn(column: number, name: string) {
      const old = sheet.state.columns[column]?.name
      if ((await source().renameColumn(column, name)) && old) followColumn(object, old, name)
      void sheet.refresh()
    },

    handleDeleteColumn: (column: number) => thenReload(source().deleteColumn(column)),

    /** Between display positions. */
    moveColumn(from: number, to: number) {
      sheet.moveColumn(from, to)
      return thenReload(source().reorderColumns(sheet.state.colOrder))
    },

    async handleTypeChange(column: number, type: ColumnType) {
      const change = source().changeType(column, type)
      const takeBack = sheet.previewType(column, type)
      if (await change) void sheet.refresh()
      else takeBack()
    },

    async handleAddColumn(column: NewColumn) {
      const change = source().addColumn(column)
      if (sheet.state.columns.some(({ name }) => name === column.name)) return thenReload(change)
      const takeBack = sheet.previewColumn({ name: column.name, type: column.type })
      if (!(await change)) takeBack()
      // Also after a failure: of several lines, the first may have run.
      void sheet.refresh({ keepWidths: true })
    },

    /** Resolves to the new row, once it is known to the sheet. */
    async handleAddRow(): Promise<number | null> {
      const before = sheet.state.totalRows
      const appended = await source().appendRow()
      await sheet.refresh({ keepWidths: appended })
      // The console may have added rows too, and the new one comes after them.
      return appended ? Math.max(before, sheet.state.totalRows - 1) : null
    },

    moveRow: (from: number, to: number) => changeRows(source().moveRow(from, to), afterMove(from, to)),
    handleDeleteRow: (row: number) => changeRows(source().deleteRow(row), afterDeletion([row])),
    handleDeleteRows: (rows: readonly number[]) => changeRows(source().deleteRows(rows), afterDeletion(rows)),
  }
}

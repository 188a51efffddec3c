import { useEffect, useEffectEvent, useState } from 'react'
import { onRowsChanged, type RowChange } from '@/core/row-changes'
import type { Sheet } from '../grid/sheet'
import { type EditedCell, useCellEditor } from '../grid/use-cell-editor'
import type { ViewedObject } from '../viewed-object'
import type { TableOperations } from './operations'
import { sourceOf } from './source'
import type { RowSelectionControls } from './use-row-selection'

/** The cell editor of a table, which offers a new row when it is sent down from the last one. */
export function useTableEditor(
  object: ViewedObject,
  sheet: Sheet,
  operations: TableOperations,
  { shown, filtered }: RowSelectionControls,
) {
  const [askingAt, setAskingAt] = useState<EditedCell | null>(null)

  const editor = useCellEditor({
    sheet,
    shown,
    write: (change) => sourceOf(object, sheet).writeCell(change),
    onPastEnd(cell) {
      // Among the selected rows alone, the last one is not the table's end.
      if (filtered) return
      if (cell.autoAdd) void addRow(cell)
      else setAskingAt(cell)
    },
  })

  async function addRow({ column }: EditedCell) {
    setAskingAt(null)
    const row = await operations.handleAddRow()
    if (row !== null) editor.open({ row, column, autoAdd: true })
  }

  // The editor's position would now be that of another row.
  const closeOnRowChange = useEffectEvent(({ accessPath, envName }: RowChange) => {
    if (accessPath === object.accessPath && envName === object.envName) editor.close()
  })
  useEffect(() => onRowsChanged(closeOnRowChange), [])

  const prompt = askingAt && {
    onConfirm: () => void addRow(askingAt),
    onCancel() {
      setAskingAt(null)
      void sheet.refresh()
    },
  }
  return { editor, prompt }
}

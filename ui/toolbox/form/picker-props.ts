import type { ColumnDescriptor } from '@/core/pickers/columns'

/** The two dialogs share their controls, and these differ a little between them. */
export type Dialect = 'toolbox' | 'query'

/** Of a control that chooses among the columns of a dataset. */
export type ColumnPickerProps = {
  label: string
  value: string
  onChange(value: string): void
  /** Null while no dataset is named. */
  columns: readonly ColumnDescriptor[] | null
  dialect: Dialect
}

export const columnPrompt = (hasDataset: boolean) => (hasDataset ? '— column —' : '— select dataset first —')

import type { ColumnType } from '@/core/column-types'
import { GLOBAL_ENV, rName } from '@/core/r/code'
import type { DatasetRef, EnvironmentListing } from '@/core/r/protocol'
import { useEnvironmentStore } from '@/core/stores/environment'
import type { NewColumn } from '@/core/tables/add-column-code'
import type { CellChange, ReadPage, Sheet } from '../grid/sheet'
import type { ViewedObject } from '../viewed-object'
import { datasetSource, lazyTableSource } from './database-sources'
import { objectSource } from './object-source'

/**
 * Where a table's rows come from and where its changes go. Columns are given by index and rows by position, both from
 * 0. Every change tells whether it was made; if not, the console says why.
 */
export type TableSource = {
  read: ReadPage
  writeCell(change: CellChange): Promise<boolean>
  renameColumn(column: number, name: string): Promise<boolean>
  deleteColumn(column: number): Promise<boolean>
  changeType(column: number, type: ColumnType): Promise<boolean>
  reorderColumns(order: readonly number[]): Promise<boolean>
  addColumn(column: NewColumn): Promise<boolean>
  appendRow(): Promise<boolean>
  moveRow(from: number, to: number): Promise<boolean>
  deleteRow(row: number): Promise<boolean>
  deleteRows(rows: readonly number[]): Promise<boolean>
}

export const LAZY_TABLE_CLASS = 'tbl_dbi'

/** Only a variable of the global environment can stand for an object of a project database. */
function findGlobal(environments: EnvironmentListing, envName: string, accessPath: string) {
  if (envName !== GLOBAL_ENV) return undefined
  return environments.find(({ name }) => name === GLOBAL_ENV)?.objects.find(({ name }) => rName(name) === accessPath)
}

export function findTvikProxy(
  environments: EnvironmentListing,
  envName: string,
  accessPath: string,
): DatasetRef | null {
  const proxy = findGlobal(environments, envName, accessPath)?.tvikProxy
  return proxy ? { handle: proxy.handle, name: proxy.name } : null
}

export const datasetOf = ({ envName, accessPath }: Pick<ViewedObject, 'envName' | 'accessPath'>) =>
  findTvikProxy(useEnvironmentStore.getState().environments, envName, accessPath)

/** Decided anew for every request: `roads <- collect(roads)` turns a dataset into a data frame under an open grid. */
export function sourceOf(object: ViewedObject, sheet: Sheet): TableSource {
  const dataset = datasetOf(object)
  if (dataset) return datasetSource(dataset, sheet)
  const listed = findGlobal(useEnvironmentStore.getState().environments, object.envName, object.accessPath)
  return (listed?.class ?? object.cls) === LAZY_TABLE_CLASS
    ? lazyTableSource(object, sheet)
    : objectSource(object, sheet)
}

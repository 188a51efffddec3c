import { rClient } from '../r/client'
import { isAccessPath, qualifiedPath } from '../r/code'
import type { ColumnInfo } from '../r/protocol'
import { useEnvironmentStore } from '../stores/environment'
import { type ObjectAddress, objectAt } from './listed-objects'
import { remembered } from './look-up'

/** `type` is the column's first class, or "unknown" for one that doesn't exist in R yet. */
export type ColumnDescriptor = ColumnInfo

const NO_COLUMNS: readonly ColumnDescriptor[] = []

async function askColumns(address: ObjectAddress): Promise<readonly ColumnDescriptor[]> {
  const { accessPath, envName } = address
  const path = qualifiedPath(accessPath, envName)
  // R evaluates the path of a database table, and a field may hold any code, half typed.
  if (!isAccessPath(path)) return NO_COLUMNS
  const object = objectAt(useEnvironmentStore.getState().environments, address)
  if (object?.class !== 'tbl_dbi') {
    const reply = await rClient.getObjectDataFrame(object?.name ?? accessPath, envName, accessPath, 0, 0)
    if (reply.success) return reply.columns
    // What isn't listed may be a database table inside a list.
    if (object) return NO_COLUMNS
  }
  const proxy = object?.tvikProxy
  const reply = await (proxy
    ? rClient.datasetPreview({ handle: proxy.handle, name: proxy.name }, { limit: 0 })
    : rClient.dbPreviewTbl(path, 0))
  if (!reply.success) return NO_COLUMNS
  // In R, a stored layer's geometry column has another name than in the database.
  return reply.columns.filter(({ name }) => !name.startsWith('_tvik_') && name !== proxy?.geometryColumn)
}

/** The columns of a table in memory or in a database; none for anything else. Never fails. */
export const lookUpColumns = remembered(askColumns, NO_COLUMNS)

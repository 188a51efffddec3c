/** What is made sure of before R's data is touched. Each check throws what the user is to be told. */

import { rClient } from '@/core/r/client'
import { checkAssignable } from '@/core/r/code'
import type { DatasetRef, GeometryColumnInfo } from '@/core/r/protocol'
import { type EditTarget, layerOf, spatialStore, stagedEditsOf } from '../edited-layer'
import { type EditedColumn, sameObject } from '../session'
import { refreshLayer } from '../stale-layers'
import { displacedRows } from './row-marks'

/** R's rows are no longer the ones that were edited. */
export class RowsChangedError extends Error {
  constructor({ accessPath }: EditedColumn) {
    super(
      `${accessPath} has changed in R, so its unsaved edits may no longer belong to their rows. ` +
        'They were kept and R was not touched: undo that change in R, or drop the edits.',
    )
  }
}

export async function describeColumn(target: EditedColumn): Promise<EditedColumn & GeometryColumnInfo> {
  const { accessPath, envName, columnName, colLib } = target
  const reply = await rClient.describeGeometryColumn(accessPath, envName, columnName)
  if (!reply.success) throw new Error(reply.error)
  return { ...reply, accessPath, envName, columnName, colLib }
}

export function checkTwoDimensional({ accessPath }: EditedColumn, hasZM: boolean) {
  if (!hasZM) return
  throw new Error(
    `Cannot edit ${accessPath}: its geometries have Z or M values, which editing would lose. Drop them first with sf::st_zm().`,
  )
}

/** All staged edits of an object go into one column. */
export function checkOneColumn(target: EditedColumn) {
  const other = Object.values(spatialStore().pendingEditMeta).find(
    (meta) => sameObject(meta, target) && meta.columnName !== target.columnName,
  )
  if (!other) return
  throw new Error(
    `Cannot edit the column '${target.columnName}' of ${target.accessPath} while its column '${other.columnName}' has staged edits. Save or discard them first.`,
  )
}

/** Brings the object's layer, if it has one, up to date with R. That fails when it has edits and R's rows changed. */
export async function checkLayerUnchanged(target: EditTarget) {
  const layer = layerOf(target)
  const outcome = layer && (await refreshLayer(layer.id))
  if (outcome === 'refused') throw new RowsChangedError(target)
  if (outcome === 'unknown') throw new Error(`Cannot compare the layer ${target.accessPath} with its object in R.`)
}

/** What has to hold before a row of an object in memory is drawn or added. */
export async function checkEditable(target: EditedColumn) {
  checkAssignable(target)
  checkOneColumn(target)
  const column = await describeColumn(target)
  checkTwoDimensional(target, column.hasZM)
  return column
}

export const stagedRows = (target: EditTarget) => stagedEditsOf(target).map(({ rowId }) => rowId)

export async function checkRowsInPlace(target: EditedColumn, rows: readonly number[]) {
  const displaced = await displacedRows(target)
  if (displaced.some((row) => rows.includes(row))) throw new RowsChangedError(target)
}

/** Makes sure that these positions, and those of the object's layer, still name the same rows in R. */
export async function checkRowsUnchanged(target: EditTarget, rows = stagedRows(target)) {
  const column = await describeColumn(target)
  await checkLayerUnchanged(target)
  await checkRowsInPlace(target, rows)
  return column
}

export async function checkDatasetEditable(target: EditedColumn, { handle, name, storedAt }: DatasetRef) {
  const reply = await rClient.datasetHasZM({ handle, name, storedAt })
  if (!reply.success) throw new Error(reply.error)
  checkTwoDimensional(target, reply.hasZM)
  return reply
}

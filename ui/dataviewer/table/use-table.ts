import { useEffect } from 'react'
import {
  dataViewerHoldsRows,
  registerDataViewerCellUpdate,
  registerDataViewerRowCheck,
  unregisterDataViewerCellUpdate,
} from '@/core/refresh-registry'
import { useEnvironmentStore } from '@/core/stores/environment'
import { useSelectionStore } from '@/layers/selection-store'
import { estimateColWidth } from '../grid/geometry'
import type { Sheet, WidthRule } from '../grid/sheet'
import { useSheet } from '../grid/use-sheet'
import { rowsAsSeen } from '../run-edit'
import { useReload } from '../use-reload'
import type { ViewedObject } from '../viewed-object'
import { findTvikProxy, sourceOf } from './source'

/** The type stands under the name in smaller letters; "character" must fit under "id". */
const widthWithType: WidthRule = ({ name, type }, samples) =>
  Math.max(estimateColWidth(name, samples), type.length * 6 + 18)

/** A table's sheet, kept in step with those who change the table from outside the grid and say so. */
export function useTable(object: ViewedObject) {
  const { accessPath, envName } = object
  const loaded = useSheet((offset, limit) => sourceOf(object, sheet).read(offset, limit), widthWithType)
  const sheet: Sheet = loaded[0]

  useReload(sheet, object)

  useEffect(() => {
    registerDataViewerCellUpdate(accessPath, envName, (updates) =>
      sheet.setCells(
        updates.flatMap(({ rowIdx, columnName, value }) => {
          const column = sheet.state.columns.findIndex(({ name }) => name === columnName)
          return column < 0 ? [] : [{ row: rowIdx, column, text: value }]
        }),
      ),
    )
    return () => unregisterDataViewerCellUpdate(accessPath, envName)
  }, [sheet, accessPath, envName])

  useEffect(() => {
    const { getSelection, clearSelection } = useSelectionStore.getState()
    // The console may have moved the selected rows while another tab was in front.
    const kept = getSelection(accessPath, envName)
    const holds = dataViewerHoldsRows(accessPath, envName, kept)
    void holds.then((same) => {
      if (!same && getSelection(accessPath, envName) === kept) clearSelection(accessPath, envName)
    })
    const check = async (rows: readonly number[]) => (rows !== kept || (await holds)) && rowsAsSeen(sheet, rows)
    registerDataViewerRowCheck(accessPath, envName, check)
    return () => {
      // A selection outlives its tab being in front, and the sheet still knows what was selected.
      const left = getSelection(accessPath, envName)
      const check = async (rows: readonly number[]) => rows !== left || rowsAsSeen(sheet, rows)
      registerDataViewerRowCheck(accessPath, envName, left.length > 0 ? check : null)
    }
  }, [sheet, accessPath, envName])

  // The selected positions are those of other rows now, and a repeated "Delete Rows" would take these.
  const { timesOutdated } = loaded[1]
  useEffect(() => {
    if (timesOutdated > 0) useSelectionStore.getState().clearSelection(accessPath, envName)
  }, [timesOutdated, accessPath, envName])

  // A new listing may bring a dataset a new handle, or end its being one. Other tables wait for "Refresh".
  useEffect(
    () =>
      useEnvironmentStore.subscribe(({ environments }, before) => {
        if (environments === before.environments) return
        const listings = [environments, before.environments]
        if (listings.some((listing) => findTvikProxy(listing, envName, accessPath))) void sheet.refresh()
      }),
    [sheet, accessPath, envName],
  )

  return loaded
}

/*
 * Checks row mappings against real outcomes: moves against the reordered list, and a deletion
 * through the announcement that updates the stored selection before it calls the listeners.
 */
import { expect, test } from 'vitest'
import { moveItem } from '@/dataviewer/grid/geometry'
import { announceRowChange } from '@/layers/announce-row-change'
import { useSelectionStore } from '@/layers/selection-store'
import { afterDeletion, afterMove, onRowsChanged } from './row-changes'

const ROWS = [0, 1, 2, 3, 4]

test('every row is found where a move puts it', () => {
  for (const from of ROWS) {
    for (const to of ROWS) {
      const moved = moveItem(ROWS, from, to)
      expect(ROWS.map(afterMove(from, to))).toEqual(ROWS.map((row) => moved.indexOf(row)))
    }
  }
})

test("a deletion moves the object's own selection along, before the listeners hear of it", () => {
  const { setSelection, getSelection } = useSelectionStore.getState()
  setSelection('df', '.GlobalEnv', [0, 2, 4, 11])
  setSelection('df', 'other', [4])
  const heard: number[][] = []
  const stop = onRowsChanged(() => heard.push(getSelection('df', '.GlobalEnv')))
  // Sorted and without the repeat, the deleted rows are 1, 2 and 10, so row 4 becomes 2, row 11
  // becomes 8 and the selected row 2 drops out.
  announceRowChange({ accessPath: 'df', envName: '.GlobalEnv', mapRow: afterDeletion([10, 2, 1, 2]) })
  stop()
  expect(heard).toEqual([[0, 2, 8]])
  expect(getSelection('df', 'other')).toEqual([4])
})

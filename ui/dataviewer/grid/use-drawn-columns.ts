import { useMemo } from 'react'
import { isNumberColumn } from '../column-types'
import type { DrawnColumn } from './GridRow'
import { rem } from './geometry'
import type { SheetState } from './sheet'

/** The columns in display order. A single column fills the width and keeps to the left, beside the row numbers. */
export function useDrawnColumns({ columns, colOrder, colWidths }: SheetState, singleColumn = false) {
  return useMemo(() => {
    const drawn: DrawnColumn[] = []
    let left = 0
    for (const index of colOrder) {
      const [column, width] = [columns[index], colWidths[index]]
      if (!column || !width) continue
      const style = singleColumn ? { flex: 1 } : { flex: 'none', width: rem(width) }
      drawn.push({ ...column, index, left, width, style, alignRight: !singleColumn && isNumberColumn(column.type) })
      left += width
    }
    return { columns: drawn, totalWidth: left }
  }, [columns, colOrder, colWidths, singleColumn])
}

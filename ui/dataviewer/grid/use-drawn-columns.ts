import { type CSSProperties, useMemo } from 'react'
import { type Column, isNumberColumn } from '@/core/column-types'
import { drawnStretch, rem } from './geometry'
import type { SheetState } from './sheet'

export type DrawnColumn = Column & {
  index: number
  /** In display order. */
  position: number
  left: number
  width: number
  style: CSSProperties
  alignRight: boolean
}

type Options = {
  /** The sideways offset and the width of the viewport. */
  left: number
  width: number
  /** This column is drawn wherever it lies, or its field would lose the focus. */
  edited: number | undefined
  /** One column that fills the width and keeps to the left, beside the row numbers. */
  singleColumn: boolean | undefined
}

/** The columns near the viewport, in display order. A margin stands for those left out before one. */
export function useDrawnColumns({ columns, colOrder, colWidths }: SheetState, options: Options) {
  const { start, end } = drawnStretch(options.left, options.width, columns.length)
  const { edited, singleColumn } = options
  return useMemo(() => {
    const drawn: DrawnColumn[] = []
    let left = 0
    let drawnUpTo = 0
    for (const [position, index] of colOrder.entries()) {
      const [column, width] = [columns[index], colWidths[index]]
      if (!column || !width) continue
      if (index === edited || (left + width > start && left < end)) {
        const style = singleColumn
          ? { flex: 1 }
          : { flex: 'none', width: rem(width), marginLeft: rem(left - drawnUpTo) }
        const alignRight = !singleColumn && isNumberColumn(column.type)
        drawn.push({ ...column, index, position, left, width, style, alignRight })
        drawnUpTo = left + width
      }
      left += width
    }
    return { columns: drawn, totalWidth: left, widthAfter: left - drawnUpTo }
  }, [columns, colOrder, colWidths, start, end, edited, singleColumn])
}

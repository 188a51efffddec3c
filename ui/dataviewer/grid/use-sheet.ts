import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { type ReadPage, Sheet, type WidthRule } from './sheet'

/** The sheet of a view, loaded when the view appears. A view shows one object all its life, so `read` is taken once. */
export function useSheet(read: ReadPage, widthOf?: WidthRule) {
  const [sheet] = useState(() => new Sheet(read, widthOf))
  useEffect(() => {
    void sheet.refresh()
    return () => sheet.want([])
  }, [sheet])
  return [sheet, useStore(sheet.store)] as const
}

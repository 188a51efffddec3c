/*
 * Condenses the staged edits of the spatial store into one group per key, with separate counts for
 * geometry edits and added rows, and words those counts for display. The groups are derived anew
 * when either store value changes, so nothing here has to be kept in step.
 */
import { useMemo } from 'react'
import { useSpatialStore } from '@/layers/spatial-store'
import { isGeometryEdit } from '@/layers/staged-edits'
import type { PendingEditMeta } from '@/layers/types'
import { displayName } from './session'

export type PendingEditGroup = {
  key: string
  meta: PendingEditMeta
  displayName: string
  geometryCount: number
  rowAddCount: number
}

export function usePendingEditGroups(): PendingEditGroup[] {
  const staged = useSpatialStore((state) => state.pendingGeometryEdits)
  const metas = useSpatialStore((state) => state.pendingEditMeta)
  return useMemo(
    () =>
      Object.entries(staged).flatMap(([key, edits]) => {
        const meta = metas[key]
        // A key without meta has no access path to name it by, and an emptied list has nothing to
        // count, so both yield no group.
        if (!meta || edits.length === 0) return []
        const geometryCount = edits.filter(isGeometryEdit).length
        return {
          key,
          meta,
          displayName: displayName(meta.accessPath),
          geometryCount,
          rowAddCount: edits.length - geometryCount,
        }
      }),
    [staged, metas],
  )
}

const plural = (count: number) => (count === 1 ? '' : 's')

/**
 * A count of zero becomes `false` and is filtered out: 1 and 3 give "1 geometry edit · 3 rows
 * added", 0 and 1 give just "1 row added".
 */
export function countsOf({ geometryCount, rowAddCount }: PendingEditGroup): string {
  return [
    geometryCount > 0 && `${geometryCount} geometry edit${plural(geometryCount)}`,
    rowAddCount > 0 && `${rowAddCount} row${plural(rowAddCount)} added`,
  ]
    .filter(Boolean)
    .join(' · ')
}

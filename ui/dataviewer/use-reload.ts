import { useEffect } from 'react'
import { registerDataViewerRefresh, unregisterDataViewerRefresh } from '@/core/refresh-registry'
import type { Sheet } from './grid/sheet'
import type { ViewedObject } from './viewed-object'

/** Lets those who change the object from outside the grid have it read anew. */
export function useReload(sheet: Sheet, { accessPath, envName }: ViewedObject) {
  useEffect(() => {
    registerDataViewerRefresh(accessPath, envName, () => void sheet.refresh())
    return () => unregisterDataViewerRefresh(accessPath, envName)
  }, [sheet, accessPath, envName])
}

/*
 * Turns an editor tab into a description of an R object and picks the view by its class. Classes
 * that are neither a matrix nor in the vector set go to the data frame view, an empty class
 * included.
 */
import { GLOBAL_ENV } from '@/core/r/code'
import { type EditorTab, useEditorStore } from '@/core/stores/editor'
import { MatrixView } from './MatrixView'
import { DataFrameView } from './table/DataFrameView'
import { VectorView } from './VectorView'
import type { ViewedObject } from './viewed-object'

const VECTOR_CLASSES = new Set(['numeric', 'character', 'integer', 'logical', 'factor', 'ordered', 'complex', 'Date'])

/** The body of a data-viewer tab. */
export function DataViewer({ tab }: { tab: EditorTab }) {
  const name = tab.objectName ?? ''
  // `||` makes an empty environment or path fall back as well, not just a missing one.
  const object: ViewedObject = {
    name,
    envName: tab.envName || GLOBAL_ENV,
    accessPath: tab.accessPath || name,
    cls: tab.objectClass ?? '',
  }
  // The new class is stored on the tab, so a converted vector comes up in another view.
  const setClass = (cls: string) => useEditorStore.getState().updateTabObjectClass(tab.id, cls)

  // The key gives another tab a fresh view, with no state carried over.
  if (object.cls === 'matrix') return <MatrixView key={tab.id} object={object} />
  if (VECTOR_CLASSES.has(object.cls)) return <VectorView key={tab.id} object={object} onClassChange={setClass} />
  return <DataFrameView key={tab.id} object={object} onClassChange={setClass} />
}

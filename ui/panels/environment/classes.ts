/** What can be done with an object, by its class. */
import { isDataFrame } from '@/core/r/data-frames'
import type { EnvironmentObject } from '@/core/r/protocol'
import { isRasterObject } from '@/map/add-layers'

export const VIEWABLE_VECTOR_CLASSES = ['numeric', 'character', 'integer', 'logical', 'factor', 'complex']
const SF_CLASSES = ['sf', 'sfc']

// The first class of a geometry column names its type, as in "sfc_POINT".
const isSf = (cls: string) => SF_CLASSES.includes(cls) || cls.startsWith('sfc_')

export const isTabularExportable = (object: EnvironmentObject) =>
  isDataFrame(object) || ['matrix', 'tbl_dbi'].includes(object.class)
export const isVectorExportable = (cls: string) => VIEWABLE_VECTOR_CLASSES.includes(cls)
export const isViewable = (object: EnvironmentObject) =>
  object.class === 'function' || isTabularExportable(object) || isVectorExportable(object.class) || isSf(object.class)

export function isMappable(object: EnvironmentObject): boolean {
  const { class: cls, tvikProxy } = object
  if (isRasterObject(object)) return true
  return tvikProxy ? tvikProxy.kind === 'sf' || tvikProxy.kind === 'geos' : isSf(cls)
}

/** What can be done with an object, by its first class. */
import type { EnvironmentObject } from '@/core/r/protocol'

const VIEWABLE_DATA_CLASSES = ['data.frame', 'data.table', 'tbl_df', 'tbl_dbi']
export const VIEWABLE_VECTOR_CLASSES = ['numeric', 'character', 'integer', 'logical', 'factor', 'complex']
const SF_CLASSES = ['sf', 'sfc']

// The first class of a geometry column names its type, as in "sfc_POINT".
const isSf = (cls: string) => SF_CLASSES.includes(cls) || cls.startsWith('sfc_')

export const isTabularExportable = (cls: string) => cls === 'matrix' || VIEWABLE_DATA_CLASSES.includes(cls)
export const isVectorExportable = (cls: string) => VIEWABLE_VECTOR_CLASSES.includes(cls)
export const isViewable = (cls: string) =>
  cls === 'function' || isTabularExportable(cls) || isVectorExportable(cls) || isSf(cls)

export function isMappable({ class: cls, tvikProxy }: EnvironmentObject): boolean {
  if (cls === 'SpatRaster') return true
  return tvikProxy ? tvikProxy.kind === 'sf' || tvikProxy.kind === 'geos' : isSf(cls)
}

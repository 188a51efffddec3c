import type { EnvironmentObject } from './protocol'

const FRAME_CLASSES = ['data.frame', 'data.table', 'tbl_df']

/**
 * A table in memory, also under a first class such as "grouped_df" or "spec_tbl_df". The classes "sf" and "tbl_dbi"
 * don't count: whoever takes them as well says so.
 */
export const isDataFrame = (object: Pick<EnvironmentObject, 'class' | 'isDataFrame'>) =>
  FRAME_CLASSES.includes(object.class) || (object.isDataFrame === true && object.class !== 'sf')

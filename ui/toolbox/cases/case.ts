/** Filled-in forms with what their result must be, worked out without the tool's own call. */
import { DEFAULT_CONDITION, type FilterCondition } from '../conditions'
import type { ToolValues } from '../model'

/** `check` is an R condition on the result `out`, or the error that the form must show. */
export type Case = [toolId: string, values: ToolValues, check: string | RegExp]

export const conds = (...list: Partial<FilterCondition>[]) =>
  JSON.stringify(list.map((condition) => ({ ...DEFAULT_CONDITION, ...condition })))

export const where = (col: string, op: string, rhsVal = '') => conds({ col, op, rhsVal })

/** What the tables of raster operations share. */
import { call } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { DatasetMeta, MetaByField, ToolOperation, ToolValues } from '../model'
import { dataset } from './fields'
import { dsRef, shareCrs } from './r-text'

export const raster = (id: string, label: string) => dataset(id, label, 'raster')
export const R_FIELD = raster('r', 'Raster')

export const BASIC_STATS = { mean: 'Mean', sum: 'Sum', min: 'Minimum', max: 'Maximum', median: 'Median' }
export const STATS_WITH_SD = { ...BASIC_STATS, sd: 'Std. deviation' }
export const STAT_OPTIONS = { ...BASIC_STATS, modal: 'Majority (modal)', sd: STATS_WITH_SD.sd }

export const funArgument = (values: ToolValues) => `fun = ${rStr(values.fun || 'mean')}`

/** A raster of a project database is used through its own variable. */
export const rr = (values: ToolValues, meta: MetaByField, field = 'r', fallback = 'raster') =>
  meta[field]?.path ?? (values[field] || fallback)

export const sfRef = (values: ToolValues, meta: MetaByField, field: string) => dsRef(values, meta, field, 'sf_data')

/** `input` as terra wants it beside `grid`. Given two reference systems, it answers with NA or not at all. */
export function matched(
  input: string,
  grid: string,
  [inputMeta, gridMeta]: readonly (DatasetMeta | undefined)[],
  more?: string,
): string {
  if (!shareCrs(inputMeta, gridMeta)) return call('tervik_match_crs', input, grid, more)
  return inputMeta?.cls === 'SpatRaster' ? input : `terra::vect(${input})`
}

/** The layer of a field, as terra wants it beside the raster of the field "r". */
export const matchedLayer = (values: ToolValues, meta: MetaByField, field: string, more?: string) =>
  matched(sfRef(values, meta, field), rr(values, meta), [meta[field], meta.r], more)

export function terraCrs(typed: string | undefined): string {
  const crs = (typed || '4326').trim()
  return rStr(/^\d+$/.test(crs) ? `EPSG:${crs}` : crs)
}

/** A name for a variable of a `local` block that doesn't hide the block's input. */
export const besides = (input: string, name: string) => (name === input ? `.${name}` : name)

export const yielding = (output: ToolOperation['output'], tools: readonly ToolOperation[]) =>
  tools.map((tool): ToolOperation => ({ ...tool, output }))

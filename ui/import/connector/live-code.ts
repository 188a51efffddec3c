/*
 * Writes the R code that loads one result of a live search, chosen by the source's dynamic type.
 * Ids, addresses, dates and keys pass through rStr wherever they are written here, so a
 * catalogue's answer stays text.
 */
import { rName, rStr } from '@/core/r/code'
import type { Keys } from '@/core/secrets'
import type { DynamicResult } from './live-search'
import { requestCode } from './request-code'
import {
  type DataSource,
  type DataSourceParam,
  joinLines,
  longCall,
  type ParamValues,
  text,
} from './sources/definition'

export const FRED_PARAMS: readonly DataSourceParam[] = [
  text('startDate', 'Start Date (YYYY-MM-DD, optional)', '', '2000-01-01'),
  text('endDate', 'End Date (YYYY-MM-DD, optional)', '', '2024-12-31'),
]

/**
 * An empty or missing date is handed on as it is, not wrapped into as.Date(""). With only an end
 * date, the call has no observation_start.
 */
const optionalDate = (typed: string | undefined) => typed && `as.Date(${rStr(typed)})`

/** The code for a result of any live catalogue but Kaggle's. */
export function buildDynamicCode(
  source: DataSource,
  { id, url = '', isJson }: DynamicResult,
  params: ParamValues,
  varName: string,
  keys: Keys,
): string {
  switch (source.dynamicType) {
    case 'socrata': {
      const token = keys.socrata ? `,\n  app_token = ${rStr(keys.socrata)}` : ''
      return `library(RSocrata)\n${rName(varName)} <- read.socrata(\n  ${rStr(url)}${token}\n)`
    }
    case 'fred': {
      const series = longCall('fredr', {
        series_id: rStr(id),
        observation_start: optionalDate(params.startDate),
        observation_end: optionalDate(params.endDate),
      })
      const keyLine = keys.fred ? `fredr_set_key(${rStr(keys.fred)})` : undefined
      return joinLines(['library(fredr)', keyLine, `${rName(varName)} <- ${series}`])
    }
    case 'ckan':
      // A CKAN result may have no CSV or JSON resource; its address is then empty and a comment
      // takes the place of the code.
      return url
        ? requestCode(varName, url, isJson ? 'json' : 'csv')
        : '# No downloadable resource URL found for this dataset'
    default:
      return ''
  }
}

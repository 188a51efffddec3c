/** One GET request with httr2, read into a variable. */
import { rName, rStr } from '@/core/r/code'
import { SHOW_REFUSAL } from '../providers/r-lines'

const BODY_READERS = {
  // Of two long ids, R would make one number.
  json: ['resp_body_json(response, simplifyVector = TRUE, bigint_as_char = TRUE) |>', '  as.data.frame()'],
  csv: ['tervik_read_csv(resp_body_raw(response))'],
  geojson: ['tervik_read_features(response, "GeoJSON")'],
}

export type BodyFormat = keyof typeof BODY_READERS

/** `steps` are calls between the request and its sending. The response holds the key, so it stays local. */
export function requestCode(varName: string, url: string, format: BodyFormat, steps: readonly string[] = []): string {
  const pipeline = [`response <- request(${rStr(url)})`, ...steps, SHOW_REFUSAL, 'req_perform()'].join(' |>\n    ')
  const body = [pipeline, ...BODY_READERS[format]].map((line) => `  ${line}`)
  return ['library(httr2)', `${rName(varName)} <- local({`, ...body, '})'].join('\n')
}

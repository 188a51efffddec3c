/** One GET request with httr2, read into a variable. */
import { rName, rStr } from '@/core/r/code'

const BODY_READERS = {
  json: ['resp_body_json(response, simplifyVector = TRUE) |>', '  as.data.frame()'],
  // httr2 ends a text at its first zero byte, and gives NA if it isn't in the encoding that the server names. Either
  // would read as a table without rows.
  csv: [
    'if (length(grepRaw(as.raw(0), resp_body_raw(response), fixed = TRUE)) > 0) {',
    '  stop("The answer is not plain text. It may be an archive, a workbook or UTF-16.")',
    '}',
    'text <- resp_body_string(response)',
    'if (is.na(text)) text <- resp_body_string(response, "latin1")',
    'read.csv(text = text)',
  ],
  // Given the text itself, GDAL would open whatever file or address it names.
  geojson: [
    'file <- tempfile(fileext = ".geojson")',
    'on.exit(unlink(file))',
    'writeBin(resp_body_raw(response), file)',
    'sf::st_read(file, drivers = "GeoJSON", quiet = TRUE)',
  ],
}

export type BodyFormat = keyof typeof BODY_READERS

/** `steps` are calls between the request and its sending. The response holds the key, so it stays local. */
export function requestCode(varName: string, url: string, format: BodyFormat, steps: readonly string[] = []): string {
  const pipeline = [`response <- request(${rStr(url)})`, ...steps, 'req_perform()'].join(' |>\n    ')
  const body = [pipeline, ...BODY_READERS[format]].map((line) => `  ${line}`)
  return ['library(httr2)', `${rName(varName)} <- local({`, ...body, '})'].join('\n')
}

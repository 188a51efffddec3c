/** The R code that reads a CKAN resource: from the DataStore, or as a file. */
import { rComment, rName, rStr } from '@/core/r/code'
import type { ConnectorQuery } from '../web/query'
import { actionUrl, type CkanResource } from './ckan-api'
import { buildFiltersJson, buildSelectSql } from './ckan-query'
import { boundPages } from './declared-numbers'
import { codeLines, queryArguments, READ_RECORDS, SHOW_REFUSAL } from './r-lines'

/** A raw string keeps SQL and JSON readable. R would not read every control character back from one. */
export function rRaw(text: string): string {
  // Escapes in the quoted form carry characters that the raw form may lose, so this test comes
  // before any choice of dashes.
  if (/\p{Cc}/u.test(text)) return rStr(text)
  let dashes = ''
  // Adds dashes until the end mark no longer occurs in the text. For `a)"b` the mark `)"` is found
  // and `)-"` is not, so the result is `r"-(a)"b)-"`.
  while (text.includes(`)${dashes}"`)) dashes += '-'
  return `r"${dashes}(${text})${dashes}"`
}

export function buildCkanSqlCode(baseUrl: string, resourceId: string, query: ConnectorQuery, varName: string): string {
  const name = rName(varName)
  // The single answer is put in a list because `boundPages` builds its code around `.pages`, as in
  // the paged variant. Its key must equal the one that `getMetadata` gives to `rememberNumbers`.
  // `SELECT *` also brings the search column `_full_text`, which is dropped.
  return `library(httr2)

# CKAN datastore SQL query — CKAN
.sql <- ${rRaw(buildSelectSql(resourceId, query))}
.resp <- request(${rStr(actionUrl(baseUrl, 'datastore_search_sql'))}) |>
  req_url_query(sql = .sql) |>
  ${SHOW_REFUSAL} |>
  req_perform() |>
  ${READ_RECORDS}
.pages <- list(.resp$result$records)
${name} <- ${boundPages(actionUrl(baseUrl, resourceId))}
${name}[["_full_text"]] <- NULL
if (isTRUE(.resp$result$records_truncated)) warning("The server sent only ", nrow(${name}), " rows; more may match.")`
}

export function buildCkanSearchCode(baseUrl: string, resourceId: string, query: ConnectorQuery, varName: string) {
  const [name, filters, q] = [rName(varName), buildFiltersJson(query), query.q.trim()]
  // The generated loop moves on by the rows received, not by the page size, so a server that sends
  // shorter pages loses none. It can overshoot: a limit of 1500 fetches two pages of 1000, and
  // `head` cuts the 2000 rows back. The offset is formatted because R may write 100000 as `1e+05`.
  return codeLines(
    'library(httr2)\n',
    '# CKAN datastore query — CKAN',
    `.base <- ${rStr(actionUrl(baseUrl, 'datastore_search'))}`,
    `.resource_id <- ${rStr(resourceId)}`,
    filters && `.filters <- ${rRaw(filters)}`,
    q && `.q <- ${rRaw(q)}`,
    '.page_size <- 1000L',
    `.max_rows <- ${query.limit}L\n`,
    '.pages <- list()',
    '.offset <- 0L',
    'repeat {',
    '  .resp <- request(.base) |>',
    '    req_url_query(',
    queryArguments(
      'resource_id = .resource_id',
      'limit = .page_size',
      'offset = format(.offset, scientific = FALSE)',
      filters && 'filters = .filters',
      q && 'q = .q',
    ),
    '    ) |>',
    `    ${SHOW_REFUSAL} |>`,
    '    req_perform() |>',
    `    ${READ_RECORDS}`,
    '  .recs <- .resp$result$records',
    '  if (is.null(.recs) || NROW(.recs) == 0) break',
    '  .pages[[length(.pages) + 1L]] <- as.data.frame(.recs, stringsAsFactors = FALSE)',
    '  .offset <- .offset + NROW(.recs)',
    '  if (.offset >= min(.max_rows, .resp$result$total)) break',
    '}',
    `${name} <- ${boundPages(actionUrl(baseUrl, resourceId))}`,
    `if (nrow(${name}) > .max_rows) ${name} <- utils::head(${name}, .max_rows)`,
  )
}

/** `name` and `url` are R code. */
type FileReader = { keys: string[]; code(name: string, url: string, extension: string): string }

/**
 * `mode = "wb"` matters on Windows, where a text download would alter the bytes of a workbook or a
 * Parquet file.
 */
const download = (url: string, extension: string) =>
  `.tmp <- tempfile(fileext = ${rStr(`.${extension}`)})\ndownload.file(${url}, .tmp, mode = "wb")`

/**
 * The order counts when extension and format disagree, because the first entry that matches either
 * one wins: `x.json` with the format `CSV` is read as CSV.
 */
const FILE_READERS: FileReader[] = [
  { keys: ['csv'], code: (name, url) => `${name} <- tervik_read_csv(${url})` },
  { keys: ['tsv', 'tab'], code: (name, url) => `${name} <- tervik_read_csv(${url}, sep = "\\t")` },
  { keys: ['json'], code: (name, url) => `${name} <- jsonlite::fromJSON(${url}, bigint_as_char = TRUE)` },
  {
    keys: ['geojson', 'kml', 'gpkg', 'gml', 'zip', 'shp', 'shapefile'],
    code: (name, url) => `${name} <- tervik_read_features(${url})`,
  },
  {
    keys: ['xlsx', 'xls'],
    // The address may have no extension when the format chose this reader, and the temporary file
    // is then named `.xlsx`.
    code: (name, url, extension) => `${download(url, extension || 'xlsx')}\n${name} <- readxl::read_excel(.tmp)`,
  },
  { keys: ['parquet'], code: (name, url) => `${download(url, 'parquet')}\n${name} <- arrow::read_parquet(.tmp)` },
]

export function buildCkanResourceDownloadCode({ url, format }: CkanResource, varName: string): string {
  // R's readers would as gladly open a file of this machine that the portal names.
  if (!/^(https?|ftps?):\/\//i.test(url)) return '# This resource has no downloadable file URL.'
  // The query goes first, or `/a.CSV?v=1.2` would end in `2`. What remains gives `csv`, while
  // `/v1.0/tabs` gives an empty string, since a slash follows its last dot.
  const extension = /\.(\w+)$/.exec(url.replace(/\?.*/s, ''))?.[1]?.toLowerCase() ?? ''
  const reader = FILE_READERS.find(({ keys }) => keys.includes(extension) || keys.includes(format.toLowerCase()))
  if (reader) return reader.code(rName(varName), rStr(url), extension)
  // Format and address come from the portal, so they are quoted and then written as comments;
  // nothing in them may become a line of code.
  return codeLines(
    rComment(`Unsupported resource format ${rStr(format)}. Download manually:`),
    rComment(`browseURL(${rStr(url)})`),
  )
}

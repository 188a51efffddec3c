import { isBareName, rName, rStr } from '@/core/r/code'
import type { EnvironmentObject } from '@/core/r/protocol'
import { isVectorExportable } from './classes'

export type ExportFormat = 'csv' | 'txt' | 'xlsx' | 'r'

const DATA_FRAME_ARGUMENTS = ['row.names', 'check.rows', 'check.names', 'fix.empty.names', 'stringsAsFactors']

type Exported = Pick<EnvironmentObject, 'name' | 'class' | 'tvikProxy'>

/** The rows of a database, without the key that we added and with geometries as text: no format takes them raw. */
function lazyTable(path: string, kind?: string): string {
  if (kind === 'geos') return `data.frame(geometry = geos::geos_write_wkt(tvik_materialize(${path})))`
  if (!kind) return `dplyr::select(as.data.frame(tvik_collect(${path})), !dplyr::any_of("_tvik_rowid"))`
  if (kind !== 'sf') return `tvik_materialize(${path})`
  const asText = 'function(x) if (inherits(x, "sfc")) sf::st_as_text(x, digits = 15) else x'
  return `list2DF(lapply(tvik_materialize(${path}), ${asText}))`
}

function dataExpression(path: string, { name, class: cls, tvikProxy }: Exported): string {
  if (cls === 'tbl_dbi') return lazyTable(path, tvikProxy?.kind)
  if (cls === 'matrix') return `as.data.frame(${path})`
  if (!isVectorExportable(cls)) return path
  // data.frame() would change any other name, or take the vector for an option and give no column at all.
  const isPlain = isBareName(name) && !DATA_FRAME_ARGUMENTS.includes(name)
  return isPlain ? `data.frame(${name} = ${path})` : `setNames(data.frame(${path}), ${rStr(name)})`
}

/** The kept text has the comments, but R 4.2 cuts it wrongly after a letter outside ASCII on its line. */
const AS_SOURCE = String.raw`options <- c("keepNA", "keepInteger", "niceNames", "showAttributes", "digits17")
  text <- function(x, ...) paste(deparse(x, control = c(options, ...)), collapse = "\n")
  is_whole <- try(text(str2lang(text(data, "useSource"))) == text(str2lang(text(data))), silent = TRUE)
  data <- text(data, if (isTRUE(is_whole)) "useSource")`

/** R code that gets `data` ready, and the call that writes it to the file `part`. */
const WRITERS: Record<ExportFormat, (name: string) => [prepare: string, write: string]> = {
  csv: () => ['force(data)', 'write.csv(data, part, row.names = FALSE)'],
  txt: () => ['force(data)', 'write.table(data, part, sep = "\\t", row.names = FALSE, quote = FALSE)'],
  xlsx: () => ['force(data)', 'tervik_write_xlsx(data, part)'],
  r: (name) => [AS_SOURCE, `writeLines(c(paste0(${rStr(`${rName(name)} <- `)}, data), ""), part)`],
}

/**
 * `path` reaches the object from the global environment. The file is replaced only by a whole one, and in plain R,
 * which tells of a full disk or a failed renaming by a mere warning.
 */
export function buildExportCode(path: string, object: Exported, format: ExportFormat, filePath: string): string {
  const [prepare, write] = WRITERS[format](object.name)
  return `(function(data, file) {
  ${prepare}
  if (file.exists(file) && file.access(file, 2) != 0) stop("No permission to write ", file)
  part <- tempfile(".export-", dirname(file))
  on.exit(unlink(part, expand = FALSE))
  withCallingHandlers(warning = function(w) stop(conditionMessage(w), call. = FALSE), {
    ${write}
    if (file.exists(file)) Sys.chmod(part, file.mode(file), use_umask = FALSE)
    invisible(file.rename(part, file))
  })
})(${dataExpression(path, object)}, normalizePath(${rStr(filePath.replaceAll('\\', '/'))}, mustWork = FALSE))`
}

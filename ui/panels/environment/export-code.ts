import { isBareName, rName, rStr } from '@/core/r/code'
import type { EnvironmentObject } from '@/core/r/protocol'
import { isVectorExportable } from './classes'

export type ExportFormat = 'csv' | 'txt' | 'xlsx' | 'r'

// "useSource" keeps the comments; the others are deparse's defaults, for a function that has no source.
const DEPARSE_CONTROL = 'c("useSource", "keepNA", "keepInteger", "niceNames", "showAttributes")'

const DATA_FRAME_ARGUMENTS = ['row.names', 'check.rows', 'check.names', 'fix.empty.names', 'stringsAsFactors']

type Exported = Pick<EnvironmentObject, 'name' | 'class' | 'tvikProxy'>

/** The rows of a database, without the key that we added and with geometries as text: no format takes them raw. */
function lazyTable(path: string, kind?: string): string {
  if (kind === 'geos') return `data.frame(geometry = geos::geos_write_wkt(tvik_materialize(${path})))`
  if (kind !== 'sf') return `as.data.frame(dplyr::select(${path}, !dplyr::any_of("_tvik_rowid")))`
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

/** `path` reaches the object from the global environment. */
export function buildExportCode(path: string, object: Exported, format: ExportFormat, filePath: string): string {
  const file = rStr(filePath.replaceAll('\\', '/'))
  const data = dataExpression(path, object)
  const source = `paste(deparse(${path}, control = ${DEPARSE_CONTROL}), collapse = "\n")`
  return {
    csv: `write.csv(${data}, ${file}, row.names = FALSE)`,
    txt: `write.table(${data}, ${file}, sep = "\\t", row.names = FALSE, quote = FALSE)`,
    xlsx: `writexl::write_xlsx(${data}, ${file})`,
    r: `writeLines(c(paste0(${rStr(`${rName(object.name)} <- `)}, ${source}), ""), con = ${file})`,
  }[format]
}

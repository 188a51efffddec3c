import { call, textsArgument } from '@/core/r/calls'
import { isBareName, rName, rStr } from '@/core/r/code'
import type { EnvironmentObject } from '@/core/r/protocol'
import { isVectorExportable } from './classes'

export type ExportFormat = 'csv' | 'txt' | 'xlsx' | 'r'

const DATA_FRAME_ARGUMENTS = ['row.names', 'check.rows', 'check.names', 'fix.empty.names', 'stringsAsFactors']

type Exported = Pick<EnvironmentObject, 'name' | 'class' | 'tvikProxy'>

const GEOMETRY_AS_TEXT =
  'function(x) if (inherits(x, "sfc")) sf::st_as_text(x, digits = 15) else if (inherits(x, "geos_geometry")) geos::geos_write_wkt(x) else x'

/** No format takes geometries raw. */
const withTexts = (table: string) => `list2DF(lapply(${table}, ${GEOMETRY_AS_TEXT}))`

/** The rows of a database, without the key that we added. */
function lazyTable(path: string, kind?: string): string {
  if (kind === 'geos') return `data.frame(geometry = geos::geos_write_wkt(tvik_materialize(${path})))`
  if (!kind) return `dplyr::select(as.data.frame(tvik_collect(${path})), !dplyr::any_of("_tvik_rowid"))`
  if (kind !== 'sf') return `tvik_materialize(${path})`
  return withTexts(`tvik_materialize(${path})`)
}

function dataExpression(path: string, { name, class: cls, tvikProxy }: Exported): string {
  if (cls === 'tbl_dbi') return lazyTable(path, tvikProxy?.kind)
  if (cls === 'matrix') return `as.data.frame(${path})`
  if (!isVectorExportable(cls)) return path
  // data.frame() would change any other name, or take the vector for an option and give no column at all.
  const isPlain = isBareName(name) && !DATA_FRAME_ARGUMENTS.includes(name)
  return isPlain ? `data.frame(${name} = ${path})` : `setNames(data.frame(${path}), ${rStr(name)})`
}

/** True for a table, such as one joined with a layer, in which R would write geometries as bare code full of commas. */
export const holdsGeometries = (path: string, object: Exported) =>
  `any(vapply(${dataExpression(path, object)}, inherits, NA, c("sfc", "geos_geometry")))`

/** True for a table that writexl alone would change. */
export const changesInExcel = (path: string, object: Exported) => `!.is_plain_sheet(${dataExpression(path, object)})`

/** What R says of the object, where it asks for more than the plain statement. */
export type ExportNeeds = {
  /** Of a function, the options with which `deparse` loses nothing. */
  control?: readonly string[]
  changesInExcel?: boolean
  holdsGeometries?: boolean
}

/** `data` and `file` are R code. */
function statement(format: ExportFormat, name: string, data: string, file: string, needs: ExportNeeds): string {
  if (format === 'csv') return call('write.csv', data, file, 'row.names = FALSE')
  if (format === 'txt') return call('write.table', data, file, 'sep = "\\t"', 'row.names = FALSE', 'quote = FALSE')
  if (format === 'xlsx') return call(needs.changesInExcel ? 'tervik_write_xlsx' : 'writexl::write_xlsx', data, file)
  const text = call('deparse', data, textsArgument('control', needs.control ?? []))
  return `writeLines(c(paste0(${rStr(`${rName(name)} <- `)}, paste(${text}, collapse = "\n")), ""), con = ${file})`
}

/**
 * The statement that the console shows, and what runs: that statement on a new file, which takes the old one's place
 * only when it is whole. `path` reaches the object from the global environment.
 */
export function buildExportCode(
  path: string,
  object: Exported,
  format: ExportFormat,
  filePath: string,
  needs: ExportNeeds = {},
): { shown: string; run: string } {
  const file = rStr(filePath.replaceAll('\\', '/'))
  const table = dataExpression(path, object)
  const data = needs.holdsGeometries ? withTexts(table) : table
  const write = statement(format, object.name, '.data', '.part', needs)
  const check = format === 'xlsx' && !needs.changesInExcel ? '; .check_workbook(.part)' : ''
  return {
    shown: statement(format, object.name, data, file, needs),
    run: `local({
  .data <- ${data}
  invisible(.replace_file(${file}, function(.part) { ${write}${check} }))
})`,
  }
}

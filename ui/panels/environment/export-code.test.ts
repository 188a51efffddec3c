import { expect, test } from 'vitest'
import { buildExportCode } from './export-code'

test.each([
  ['x', 'numeric', 'csv', 'write.csv(data.frame(x = e$x), "C:/out/a", row.names = FALSE)'],
  ['x', 'matrix', 'txt', 'write.table(as.data.frame(e$x), "C:/out/a", sep = "\\t", row.names = FALSE, quote = FALSE)'],
  ['x', 'tbl_df', 'xlsx', 'writexl::write_xlsx(e$x, "C:/out/a")'],
  ['row.names', 'factor', 'xlsx', 'writexl::write_xlsx(setNames(data.frame(e$row.names), "row.names"), "C:/out/a")'],
] as const)('%s, a %s, as %s', (name, cls, format, code) => {
  expect(buildExportCode(`e$${name}`, { name, class: cls }, format, 'C:\\out\\a')).toBe(code)
})

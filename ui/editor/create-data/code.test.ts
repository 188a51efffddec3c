/*
 * Pins down the exact R code that buildCode writes and the class that createdClass reports for it.
 * The first table runs both functions on the same columns, so that the two cannot drift apart
 * unnoticed. The second varies just the CRS text and compares the end of the generated geometry
 * call.
 */
import { expect, test } from 'vitest'
import { buildCode, createdClass, type DataKind, type NewColumn } from './code'

/**
 * The formula is a space and not an empty string, so these cases also prove that a formula of mere
 * whitespace counts as blank.
 */
const column = (name: string, type: string, more: Partial<NewColumn> = {}): NewColumn => {
  return { id: name, name, type, formula: ' ', sfGeomType: 'POINT', sfCrs: '4326', sfSetAsGeom: false, ...more }
}
const geom = column('geom', 'sf', { sfSetAsGeom: true })
const POINTS = 'sf::st_as_sfc(rep("POINT EMPTY", 2), crs = 4326)'

// A row holds the kind, the columns, the expected class and the expected lines of code. The
// geometry flag has to be ignored for a vector, a matrix and a geos column. In the matrix case the
// second column alone has a formula, hence the single assignment, to x[, 2].
test.each<[DataKind, NewColumn[], string, string[]]>([
  ['vector', [column('a', 'numeric')], 'numeric', ['x <- numeric(2)']],
  ['vector', [geom], 'character', ['x <- character(2)']],
  [
    'matrix',
    [geom, column('say "hi"', 'Date', { formula: ' 1:2 ' })],
    'matrix',
    ['x <- matrix(NA, nrow = 2, ncol = 2)', 'colnames(x) <- c("geom", "say \\"hi\\"")', 'x[, 2] <- 1:2'],
  ],
  [
    'tibble',
    [column('day', 'Date'), geom],
    'sf',
    [
      'x <- tibble::tibble(',
      '  day = as.Date(rep(NA, 2)),',
      `  geom = ${POINTS}`,
      ')',
      'x <- sf::st_sf(x, sf_column_name = "geom")',
    ],
  ],
  [
    'data.frame',
    [column('my col', 'factor'), column('was_sf', 'geos', { sfSetAsGeom: true })],
    'data.frame',
    [
      'x <- data.frame(',
      '  `my col` = factor(rep(NA, 2)),',
      '  was_sf = geos::as_geos_geometry(rep("POINT EMPTY", 2)),',
      '  check.names = FALSE,',
      '  stringsAsFactors = FALSE',
      ')',
    ],
  ],
  [
    'data.frame',
    [column('my geom', 'sf')],
    'data.frame',
    ['x <- data.frame(', '  row.names = seq_len(2),', '  stringsAsFactors = FALSE', ')', `x$\`my geom\` <- ${POINTS}`],
  ],
  [
    'data.table',
    [column('geom', 'sf'), column('n', 'integer')],
    'data.table',
    ['x <- data.table::data.table(', '  n = integer(2)', ')', `x[, geom := ${POINTS}]`],
  ],
  [
    'data.table',
    [geom],
    'sf',
    ['x <- data.table::data.table(geom = rep(NA, 2))', `x[, geom := ${POINTS}]`, 'x <- sf::st_as_sf(x)'],
  ],
  [
    'data.table',
    [column('key', 'integer')],
    'data.table',
    ['x <- data.table::as.data.table(list(', '  key = integer(2)', '))'],
  ],
])('a %s (%#)', (kind, columns, rClass, lines) => {
  // The padded name checks trimming: the code must say x.
  expect(buildCode(' x ', 2, columns, kind)).toBe(lines.join('\n'))
  expect(createdClass(columns, kind)).toBe(rClass)
})

// Numbers, quoted texts and calls with parentheses pass as R code; the last two inputs are
// neither, so they must come out quoted, with inner quotes escaped.
test.each([
  ['', '2))'],
  ['"EPSG:3301"', '2), crs = "EPSG:3301")'],
  ['sf::st_crs(nz)', '2), crs = sf::st_crs(nz))'],
  ['EPSG:3301', '2), crs = "EPSG:3301")'],
  ['GEOGCRS["WGS 84"]', '2), crs = "GEOGCRS[\\"WGS 84\\"]")'],
])('the CRS %j', (sfCrs, end) => {
  const code = buildCode('x', 2, [column('g', 'sf', { sfCrs })], 'data.frame')
  // What follows the comma after EMPTY is compared: a blank CRS leaves 2)) and no crs argument.
  expect(code.split('EMPTY", ')[1]).toBe(end)
})

/*
 * Checks how a path decides the format and the variable name, and which extensions the database
 * panel offers.
 */
import { expect, test } from 'vitest'
import { detectFormat, LOAD_DATA_EXTS, varNameFromPath } from './formats'

// The last row shows the order of steps: the extension goes, "2020 sales-final" becomes
// "2020_sales_final", and the leading digit then brings the prefix "data_".
test.each([
  ['DATA.CSV', 'csv', 'DATA'],
  ['/maps/roads.north.GPKG', 'spatial', 'roads.north'],
  ['x.json', 'json_tabular', 'x'],
  ['x.geojson', 'geojson', 'x'],
  ['_dem.hgt', 'raster', 'data__dem'],
  ['archive.tar.gz', 'csv', 'archive.tar'],
  ['/a.shp/README', 'csv', 'README'],
  ['C:\\data\\2020 sales-final.xls', 'excel', 'data_2020_sales_final'],
])('%s is read as %s into %s', (path, format, name) => {
  expect([detectFormat(path), varNameFromPath(path)]).toEqual([format, name])
})

test('the database panel offers every extension but those of rasters', () => {
  expect([LOAD_DATA_EXTS.size, LOAD_DATA_EXTS.has('fgb'), LOAD_DATA_EXTS.has('tif')]).toEqual([22, true, false])
})

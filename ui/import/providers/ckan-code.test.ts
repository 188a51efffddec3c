/*
 * Checks the R code for CKAN resources by running it in a real R session against files from a
 * local web server. The first three tests let R read strings and files back and compare what it
 * got, or how it refused, with a table of expectations. They share a long time limit because
 * starting R and loading its packages is slow. The last test needs no R: it looks at the generated
 * text and requires that it loads nothing.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { runR } from '../../../tests/support/r'
import { runReaders } from '../../../tests/support/readers'
import { scratchFolder } from '../../../tests/support/scratch'
import { serve } from '../../../tests/support/web-server'
import { zip } from '../../../tests/support/zip'
import { loadsNothing } from '../run-import'
import { buildCkanResourceDownloadCode, rRaw } from './ckan-code'

const R_TIME_LIMIT = 120_000
const FUNCTIONS = fileURLToPath(new URL('../../../r/functions.R', import.meta.url))

/**
 * Lets a test vary just the two properties that choose a reader, the address and the format. The
 * variable name holds a space, so the generated code has to quote it as R wants.
 */
const codeOf = (url: string, format = '') =>
  buildCkanResourceDownloadCode({ id: 'r', name: 'r', url, format, datastoreActive: false }, 'my data')

test('R reads every raw string back', { timeout: R_TIME_LIMIT }, async () => {
  // The first two texts contain the end mark of a raw string with no dash and with one dash, so
  // they need one and two dashes. The line break in the last one sends `rRaw` to an ordinary
  // quoted string.
  const texts = ['a)"b', 'a)"b)-"c', 'ends)', ')")-', '\\n é', 'a\r\nb']
  const output = await runR(`cat(jsonlite::toJSON(c(${texts.map(rRaw).join(', ')})))`)
  expect(JSON.parse(output)).toEqual(texts)
})

test('files are read by their extension or their format', { timeout: R_TIME_LIMIT }, async () => {
  const [shapes = '', workbook = ''] = (
    await runR('cat(system.file("shape", package = "sf"), readxl::readxl_example("clippy.xlsx"), sep = "\\n")')
  ).split('\n')
  const parts = ['shp', 'shx', 'dbf'].map((part) => [`in/nc.${part}`, readFileSync(join(shapes, `nc.${part}`))])
  // The same shapefile with its names in capitals, folder included, to show that parts are found
  // whatever their case.
  const shouted = parts.map(([name, content]) => [String(name).toUpperCase(), content])
  const links = '<kml><NetworkLink><Link><href>a.kml</href></Link></NetworkLink></kml>'
  const place = '<kml><Placemark><Point><coordinates>1,2</coordinates></Point></Placemark></kml>'
  // The library refuses to write such a name.
  const harmless = (await zip({ 'xx/evil.shp': 'x' })).toString('latin1')
  // The result is a piece of the line that R prints: rows and columns when the file is read,
  // otherwise part of the error. `/v1.0/tabs` has a dot but no extension, so its format must
  // choose the reader, while `/a.CSV?v=1.2` must be recognised despite the capitals and the dot in
  // its query.
  const files: [path: string, format: string, content: string | Buffer, result: string][] = [
    ['/a.CSV?v=1.2', '', 'a,b\n1,2\n', '1 2'],
    ['/v1.0/tabs', 'TSV', 'a\tb\tc\n1\t2\t3\n', '1 3'],
    ['/old.csv', '', Buffer.from('a,Höhe\nAl,5\'11"\nBo,6\n', 'latin1'), '2 2'],
    ['/pots.csv', '', 'id,place,n\n1,"by a lake,1\n2,8" pot,1\n3,a,1\n', 'Line 2 has a quotation mark'],
    ['/gone.csv', '', '<!DOCTYPE html><html><body>Moved</body></html>', 'sent no table: Moved'],
    ['/later.csv', '', '{"status":"Pending"}', 'sent no table: {"status":"Pending"}'],
    ['/a.json', '', '[{"a":1},{"a":2}]', '2 1'],
    ['/refused.gml', '', '<a><ExceptionText>No such type</ExceptionText></a>', 'sent no layer: No such type'],
    ['/a.geojson', '', '{"type":"Point","coordinates":[1,2]}', '1 1'],
    ['/sheet', 'XLSX', readFileSync(workbook), '4 2'],
    ['/shapes', 'SHP', await zip(Object.fromEntries(parts)), '100 15'],
    ['/shapes.zip', '', await zip(Object.fromEntries(shouted)), '100 15'],
    ['/places.kmz', 'KML', await zip({ 'doc.kml': place }), '1 '],
    ['/layers.kmz', 'KML', await zip({ 'doc.kml': links, 'layers/a.kml': place }), '1 '],
    ['/texts.zip', '', await zip({ 'a.txt': 'x' }), 'holds no shapefile'],
    ['/evil.zip', '', Buffer.from(harmless.replaceAll('xx/evil', '../evil'), 'latin1'), 'outside its folder'],
  ]
  const url = await serve((request, response) => response.end(files.find(([path]) => path === request.url)?.[2]))
  // Every piece of code travels as an R string and is parsed inside `tryCatch`, so one that fails
  // to parse or run yields its message and the rest still run.
  const codes = files.map(([path, format]) => rStr(codeOf(url + path, format)))
  const output = await runR(`source(${rStr(FUNCTIONS)}, chdir = TRUE)
  for (code in c(${codes.join(', ')})) {
    result <- tryCatch({ capture.output(eval(parse(text = code))); dim(\`my data\`) }, error = conditionMessage)
    cat(result, "\\n")
  }
  stopifnot(!file.exists(file.path(tempdir(), "evil.shp")))`)
  // Compared line by line, so a result has to stay on one line. R's own `stopifnot` has by then
  // checked that the archive entry with `..` in its name left no file in the parent folder.
  expect(output.trim().split('\n')).toEqual(files.map(([, , , result]) => expect.stringContaining(result)))
})

test('of several layers the first with rows is read, and the others are named', { timeout: R_TIME_LIMIT }, async () => {
  const place = '<Placemark><Point><coordinates>1,2</coordinates></Point></Placemark>'
  // `Empty` comes first and must be passed over, so `Huts` with its one row is read. `Day "1"` has
  // more rows but comes later, and its quotation marks must survive in the message.
  const folders = { Empty: '', Huts: place, 'Day "1"': place + place, Inns: place }
  const kml = Object.entries(folders).map(([name, places]) => `<Folder><name>${name}</name>${places}</Folder>`)
  const folder = scratchFolder({ 'a.kml': `<kml><Document>${kml.join('')}</Document></kml>` })
  await runR(
    `points <- sf::st_sf(id = 1:2, geometry = sf::st_sfc(sf::st_point(1:2), sf::st_point(3:4)))
    sf::st_write(points[0, ], "a.shp", quiet = TRUE)
    for (file in c("b.shp", "c.shp")) sf::st_write(points, file, quiet = TRUE)`,
    { cwd: folder },
  )
  // `a` has no rows, `b` and `c` have two each, so the archive repeats the case of the KML file
  // with shapefiles.
  const shapes = readdirSync(folder).filter((name) => /\.(shp|shx|dbf)$/.test(name))
  const archive = await zip(Object.fromEntries(shapes.map((name) => [`z/${name}`, readFileSync(join(folder, name))])))
  writeFileSync(join(folder, 'z.zip'), archive)
  // The file's bytes are wrapped in a response object, which spares this test a web server. The
  // path is relative: the first reader below sets the working folder and the second relies on it.
  const read = (file: string) => `dim(tervik_read_features(httr2::response(body = readBin("${file}", "raw", 1e6))))[1]`
  const outcomes = await runReaders({
    kml: `setwd(${rStr(folder)}); ${read('a.kml')}`,
    zip: read('z.zip'),
  })
  expect(outcomes).toEqual({
    kml: { value: 1, said: [expect.stringMatching(/layer "Huts".* has: Day "1", Inns\./)] },
    zip: { value: 2, said: [expect.stringMatching(/layer "b".* has: c\./)] },
  })
})

// An empty address and two that point into the local machine, all with a format that could be
// read, and a web address whose format can't. The line breaks in the last would put `stop()` on a
// line of its own if they reached the code unescaped.
test.each([
  ['', 'CSV'],
  ['/etc/passwd', 'CSV'],
  ['file:///etc/passwd', 'CSV'],
  ['https://example.org/a\nstop()', 'PDF\nstop()'],
])('%j gives only comments', (url, format) => {
  expect(loadsNothing(codeOf(url, format))).toBe(true)
})

/*
 * Checks the loading of data files at two levels against one running app and its R session. The
 * script tests take a file through detection, preview and code building, run the resulting R code,
 * and let an R expression judge the variable it made. The dialog tests drive the same path through
 * the window and compare the console, the grid, the tabs and R. Both draw on sample files put into
 * the app's folder before the first test, some written from here and some made by R packages. The
 * app and its session are shared, so variables and tabs outlive the test that made them, and one
 * dialog test builds on the tab opened by the test before it.
 */
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import type { DataPreview, DelimitedLayout } from '@/core/r/protocol'
import { detectFormat, FORMATS, type LoadOptions } from '@/import/load/formats'
import { type AddedColumn, buildLoadCode, type LoadColumn } from '@/import/load/load-code'
import { loadColumn, previewRequest } from '@/import/load/preview'
import { type App, launchApp } from './support/app'
import { tabTitles } from './support/core'
import { GridDriver } from './support/grid'
import { loadData } from './support/load-data'
import { entriesOf, PanelDriver } from './support/panels'
import { writeFiles } from './support/scratch'

/**
 * Wrapped in local() so that helpers such as elev, late and towns don't stay in the session, where
 * a test could find them by mistake. Several samples are shaped for one edge: late has its first
 * value in row 1200 after 1199 NAs, ids holds 100000, which R tends to print as 1e+05, and
 * plan.gpkg has an empty layer, a filled one and a table without geometry. The class rasters are
 * stored as floats although their values are whole.
 */
const SAMPLES = `local({
  file.copy(c(
    readr::readr_example("mtcars.csv"), readxl::readxl_example(c("datasets.xlsx")), readxl::readxl_example("datasets.xls"),
    system.file("examples", paste0("iris.", c("sas7bdat", "sav", "dta")), package = "haven"),
    system.file("shape", paste0("nc.", c("shp", "shx", "dbf", "prj")), package = "sf"),
    system.file("ex/elev.tif", package = "terra")
  ), ".")
  elev <- terra::rast("elev.tif")
  terra::writeRaster(ceiling(elev / 200), "classes.tif", datatype = "FLT4S")
  terra::writeRaster(c(elev * 1.1, ceiling(elev / 200)), "slopes.tif", datatype = "FLT4S")
  write.table(cars, "cars.tsv", sep = "\\t", row.names = FALSE)
  write.table(data.frame(name = c("oak", 'the "big" elm'), old = c(TRUE, NA), seeds = exp(c(1, 40))), "trees.txt")
  jsonlite::write_json(cars, "cars.json")
  readODS::write_ods(list(cars = cars, women = women), "two.ods")
  late <- data.frame(id = 1:1200, late = c(rep(NA, 1199), 2000.5))
  writexl::write_xlsx(late, "late.xlsx")
  writexl::write_xlsx(data.frame(id = c(100000, 0.5, NA), kind = c(100000, NA, 2)), "ids.xlsx")
  readODS::write_ods(late, "late.ods")
  nc <- sf::st_read("nc.shp", quiet = TRUE)
  towns <- sf::st_sf(Name = c("Bern", "Chur"), geometry = sf::st_as_sfc(c("POINT (7.4 46.9)", "POINT (9.5 46.8)"), 4326))
  for (file in c("towns.geojson", "towns.kml")) sf::st_write(towns, file, quiet = TRUE)
  sf::st_write(nc, "two.gpkg", "counties", quiet = TRUE)
  sf::st_write(towns, "two.gpkg", "towns", quiet = TRUE)
  sf::st_write(towns[0, ], "plan.gpkg", "planned", quiet = TRUE)
  sf::st_write(towns, "plan.gpkg", "built", quiet = TRUE)
  sf::st_write(data.frame(style = "red"), "plan.gpkg", "styles", quiet = TRUE)
  if (requireNamespace("arrow", quietly = TRUE)) {
    grades <- data.frame(plain = factor(c(30, 10)), ranked = ordered(c(30, 10)))
    arrow::write_parquet(grades, "grades.parquet")
    arrow::write_feather(grades, "grades.feather")
  }
})`

/**
 * Repeated twice and three times in watch.gpx, which makes the five rows of track_points and the
 * elevation of 410 that the layer test reads back.
 */
const TRACK_POINT = '<trkpt lat="47" lon="8"><ele>410</ele><time>2026-05-01T08:00:00Z</time></trkpt>'

/**
 * The x coordinate is the length of the name, so the loaded point tells which folder it came from:
 * "Huts" gives 4 and the empty name gives 0.
 */
const folder = (name: string) =>
  `<Folder><name>${name}</name><Placemark><Point><coordinates>${name.length},2</coordinates></Point></Placemark></Folder>`

/**
 * Buffers stand where the bytes matter. Node's latin1 writes each character below 256 as one byte,
 * so \x80 and \x93 become single bytes that windows-1252 reads as the euro sign and a curly quote,
 * while \x81 has no character there. In open.csv each data line ends in a comma and so has four
 * fields under three headings, a shape in which read.csv takes the first column for row names. The
 * first line of semicolons.txt is there to be skipped.
 */
const FILES = {
  'nameless.kml': `<kml><Document>${folder('Huts')}${folder('')}</Document></kml>`,
  'watch.gpx': `<gpx version="1.1" creator="Watch" xmlns="http://www.topografix.com/GPX/1/1"><trk><name>Run</name>
    <trkseg>${TRACK_POINT.repeat(2)}</trkseg><trkseg>${TRACK_POINT.repeat(3)}</trkseg></trk></gpx>`,
  '2020 trees.csv': 'species,height,zip,note\noak,20,02134,a\nelm,N/A,10001,b\n',
  'next.csv': 'bush,berries\nelder,400\n',
  'semicolons.txt': 'A note\n1;a\n2;x\n',
  'commas.csv': 'x;y;z;n\n-0,5;1.234,5;1.5;7,0\nn/a;-1.000.000,25;n/a;"8,0"\n;1.234;194,2;\n',
  'western.csv': Buffer.from('town\nÉlan\n', 'latin1'),
  'latin1.csv': Buffer.from('Élan,n\nÉté,1\n', 'latin1'),
  'utf16.csv': Buffer.from('\ufeffHöhe,Ort\n1.5,Zürich\n', 'utf16le'),
  'cp1252.csv': Buffer.from('Élan,n\n\x80 5,1\n\x81,2\n\x93c\x94,3\n', 'latin1'),
  'codes.csv': 'zip,month,sex\n10001,10,F\n02134,2,F\n,NA,\n',
  'inches.csv': 'name,size,id\nAl,5\'11",1234567890123456788\nBo,6,1\nCy,6\'2",1234567890123456789\n',
  'open.csv': 'id,size,note\n1,10,100,\n2,20,200,\n',
  'answers.csv': '"answer"\n"yes"\n""\n"no\n\nnever"\n',
  'mixed.csv': 'name,size\n"Lee, Al",5\'11"\nBo,6\n',
  'dates.csv': 'iso,us,packed\n2020-02-01,01/02/2020,20200201\nn/a,,\n',
}

/**
 * Assigned in beforeAll, so code that runs while the tests are being collected must not read these
 * two.
 */
let app: App
let grid: GridDriver

// SAMPLES writes to "." while the tests read from app.dir, so this relies on the R session working
// in that folder.
beforeAll(async () => {
  app = await launchApp()
  grid = new GridDriver(app)
  writeFiles(app.dir, FILES)
  await app.r(SAMPLES)
})
// The optional call keeps a failed launch from being hidden behind a second error about an
// undefined app.
afterAll(() => app?.close())
// Tests that provoke R errors or refusals pass this check too, so those must not end up in
// app.errors.
afterEach(() => expect(app.errors).toEqual([]))

describe('the script', () => {
  // The settings a case starts from; a case names just what differs.
  const DEFAULTS: LoadOptions = {
    delimiter: ',',
    hasHeader: true,
    skipRows: 0,
    encoding: 'UTF-8',
    naStrings: 'NA',
    sheet: '',
    crsOverride: '',
    layerName: '',
  }

  // The keys of edits are column names as the preview gives them. A key that matches no previewed
  // column has no effect and raises no error.
  type Choices = Partial<LoadOptions> & {
    varName?: string
    edits?: Record<string, Partial<LoadColumn>>
    added?: Partial<AddedColumn>[]
  }

  /** Previews and loads the file as the dialog does, and gives the previewed columns. */
  async function load(file: string, { varName = 'x', edits = {}, added = [], ...settings }: Choices) {
    // The settings come after DEFAULTS in the spread and so win. The result is a fresh object,
    // which matters because the layout is written into it below and must not leak into the next
    // case.
    const [filePath, format, options] = [join(app.dir, file), detectFormat(file), { ...DEFAULTS, ...settings }]
    const ask = <Fields>(route: string) => app.request<Fields>(route, previewRequest(filePath, format, options))
    // A raster has no columns to preview, so the request is left out and an empty list goes on to
    // the code builder.
    const previewed = format === 'raster' ? [] : (await ask<{ result: DataPreview }>('/data/preview')).result.columns
    // The layout has to be in the options before buildLoadCode runs, since the script is built
    // from them.
    if (FORMATS[format].kind === 'tabular') {
      options.layout = (await ask<{ layout: DelimitedLayout }>('/data/layout')).layout
    }
    // An edit is laid over the column's starting values, so { type: 'numeric' } keeps the name and
    // whatever else loadColumn set.
    const columns = previewed.map((column) => ({ ...loadColumn(column), ...edits[column.name] }))
    // Fills up the fields that a case leaves out, so that { name: 'ripe', type: 'logical' }
    // becomes a column with an empty formula.
    const newColumns = added.map(
      (column): AddedColumn => ({ id: '', name: '', type: 'character', formula: '', ...column }),
    )
    // A failure in R rejects here with a message starting "R failed: ", which the date test relies
    // on.
    await app.r(buildLoadCode({ varName, filePath, format, options, columns, newColumns }))
    return previewed
  }

  const asNumber: Partial<LoadColumn> = { type: 'numeric' }
  const asNumbers: Choices = { edits: { plain: { type: 'numeric' }, ranked: { type: 'integer' } } }

  // Each claim is R code about the loaded variable x. In slopes.tif, reprojection must give the
  // first layer many new values, as interpolation does, while the second keeps exactly 1, 2 and 3.
  // In commas.csv a column may mix notations: "1.234,5" must become 1234.5 and a lone "1.234" in
  // that column 1234, while "1.5" beside "194,2" stays 1.5. In ids.xlsx, 100000 must turn into the
  // text "100000", and the factor levels must be in numeric order, 2 before 100000.
  test.for<[file: string, choices: Choices, claim: string]>([
    ['mtcars.csv', {}, 'all.equal(x, mtcars, check.attributes = FALSE)'],
    ['cars.tsv', {}, 'all.equal(x, cars)'],
    ['trees.txt', { delimiter: '' }, 'identical(x$old, c(TRUE, NA)) && all.equal(x$seeds, exp(c(1, 40)))'],
    [
      'semicolons.txt',
      { delimiter: ';', skipRows: 1, hasHeader: false, naStrings: 'NA, x' },
      'identical(x, data.frame(V1 = 1:2, V2 = c("a", NA)))',
    ],
    ['datasets.xlsx', { sheet: 'mtcars' }, 'identical(x$mpg, mtcars$mpg)'],
    ['datasets.xls', { sheet: 'mtcars', skipRows: 1, hasHeader: false }, 'identical(x[[1]], mtcars$mpg)'],
    ['two.ods', { sheet: 'women' }, 'identical(x$height, women$height)'],
    ['cars.json', {}, 'all.equal(x, cars)'],
    ['grades.parquet', asNumbers, 'identical(x$plain, c(30, 10)) && identical(x$ranked, c(30L, 10L))'],
    ['grades.feather', asNumbers, 'identical(x$plain, c(30, 10)) && identical(x$ranked, c(30L, 10L))'],
    ['iris.sas7bdat', {}, 'all.equal(as.vector(x[[1]]), iris[[1]])'],
    ['iris.sav', {}, 'all.equal(as.vector(x[[1]]), iris[[1]])'],
    ['iris.dta', {}, 'all.equal(as.vector(x[[1]]), iris[[1]], tolerance = 1e-6)'],
    ['towns.geojson', { crsOverride: ' EPSG:3857 ' }, 'sf::st_crs(x)$epsg == 3857 && x$Name[2] == "Chur"'],
    ['nc.shp', {}, 'inherits(x, "sf") && nrow(x) == 100'],
    ['towns.kml', {}, 'identical(x$Name, c("Bern", "Chur"))'],
    ['two.gpkg', { layerName: ' towns ' }, 'identical(x$Name, c("Bern", "Chur"))'],
    ['elev.tif', { crsOverride: '3857' }, 'terra::crs(x, describe = TRUE)$code == "3857"'],
    ['classes.tif', { crsOverride: '3857' }, 'identical(terra::unique(x)[[1]], c(1, 2, 3))'],
    [
      'slopes.tif',
      { crsOverride: '3857' },
      'nrow(terra::unique(x[[1]])) > 2 * nrow(terra::unique(terra::rast("slopes.tif")[[1]])) && identical(terra::unique(x[[2]])[[1]], c(1, 2, 3))',
    ],

    ['latin1.csv', { encoding: 'latin1' }, 'identical(x$Élan, "Été")'],
    ['utf16.csv', { encoding: 'UTF-16' }, 'identical(x$Höhe, 1.5) && x$Ort == "Zürich"'],
    ['cp1252.csv', { encoding: 'windows-1252' }, 'identical(x$Élan[-2], c("€ 5", "“c”")) && all(validUTF8(x$Élan))'],
    ['inches.csv', {}, `identical(x$size, c("5'11\\"", "6", "6'2\\"")) && x$id[1] == "1234567890123456788"`],
    [
      'open.csv',
      { edits: { note: { type: 'character' } } },
      'identical(x, data.frame(id = 1:2, size = c(10L, 20L), note = c("100", "200")))',
    ],
    ['answers.csv', {}, 'identical(x, data.frame(answer = c("yes", "", "no\\n\\nnever")))'],
    ['late.xlsx', {}, 'identical(x$late[1200], 2000.5)'],
    ['late.ods', {}, 'identical(x$late[1200], 2000.5)'],
    [
      'ids.xlsx',
      { edits: { id: { type: 'character' }, kind: { type: 'factor' } } },
      'identical(x$id, c("100000", "0.5", NA)) && identical(x$kind, factor(c("100000", NA, "2"), c("2", "100000")))',
    ],
    ['2020 trees.csv', { edits: { zip: { type: 'character' } } }, 'identical(x$zip, c("02134", "10001"))'],
    ['2020 trees.csv', { edits: { height: { type: 'numeric' } } }, 'identical(x$height, c(20, NA))'],
    [
      'codes.csv',
      { edits: { zip: { type: 'factor' }, month: { type: 'factor' }, sex: { type: 'factor' } } },
      'identical(x, data.frame(zip = factor(c("10001", "02134", NA)), month = factor(c(10, 2, NA)), sex = factor(c("F", "F", NA))))',
    ],
    [
      'commas.csv',
      { delimiter: ';', edits: { x: asNumber, y: asNumber, z: asNumber, n: { type: 'integer' } } },
      'identical(x, data.frame(x = c(-0.5, NA, NA), y = c(1234.5, -1000000.25, 1234), z = c(1.5, NA, 194.2), n = c(7:8, NA)))',
    ],
    ['dates.csv', { edits: { iso: { type: 'Date' } } }, 'identical(x$iso, as.Date(c("2020-02-01", NA)))'],
  ])('reads %s with %j', async ([file, choices, claim], { skip }) => {
    // SAMPLES writes the grades files just when arrow is installed, so the file's presence answers
    // for the package. The name is tested first, which spares the other rows the trip to R.
    skip(
      file.startsWith('grades') && (await app.r('cat(file.exists("grades.parquet"))')) === 'FALSE',
      'arrow is not installed',
    )
    const previewed = await load(file, choices)
    // all.equal gives a description instead of FALSE when values differ, so a claim made of it
    // alone prints the difference in the failure message.
    expect(await app.r(`cat(${claim})`)).toBe('TRUE')
    // Compares names and their order, since a preview that renamed a column differently from the
    // load would attach the user's edits to the wrong one. Rasters were not previewed.
    if (!file.endsWith('.tif'))
      expect(previewed.map(({ name }) => name)).toEqual((await app.r('writeLines(names(x))')).split('\n'))
  })

  test('the preview has the types that the load will give', async () => {
    // The heights are 20 and N/A: once N/A counts as missing, what is left is an integer column.
    expect(await load('2020 trees.csv', { naStrings: 'N/A' })).toContainEqual({ name: 'height', type: 'integer' })
    // The sole value of this column is in row 1200, so a guess from the first thousand rows would
    // see nothing but NA.
    expect(await load('late.xlsx', {})).toContainEqual({ name: 'late', type: 'numeric' })
  })

  test('formulas see the columns, under names that R would not take bare', async () => {
    // A decoy in the global environment. A formula that missed the columns would use -1 and give
    // -2 where 800 is expected.
    await app.r('berries <- -1')
    // The name next is a reserved word in R and needs backticks. The excluded column carries a
    // formula that would stop the script and a type that "elder" can't take, so neither may run.
    // Of the added columns, the first has blanks around its name to be trimmed and the last has a
    // blank name, which must be left out.
    await load('next.csv', {
      varName: 'next',
      edits: { berries: { formula: ' berries * 2 ' }, bush: { include: false, type: 'Date', formula: 'stop()' } },
      added: [{ name: ' per day ', formula: 'berries / 8' }, { name: 'ripe', type: 'logical' }, { name: ' ' }],
    })
    // Added formulas see the edited columns: 400 * 2 = 800, and then 800 / 8 = 100, not 50.
    // Without check.names = FALSE, data.frame would rename "per day" to per.day.
    const expected = 'data.frame(berries = 800, `per day` = 100, ripe = NA, check.names = FALSE)'
    expect(await app.r(`cat(identical(\`next\`, ${expected}))`)).toBe('TRUE')
  })

  test('a factor is cast to the numbers it shows', async () => {
    // The type is changed after loadColumn has seen a factor, as when the user picks another type
    // in the dialog.
    const column: LoadColumn = { ...loadColumn({ name: 'f', type: 'factor' }), type: 'numeric' }
    const code = buildLoadCode({
      varName: 'x',
      filePath: '',
      format: 'parquet',
      options: DEFAULTS,
      columns: [column],
      newColumns: [],
    })
    // The pattern has no g flag and the dot stops at a line break, so just the first line, the one
    // that reads the file, is swapped for a factor made on the spot. This way the cast is tested
    // without arrow. A plain as.numeric would give the level codes: the levels are 10 and 30, so
    // 30 and 10 would come out as 2 and 1.
    expect(await app.r(`${code.replace(/.*/, 'x <- data.frame(f = factor(c(30, 10)))')}\ncat(x$f)`)).toBe('30 10')
  })

  test('a date that R would misread stops the script', async () => {
    // as.Date tries year first and would read 01/02/2020 as 20 February of the year 1 without
    // complaint. The pattern also demands that the message quotes the offending value.
    await expect(load('dates.csv', { edits: { us: { type: 'Date' } } })).rejects.toThrow(/^R failed: .*01\/02\/2020/)
    await expect(load('dates.csv', { edits: { packed: { type: 'Date' } } })).rejects.toThrow(/^R failed: .*20200201/)
  })
})

describe('the dialog', () => {
  // Takes a function and not the app, because this line runs at collection, before beforeAll has
  // assigned it. This load works the dialog and is a different one from the load of the script
  // tests.
  const { dialog, button, row, open, browse, load } = loadData(() => app)

  /** Keeps the window's next request to a route back until the result is called. */
  async function hold(route: string) {
    // A promise runs its executor at once, so release is the real resolver by the time the
    // function returns.
    let release = () => {}
    const released = new Promise<void>((resolve) => {
      release = resolve
    })
    // Holds back a single request; later ones to the same route pass, so a second preview can
    // overtake the first. Await hold before the click that sends the request, or the request slips
    // through.
    await app.page.route(`**${route}`, (request) => released.then(() => request.continue()), { times: 1 })
    return async () => {
      // The wait is set up before the release, since a fast answer could otherwise arrive unseen.
      // Waiting for finished() as well means the whole body has come when the caller goes on.
      const answer = app.page.waitForResponse(`**${route}`)
      release()
      await (await answer).finished()
    }
  }

  test('previews, trims and loads a file; console, tab and R agree', async () => {
    await open()
    expect(await button('Load').isDisabled()).toBe(true)
    await browse('2020 trees.csv')
    // An R name can't start with a digit or hold a blank, so the suggestion gets a prefix and an
    // underscore.
    expect(await dialog().getByLabel('Variable name').inputValue()).toBe('data_2020_trees')
    // Filled in before the preview, so that height is previewed as an integer column and not as
    // text.
    await dialog().getByLabel('NA strings').fill('NA, N/A')
    await button('Preview Columns').click()
    await row('note').getByRole('button', { name: 'Exclude column' }).click()
    await row('zip').getByLabel('Type').selectOption('character')
    await button('Add Column').click()
    // The added column has no name yet, so this click must be refused and the dialog stay open.
    await button('Load').click()
    expect(await dialog().getByRole('alert').textContent()).toBe('All added columns must have a name')

    await dialog().getByPlaceholder('column name').fill('size')
    // The formula is typed with keys that also mean something to the dialog. Escape must not close
    // it, Tab must complete "hei" to "height", and Enter must not start the load; the text has to
    // end as log(height).
    await dialog().getByPlaceholder('e.g. col1 + col2').click()
    const { keyboard } = app.page
    await keyboard.type('lo')
    await keyboard.press('Escape')
    await keyboard.type('g')
    await keyboard.press('Enter')
    await keyboard.type('(hei')
    await keyboard.press('Tab')
    await keyboard.type(')')
    await keyboard.press('Enter')
    expect(await button('Load').isEnabled()).toBe(true)
    await load()

    const x = 'data_2020_trees'
    // The order of the lines counts: read, drop, cast, then add, so the added formula works on
    // finished columns. The colClasses entry keeps the zero of 02134 while reading; the later
    // as.character could not bring it back.
    expect((await entriesOf(app, 'input')).at(-1)?.split('\n')).toEqual([
      `> ${x} <- read.csv("${app.dir}/2020 trees.csv", header = TRUE, skip = 0, sep = ",", encoding = "UTF-8", na.strings = c("NA", "N/A"), colClasses = c("zip" = "character"), stringsAsFactors = FALSE)`,
      `${x} <- ${x}[, !names(${x}) %in% c("note"), drop = FALSE]`,
      `${x}$zip <- as.character(${x}$zip)`,
      `${x}$size <- with(${x}, log(height))`,
    ])
    await expect
      .poll(() => grid.headers())
      .toEqual(['species character', 'height integer', 'zip character', 'size numeric'])
    await expect.poll(() => grid.column(3)).toEqual(['02134', '10001'])
    expect(await app.r(`cat(identical(${x}$size, c(log(20), NA)))`)).toBe('TRUE')
  })

  test('another file in the same variable shows in the open tab', async () => {
    const tabs = await tabTitles(app)
    await open()
    // The name is typed before the file is chosen, so this also checks that choosing a file leaves
    // a typed name alone. The variable and its tab come from the test above.
    await dialog().getByLabel('Variable name').fill('data_2020_trees')
    await browse('next.csv')
    await load()
    // Column 1 must hold the new file's value while the titles stay equal: the open tab was
    // refilled, and no second one was added.
    await expect.poll(() => grid.column(1)).toEqual(['elder'])
    expect(await tabTitles(app)).toEqual(tabs)
  })

  test('a file that R would misread is refused with its line', async () => {
    await open()
    await browse('mixed.csv')
    // Loads without a preview, so the check on quotation marks can't depend on one. Exactly one
    // alert is expected.
    await button('Load').click()
    await expect
      .poll(() => dialog().getByRole('alert').allTextContents())
      .toEqual([expect.stringMatching(/^Line 2 has a quotation mark/)])
    await button('Cancel').click()
  })

  test('Enter loads the chosen file, with advice when it is not in UTF-8', async () => {
    await open()
    await browse('western.csv')
    await app.page.keyboard.press('Enter')
    await dialog().getByRole('alert').getByText('Line 2 is not written in UTF-8.').waitFor()
    await dialog().getByLabel('Header row').uncheck()
    await load()
    // The encoding was left as it was, so the advice from the dialog is expected among the
    // console's errors as well.
    expect((await entriesOf(app, 'error')).at(-1)).toMatch(/^Line 2 is not written in UTF-8\./)
  })

  test("loads a workbook's second sheet under a name with a blank, after showing R's errors", async () => {
    await open()
    await browse('two.ods')
    // A locator looks the element up anew at each use, so this one serves both the text field and
    // the list of sheets that takes its place after a successful preview.
    const sheet = dialog().getByLabel(/^Sheet/)
    await sheet.fill('absent')
    await button('Preview Columns').click()
    expect(await dialog().getByRole('alert').textContent()).toMatch(/sheet/i)
    await button('Load').click()
    // After R has failed, the button must come back, so that the user can correct the sheet and
    // try again.
    await expect.poll(() => button('Load').isEnabled()).toBe(true)
    expect(await dialog().getByRole('alert').textContent()).toMatch(/sheet/i)

    // An empty name stands for the first sheet, which the field then shows by its name, "cars".
    await sheet.fill('')
    await button('Preview Columns').click()
    await row('speed').waitFor()
    expect(await sheet.inputValue()).toBe('cars')
    await sheet.selectOption('women')
    await button('Refresh Columns').click()
    await row('weight').waitFor()
    await dialog().getByLabel('Variable name').fill('my data')
    await app.page.keyboard.press('Enter')
    await expect.poll(() => grid.headers()).toEqual(['height numeric', 'weight numeric'])
    expect(await tabTitles(app)).toContainEqual(expect.stringMatching(/^my data \[/))
  })

  test('"Load file…" loads the second layer of a GeoPackage, reprojected', async () => {
    const databases = new PanelDriver(app, 'Databases')
    await databases.show()
    await databases.button('Choose…').click()
    await app.chooseFile(app.dir)
    await databases.choose('two.gpkg', 'Load file…')
    // The match is exact because a looser one would also accept labels that merely contain
    // "Layer".
    await dialog().getByLabel('Layer', { exact: true }).fill('towns')
    await dialog().getByLabel('CRS override').fill('3857')
    await button('Preview Columns').click()
    await row('geom').getByText('geometry').waitFor()
    // AREA belongs to the counties layer. Counted after geom has appeared, its absence shows that
    // the preview is of towns and not still empty.
    expect(await row('AREA').count()).toBe(0)
    await load()
    await expect.poll(() => grid.column(1)).toEqual(['Bern', 'Chur'])
    expect(await tabTitles(app)).toContain('two [sf]')
    // In EPSG:3857 a degree of longitude is about 111319.49 metres, so 7.4 degrees give 823764.
    // Coordinates left in degrees would print 7.
    expect(await app.r('cat(round(sf::st_coordinates(two)[1]))')).toBe('823764')
  })

  test('the one layer that holds something loads at once, and of several the user chooses', async () => {
    await open()
    // The layer planned has no rows and styles has no geometry, which leaves built, so no question
    // may come up.
    await browse('plan.gpkg')
    await load()
    expect(await app.r('cat(plan$Name)')).toBe('Bern Chur')

    await open()
    await browse('watch.gpx')
    await button('Load').click()
    const layer = dialog().getByRole('combobox', { name: 'Layer' })
    // The layers are listed with their row counts: one track, and 2 + 3 = 5 points from its two
    // segments.
    await expect
      .poll(() => layer.locator('option').allTextContents())
      .toEqual(['tracks (1 row)', 'track_points (5 rows)'])
    await layer.selectOption('track_points')
    await button('Preview Columns').click()
    await row('ele').waitFor()
    await load()
    expect(await app.r('cat(nrow(watch), watch$ele[1])')).toBe('5 410')

    await open()
    await browse('nameless.kml')
    await button('Load').click()
    await dialog().getByText('This file has several layers.').waitFor()
    // Chosen by position, as the folder has no name to go by. The x coordinate 0 below proves that
    // this was the one loaded; Huts would give 4.
    await layer.selectOption({ index: 1 })
    await load()
    expect(await app.r('cat(sf::st_coordinates(nameless)[1])')).toBe('0')

    await open()
    await browse('two.gpkg')
    await dialog().getByLabel('Layer', { exact: true }).fill('cities')
    await button('Load').click()
    await expect
      .poll(() => dialog().getByRole('alert').allTextContents())
      .toEqual(['There is no layer "cities" in this file. It has: counties, towns.'])
    await button('Cancel').click()
  })

  // The variable still has to exist in R as a SpatRaster, although the window shows no sign of a
  // new tab.
  test('a GeoTIFF has no preview and opens no tab', async () => {
    const tabs = await tabTitles(app)
    await open()
    await browse('elev.tif')
    expect(await button('Preview Columns').count()).toBe(0)
    await load()
    expect(await app.r('cat(class(elev))')).toBe('SpatRaster')
    expect(await tabTitles(app)).toEqual(tabs)
  })

  test('a late preview is dropped, and a late load leaves the next opening alone', async () => {
    await open()
    await browse('mtcars.csv')
    // The preview of mtcars.csv is held back while cars.tsv is chosen and previewed, so its answer
    // arrives last. The column mpg must not show up afterwards.
    const answerPreview = await hold('/data/preview')
    await button('Preview Columns').click()
    await browse('cars.tsv')
    await button('Preview Columns').click()
    await row('speed').waitFor()
    await answerPreview()

    // Now the load itself is held back: the dialog is cancelled and opened again before R answers.
    // The new opening must stay open and without a file when the result comes in.
    const answerLoad = await hold('/r/execute')
    await button('Load').click()
    expect(await row('mpg').count()).toBe(0)
    await button('Cancel').click()
    await open()
    await answerLoad()
    // The title says mtcars although the file chosen last is cars.tsv: the name suggested with the
    // first file stayed.
    await app.page.getByText('mtcars [data.frame]').waitFor()
    await dialog().getByText('No file selected').waitFor()
    await button('Cancel').click()
  })
})

/*
 * Compares the server's raster tiles, table writes and dataset pages with the bare R calls that do
 * the core of the same work. The setup starts one server, opens a database through it and leaves
 * con, other and rows in its R session for the tests to use. Each comparison goes through measure,
 * which gives both medians; compare turns them into a ratio, while the page test reports their
 * difference.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { median, report, timeOf } from './figure'
import { type BareServer, startServer } from './server'

let server: BareServer
let handle: string

beforeAll(async () => {
  server = await startServer()
  const filePath = join(server.folder, 'bench.Tvik')
  await server.send('/db/create', { filePath })
  handle = JSON.parse(String(await server.send('/db/open', { filePath }))).handle
  // The function rows needs an n divisible by 5, since gl(5, n / 5) makes five groups of n / 5
  // rows: 200,000 each for a million.
  await server.run(`
    con <- .tvik_get_con(${rStr(handle)})
    # In a file of its own, or our checkpoints would finish its writing.
    other <- DBI::dbConnect(duckdb::duckdb(${rStr(join(server.folder, 'bare.duckdb'))}, shared_home = FALSE))
    rows <- function(n) data.frame(x = sin(1:n), n = 1:n, group = gl(5, n / 5), label = rep_len(month.name, n), day = .Date(1:n %% 9000))
  `)
})
afterAll(() => server.stop())

/** Takes turns, so that a busy moment of the machine hits both sides. */
async function measure(rounds: number, ours: () => Promise<unknown>, bare: string) {
  const ourTimes: number[] = []
  const bareTimes: number[] = []
  for (let round = 0; round < rounds; round++) {
    ourTimes.push(await timeOf(ours, 1))
    bareTimes.push(await server.timeInR(bare, 1))
  }
  const [time, baseline] = [median(ourTimes), median(bareTimes)]
  return { time, baseline, detail: `${time.toFixed(1)} ms against ${baseline.toFixed(1)} ms` }
}

async function compare(name: string, limit: number, rounds: number, ours: () => Promise<unknown>, bare: string) {
  const { time, baseline, detail } = await measure(rounds, ours, bare)
  report({ name, value: time / baseline, limit, unit: 'times', detail })
}

test('tiles of a large GeoTIFF', async () => {
  await server.run(`
    hills <- terra::rast(volcano, extent = terra::ext(1700000, 1761000, 5900000, 5987000), crs = "EPSG:2193")
    hills <- terra::disagg(hills, 60, method = "bilinear", filename = ${rStr(join(server.folder, 'hills.tif'))})
  `)
  await server.send('/raster/register', { name: 'hills', layerId: 'hills' })
  // Each tile once, or the cache would answer.
  const inside = Array.from({ length: 41 }, (_, i) => `13/${8062 + (i % 7)}/${4986 + Math.floor(i / 7)}`)
  const tile = (place: string | undefined) => server.send(`/raster/tile/hills/${place}.png`)
  // The tile's bytes are written into the R code as numbers and decoded there, so the baseline
  // encodes the picture of a real tile.
  await server.run(`picture <- png::readPNG(as.raw(c(${[...(await tile('13/8065/4985'))]})))`)
  const bare = `
    window <- tempfile(fileext = ".tif")
    options <- c("-te", .tervik_raster_tile_bbox(13, 8065, 4985), "-ts", 256, 256, "-r", "near")
    sf::gdal_utils("warp", .tervik_env$raster_layers$hills$warped_path, window, options)
    png::writePNG(picture)
  `
  // The number of rounds is read before the first pop, so 41 rounds use up exactly 41 tiles.
  await compare('raster tile against bare warp and PNG', 1.5, inside.length, () => tile(inside.pop()), bare)

  const close = Array.from({ length: 41 }, (_, i) => `16/${64517 + (i % 7)}/${39881 + Math.floor(i / 7)}`)
  await server.run(`picture <- png::readPNG(as.raw(c(${[...(await tile('16/64520/39880'))]})))`)
  // This baseline reprojects the source file itself, where the one above cuts its window from the
  // raster already warped.
  const bareFromSource = `
    window <- tempfile(fileext = ".tif")
    options <- c("-t_srs", "EPSG:3857", "-et", 0.01, "-te", .tervik_raster_tile_bbox(16, 64520, 39880), "-ts", 256, 256, "-r", "near")
    .tervik_offline(sf::gdal_utils("warp", terra::sources(hills), window, options))
    png::writePNG(picture)
  `
  await compare(
    'close tile against bare warp of the source and PNG',
    1.5,
    close.length,
    () => tile(close.pop()),
    bareFromSource,
  )

  // The first place was already fetched for the baseline above; the second is the corner of the
  // tile grid, far from the raster.
  for (const [name, place] of Object.entries({ 'cached tile': '13/8065/4985', 'blank tile': '13/0/0' })) {
    report({ name, value: await timeOf(() => tile(place), 201), limit: 2, unit: 'ms' })
  }
})

test('saving a million rows', async () => {
  await server.run('million <- rows(1e6)')
  let saved = 0
  // The counter gives each save a table of its own, t0 to t8 over the nine rounds.
  const save = () => server.send('/db/import-object', { handle, sourceVarName: 'million', targetName: `t${saved++}` })
  const bare = 'DBI::dbWriteTable(other, basename(tempfile()), million)'
  await compare('saving a million rows against dbWriteTable', 1.3, 9, save, bare)
})

test('the first page of ten million rows', async () => {
  await server.send('/db/import-object', { handle, sourceVarName: 'rows(1e7)', targetName: 'large' })
  const page = () => server.send('/dataset/preview', { handle, name: 'large', offset: 0, limit: 500 })
  const bare = 'DBI::dbGetQuery(con, "SELECT * FROM data_large ORDER BY _tvik_rowid LIMIT 500")'
  // Calls measure directly because the figure is what the app adds to the query in milliseconds,
  // not a ratio.
  const { time, baseline, detail } = await measure(21, page, bare)
  report({
    name: 'first 500 of ten million rows, over the bare query',
    value: time - baseline,
    limit: 10,
    unit: 'ms',
    detail,
  })
})

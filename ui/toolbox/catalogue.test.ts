/** Every tool of both catalogues, run as its form runs it, against the real server with only base packages attached. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, qualifiedPath, rStr } from '@/core/r/code'
import { fetchEnvironments } from '@/core/r/environments'
import { useSessionStore } from '@/core/stores/session'
import { useSelectionStore } from '@/layers/selection-store'
import { currentPackages, runR } from '../../tests/support/r'
import { ok, r, type SessionServer, startSessionServer } from '../../tests/support/session-server'
import { type Case, where } from './cases/case'
import { QUERY_CASES } from './cases/queries'
import { RASTER_CASES } from './cases/rasters'
import { TABLE_CASES } from './cases/tables'
import { VECTOR_CASES } from './cases/vectors'
import { WIDE_CASES } from './cases/wide'
import { initValues, isPipeable, type ToolValues } from './model'
import { ALL_TOOLS } from './operations/catalogue'
import { ALL_SELECTION_TOOLS } from './operations/queries'
import { NOT_PIPED, type ToolPipeline } from './pipeline'
import { chosenObjects, planTool } from './plan'
import { planQuery } from './plan-query'
import { runTool } from './run-tool'
import { currentSession } from './session'

// The hooks start an R session, source the case data and fill a store before the first test, so
// they get twice the time of a test.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 240_000 })

/**
 * These run through runTool. The query cases stay apart, because a query is planned by planQuery
 * and answers with row indices instead of an object.
 */
const TOOL_CASES = [...TABLE_CASES, ...VECTOR_CASES, ...RASTER_CASES, ...WIDE_CASES]
/**
 * Resolved from this module and absolute, so the sessions and the separate R run can source it
 * from whatever folder they work in.
 */
const DATA = fileURLToPath(new URL('cases/data.R', import.meta.url))

/** A session that holds the data of the cases, for the tests of one block. */
function useServer(env: () => Record<string, string>) {
  // Assigned in the hook and not here, because the body of a describe block runs while tests are
  // being collected. For the same reason env is a function, called only when the hook starts.
  let server: SessionServer
  beforeAll(async () => {
    server = await startSessionServer(env())
    const { folder } = server
    // The folder is set first, so relative paths in the data script resolve inside the server's
    // own folder.
    await r(`setwd(${rStr(folder)}); source(${rStr(DATA)})`)
    const file = join(folder, 'store.Tvik')
    await ok(rClient.dbCreate(file))
    const { handle } = await ok(rClient.dbOpen(file))
    // Each key is an R object of the session. Its value serves both as the name in the store and
    // as the name of the connected object, so cases can use stored_nc like any other dataset.
    for (const [source, name] of Object.entries({ twice: 'stored', visits: 'stored_visits', nc_gpkg: 'stored_nc' })) {
      await ok(rClient.dbImportObject(handle, source, name))
      await ok(rClient.dbConnectObject(handle, name, name, 'connect'))
    }
    // Must come after the imports, or the environments fetched here would miss the connected
    // objects.
    await fetchEnvironments()
  })
  afterAll(() => server.stop())
}

// R lists all objects anew whenever one changes, unless its name is hidden.
const OUTPUT = '.out'

/**
 * Looks in both catalogues and fills the form as a user would: the tool's initial values first,
 * then the typed ones over them. Every run writes to the same hidden output, so a result must be
 * read before the next run. An unknown id throws, which makes a mistyped case fail by name.
 */
function formOf(id: string, typed: ToolValues) {
  const tool = [...ALL_TOOLS, ...ALL_SELECTION_TOOLS].find((one) => one.id === id)
  if (!tool) throw new Error(`There is no tool ${id}`)
  return { tool, form: { values: { ...initValues(tool), ...typed }, typedOutput: OUTPUT, unticked: [] } }
}

/**
 * Plans a step without running it and returns the pipeline that ends with it, or null when the
 * plan can't be piped. The result can be passed to another pipe call to add a step, or to judge as
 * the input of the tool under test.
 */
async function pipe(id: string, typed: ToolValues, pipeline: ToolPipeline | null = null) {
  const { tool, form } = formOf(id, typed)
  const { piped } = planTool(tool, form, pipeline, await currentSession(chosenObjects(tool, form.values)))
  return piped ? { ...piped, isComplete: false } : null
}

/** Runs the tool and gives the code that the console shows for it. */
async function shownCode(id: string, typed: ToolValues): Promise<string | undefined> {
  const { tool, form } = formOf(id, typed)
  await runTool(tool, form, null, false)
  // The last input is searched for, not the last entry, because messages from R follow the input
  // in the history.
  const shown = useSessionStore.getState().consoleHistory.findLast(({ type }) => type === 'input')?.text
  // Drops the assignment, so ".out <- sf::st_cast(nc, ...)" can be compared with the bare call.
  return shown?.replace(`${OUTPUT} <- `, '')
}

/** Prints one line that tells the object from any other. */
const LOOK = `look <- function(x) {
  file <- tempfile()
  saveRDS(if (inherits(x, "SpatRaster")) list(terra::values(x), terra::crs(x), as.vector(terra::ext(x))) else x, file, version = 2)
  writeLines(unname(tools::md5sum(file)))
}`

/**
 * The code must match to the letter, and it is also run as it stands in a separate R process, so
 * each entry has to be a complete R expression.
 */
const PLAIN_CASES: [id: string, typed: ToolValues, code: string][] = [
  [
    'cast-type',
    { ds: 'people', col: 'size', totype: 'numeric' },
    'dplyr::mutate(people, size = as.numeric(as.character(size)))',
  ],
  ['cast-type', { ds: 'counts', col: 'text', totype: 'integer' }, 'dplyr::mutate(counts, text = as.integer(text))'],
  ['sf-transform', { ds: 'nc', crs: '32617' }, 'sf::st_transform(nc, crs = 32617)'],
  ['sf-transform', { ds: 'grouped_nc', crs: 'EPSG:3857' }, 'sf::st_transform(grouped_nc, crs = "EPSG:3857")'],
  ['sf-cast', { ds: 'nc', geomtype: 'POLYGON' }, 'sf::st_cast(nc, "POLYGON")'],
  ['bind-rows', { ds1: 'nc_m', ds2: 'three' }, 'dplyr::bind_rows(nc_m, three)'],
  [
    'bind-rows',
    { ds1: 'squares', ds2: 'strips' },
    'dplyr::bind_rows(squares, sf::st_set_geometry(strips, attr(squares, "sf_column")))',
  ],
  ['raster-project', { r: 'elev', crs: '2169' }, 'terra::project(elev, "EPSG:2169", method = "bilinear")'],
  ['raster-crop', { r: 'g', v: 'strips' }, 'terra::mask(terra::crop(g, terra::vect(strips)), terra::vect(strips))'],
  ['raster-mask', { r: 'g', by: 'raster', mr: 'holed' }, 'terra::mask(g, holed)'],
  ['raster-resample', { r: 'g', template: 'east' }, 'terra::resample(g, east, method = "bilinear")'],
  ['raster-mosaic', { r: 'g', r2: 'east', op: 'mosaic' }, 'terra::mosaic(g, east, fun = "mean")'],
]

/**
 * Runs one case and checks its outcome. A pattern as the check means that the run must fail with a
 * matching message; a text is an R expression about out that must be TRUE.
 */
async function judge([id, typed, check]: Case, pipeline: ToolPipeline | null = null) {
  const { tool, form } = formOf(id, typed)
  // The previous result moves to .before, where the caller can compare it. Clearing the output
  // keeps a run that writes nothing from being judged by an old result, and the fixed seed makes
  // two runs of a random tool comparable.
  await r(`.before <- get0("${OUTPUT}"); ${OUTPUT} <- NULL; set.seed(1)`)
  // Not awaited yet, so that a rejection can still be matched against the pattern.
  const run = runTool(tool, form, pipeline, false)
  if (check instanceof RegExp) return expect(run).rejects.toThrow(check)
  await run
  // isTRUE turns NA and longer vectors into a failure. The object is then printed, so the
  // assertion message shows what the tool really made.
  expect(await r(`(function(out) if (isTRUE(${check})) cat("right") else print(out))(${OUTPUT})`)).toBe('right')
}

test('the cases leave out no tool', () => {
  // Only cases with a text check count: a tool whose cases all expect an error would still be
  // reported as left out.
  const ids = (cases: Case[]) => new Set(cases.flatMap(([id, , check]) => (typeof check === 'string' ? id : [])))
  // Equal sets work both ways: a tool without a case fails, and so does a case for an id outside
  // the catalogue.
  expect(ids(TOOL_CASES)).toEqual(new Set(ALL_TOOLS.map(({ id }) => id)))
  expect(ids(QUERY_CASES)).toEqual(new Set(ALL_SELECTION_TOOLS.map(({ id }) => id)))
  // These totals are fixed by hand and must change along with the catalogues, so a tool that drops
  // out, or stops being pipeable, is noticed.
  expect([ALL_TOOLS, ALL_TOOLS.filter(isPipeable), ALL_SELECTION_TOOLS].map(({ length }) => length)).toEqual([
    93, 41, 17,
  ])
})

describe('with current packages', () => {
  useServer(currentPackages)
  // The selection store outlives a test, and a selection left behind would narrow the rows of the
  // next one.
  afterEach(() => useSelectionStore.getState().clearAll())

  test.each(TOOL_CASES)('%s %j', async (...one) => {
    await judge(one)
    const [id, { ds = '' }, check] = one
    // Tools that take no pipeline, and cases that expect a refusal, end after the first run.
    if (!isPipeable(formOf(id, {}).tool) || check instanceof RegExp) return
    // Up to 1000 rows, head keeps everything, so the tool should give the same result when it
    // works on a previous step as on the dataset itself. This second run leaves the first result
    // in .before.
    await judge(one, await pipe('head', { ds, n: '1000' }))
    // A geos geometry is a vector of external pointers, which can't be compared by content, so its
    // text form is compared.
    const plain = (x: string) => `if (inherits(${x}, "geos_geometry")) geos::geos_write_wkt(${x}) else ${x}`
    // On a mismatch all.equal describes the differences, which then appear in the failure message.
    expect(await r(`all.equal(${plain(OUTPUT)}, ${plain('.before')})`)).toBe('[1] TRUE')
  })

  test('data that needs no guard is worked on by plain code, and a plain R gets the same from it', async () => {
    const looks: string[] = []
    for (const [id, typed, code] of PLAIN_CASES) {
      expect(await shownCode(id, typed)).toBe(code)
      // Hashed at once, since the next case overwrites the output.
      looks.push(await r(`${LOOK}; look(${OUTPUT})`))
    }
    const lines = PLAIN_CASES.map(([, , code]) => `look(${code})`)
    // This process sources just the data and the hash function before it runs the expected code.
    // It prints one hash a line, in the order of the cases, so the lines match the collected looks
    // one to one.
    const inPlainR = await runR([`source(${rStr(DATA)})`, LOOK, ...lines].join('\n'), { env: currentPackages() })
    expect(inPlainR.trim().split('\n')).toEqual(looks)
  })

  test('lost decimals of a grouped table are counted together', async () => {
    // Emptied first, so that the input is entry 0 and everything after it was said by this run.
    useSessionStore.setState({ consoleHistory: [] })
    await shownCode('cast-type', { ds: 'grouped', col: 'drat', totype: 'integer' })
    const [, ...said] = useSessionStore.getState().consoleHistory
    expect(said.map(({ text }) => text)).toEqual(['31 values lost decimals.\n'])
  })

  // These inputs must bring the named helper into the shown code, in contrast to the plain cases
  // above.
  test.each<[string, ToolValues, string]>([
    ['cast-type', { ds: 'counts', col: 'big', totype: 'character' }, 'tervik_convert'],
    ['sf-transform', { ds: 'lands_arctic' }, 'tervik_transform'],
    ['sf-transform', { ds: 'nc', crs: '+proj=ortho +lon_0=100' }, 'tervik_transform'],
    ['sf-cast', { ds: 'gappy', geomtype: 'POLYGON' }, 'tervik_cast'],
    ['sf-cast', { ds: 'tracks', geomtype: 'POINT' }, 'tervik_cast'],
    ['raster-project', { r: 'whole', crs: '4326' }, 'tervik_project_raster'],
    ['raster-crop', { r: 'g', v: 'spots_deg' }, 'tervik_match_crs'],
  ])('%s %j is guarded by %s', async (id, typed, guard) => {
    expect(await shownCode(id, typed)).toContain(`${guard}(`)
  })

  test('a step works on what the steps before it made', async () => {
    // The earlier steps are only planned, so people itself stays as it was. The filter finds 01234
    // because it works on the trimmed zip.
    const trimmed = await pipe('trim-ws', { ds: 'people', col: 'zip' })
    await judge(['filter-rows', { ds: 'people', conds: where('zip', '==', '01234') }, 'identical(out$id, 1L)'], trimmed)
    const second = await pipe('slice', { ds: 'squares', from: '2', to: '2' })
    // The chain already holds the slice, so the centroid gets the second square alone, with the
    // area column added before it.
    const measured = await pipe('sf-add-area', { ds: 'squares' }, second)
    await judge(['sf-centroid', { ds: 'squares' }, 'out$area == 8e4 && sf::st_coordinates(out)[1] == 500300'], measured)
    await judge(['sf-clip', {}, /can't be a step of a pipeline/], measured)

    // The labels 10, 20 and 30 are wanted here, not the level codes 1, 2 and 3 that a plain
    // as.numeric gives for a factor.
    const sizes = 'near(out[[1]], c(10, 20, 30)) && is.numeric(out[[1]])'
    const counted = await pipe('freq-table', { ds: 'people', col: 'size' })
    await judge(['cast-type', { ds: 'people', col: 'Var1', totype: 'numeric' }, sizes], counted)
    const made = await pipe('mutate', { ds: 'people', colname: 'f', expr: 'factor(size)' })
    await judge(['cast-type', { ds: 'people', col: 'f', totype: 'numeric' }, 'near(out$f, c(10, 20, 10, 30))'], made)
    // Column f exists only in the pipeline. Its labels are 10, 20, 10 and 30 and must be compared
    // as numbers: above 15 lie rows 2 and 4.
    await judge(['filter-rows', { ds: 'people', conds: where('f', '>', '15') }, 'near(out$id, c(2, 4))'], made)
    const plain = await pipe('str-replace', { ds: 'people', col: 'zip', pattern: '\\)|\\(', replacement: '' })
    await judge(['filter-rows', { ds: 'people', conds: where('zip', '==', '01234') }, 'identical(out$id, 1L)'], plain)
  })

  // Rows count from 0, as in the selection store: [0, 1, 4] stands for R's rows 1, 2 and 5, whose
  // mpg is 21, 21 and 18.7.
  test.each<[string, string, number[], ...Case]>([
    ['grouped', GLOBAL_ENV, [0, 1, 4], 'head', { ds: 'grouped' }, 'identical(out$mpg, c(21, 21, 18.7))'],
    ['`my data`', GLOBAL_ENV, [2], 'head', { ds: 'my data' }, 'identical(out, mtcars[3, ])'],
    ['hidden', 'as.environment("extra data")', [2], 'head', { ds: 'hidden' }, 'identical(out, mtcars[3, ])'],
    ['shapes', GLOBAL_ENV, [1], 'geos-centroid', { ds: 'shapes' }, 'identical(geos::geos_x(out), 500300)'],
    ['nc_geos', GLOBAL_ENV, [0, 36, 49], 'geos-area', { ds: 'nc_geos' }, 'near(out / 1e4, ha(three))'],
    ['lazy', GLOBAL_ENV, [3], 'head', { ds: 'lazy' }, 'identical(out$value, 4L)'],
    ['stored_nc', GLOBAL_ENV, [36], 'sf-centroid', { ds: 'stored_nc' }, 'identical(out$NAME, "Wake")'],
    ['stored_nc', '', [1, 37], 'sf-centroid', { ds: 'stored_nc' }, 'identical(out$NAME, c("Ashe", "Wake"))'],
    ['strips', GLOBAL_ENV, [1], 'sf-clip', { ds1: 'squares', ds2: 'strips' }, 'near(ha(out), c(1, 1))'],
    ['people', GLOBAL_ENV, [1], 'bind-rows', { ds1: 'people', ds2: 'people_selected' }, 'near(out$id, c(2, 4:1))'],
    ['pets', GLOBAL_ENV, [4], 'head', { ds: 'pets' }, /has changed in R/],
  ])('the selected rows of %s in "%s"', async (accessPath, envName, rows, ...one) => {
    useSelectionStore.getState().setSelection(accessPath, envName, rows)
    await judge(one)
  })

  test('no shape is lost where a proxy blocks the datum grids', async () => {
    const proxy = createServer((_, reply) => reply.writeHead(403).end())
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening))
    try {
      const { port } = proxy.address() as AddressInfo
      await r(`sf::sf_proj_network(TRUE, "http://127.0.0.1:${port}")`)
      await r('environment(.grids_in_reach)$ask_again <- -Inf')
      await judge(['sf-transform', { ds: 'towers', crs: '4277' }, '!any(sf::st_is_empty(out))'])
      await judge(['raster-project', { r: 'church', crs: '28992' }, '!all(is.na(cells(out)))'])
    } finally {
      // Undone even after a failure, because later tests of this block share the session.
      await r('invisible(sf::sf_proj_network(FALSE))')
      proxy.close()
    }
  })

  test.each(QUERY_CASES)('%s %j', async (id, typed, rows) => {
    // A dataset may be written as environment/path. Reversing the parts puts the path first, so
    // without a slash the environment falls back to the global one.
    const [accessPath = '', envName = GLOBAL_ENV] = (typed.ds ?? '').split('/').reverse()
    const source = { accessPath, envName, cls: await r(`cat(class(${qualifiedPath(accessPath, envName)})[1])`) }
    const session = await currentSession(() => [source])
    const { tool, form } = formOf(id, typed)
    // A filter without conditions, planned as a first step that keeps every row.
    const keepingAll = planQuery(formOf('sel-filter', {}).tool, {}, source, NOT_PIPED, session).piped
    // Each query runs on the object itself and again after that step, and both must give the same
    // rows.
    for (const { steps } of [NOT_PIPED, keepingAll ?? NOT_PIPED]) {
      const { code, refusal } = planQuery(tool, form.values, source, { steps, isComplete: false }, session)
      // A refusal while planning becomes a rejection, so one check covers it and errors from R
      // alike.
      const reply = refusal
        ? Promise.reject(new Error(refusal))
        : ok(rClient.selectionQuery({ code, sourceName: accessPath, sourceEnv: envName }))
      // The expected rows are R code that counts from 1, hence the - 1 to match the returned
      // indices.
      if (rows instanceof RegExp) await expect(reply).rejects.toThrow(rows)
      else expect((await reply).rowIndices.join(), code).toBe(await r(`cat(${rows} - 1, sep = ",")`))
    }
  })
})

describe("with the machine's own packages", () => {
  // Without overrides the session finds whatever the machine has installed, so checks here may
  // depend on package versions.
  useServer(() => ({}))

  test.each([...RASTER_CASES, ...WIDE_CASES])('%s %j', (...one) => judge(one))

  test('no statistic is wrong where features share a cell', async () => {
    const isOld = (await r('cat(packageVersion("terra") < "1.7.18")')) === 'TRUE'
    // The first square is repeated as the third feature, so its cells are covered by n = 1 and n =
    // 3, and their sum must be 4.
    await r('lapping <- rbind(squares, squares[1, ]); lapping$n <- 1:3')
    const sum = { v: 'lapping', field: 'n', by: 'template', template: 'g', fun: 'sum' }
    await judge(['raster-rasterize', sum, isOld ? /needs terra 1\.7-18/ : 'max(cells(out)) == 4'])
    await judge([
      'raster-rasterize',
      { ...sum, v: 'squares', field: 'id', fun: 'sd' },
      /standard deviation|'fun' must be/,
    ])
  })
})

test.each<[env: Record<string, string>, code: string, isOn: boolean]>([
  [{}, 'terra::rast()', false],
  [{}, 'sf::st_crs(4326); terra::rast()', false],
  [{}, 'sf::sf_proj_network(TRUE); terra::rast()', true],
  [{ PROJ_NETWORK: 'ON' }, 'terra::rast()', true],
  [{ R_DEFAULT_PACKAGES: 'methods,utils,grDevices,graphics,stats,terra' }, 'rast()', false],
])('%j: after %s PROJ may download datum grids: %s', async (env, code, isOn) => {
  // Every row gets its own session, because PROJ's network switch holds for the whole process. The
  // row's variables come last and win over the package settings.
  const server = await startSessionServer({ ...currentPackages(), ...env })
  try {
    await r(code)
    expect(await r('sf::sf_proj_network()')).toBe(`[1] ${isOn ? 'TRUE' : 'FALSE'}`)
  } finally {
    await server.stop()
  }
})

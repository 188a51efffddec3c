/** From a picked or drawn geometry to R's object and back, against a real session server but without a window. */
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { buildWorkspaceData } from '@/app/persistence/workspace'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, qualifiedPath, rName, rStr } from '@/core/r/code'
import { afterDeletion, afterMove } from '@/core/row-changes'
import { useSessionStore } from '@/core/stores/session'
import { announceRowChange } from '@/layers/announce-row-change'
import { featureFor } from '@/layers/layers'
import { extractCoords } from '@/layers/positions'
import { useSpatialStore } from '@/layers/spatial-store'
import type { Bbox, LngLatPair } from '@/layers/types'
import { sendToMap } from '@/map/send-to-map'
import { watchLayers } from '@/map/watch-layers'
import { r, type SessionServer, startSessionServer } from '../../../tests/support/session-server'
import { spatialStore } from '../edited-layer'
import { FIRST_PATH } from '../geometry/draft'
import { geometryToWKT } from '../geometry/wkt-write'
import { forgetAfterRestart, resetEditing, watchStagedEdits } from '../leave-guard'
import { refreshLayer } from '../stale-layers'
import { addFeatureAndDraw, editFeature, type GridColumn, startAddingPoints, startDrawGeometry } from '../start-editing'
import { activeSession, editStore } from '../store'
import { drawnWkt } from '../test-support'
import { commitNewPoint, confirmPendingRowAdd, declinePendingRowAdd } from './added-rows'
import { saveAttributes } from './attributes'
import { describeColumn } from './checks'
import { finish } from './commit'
import { followColumn } from './follow'
import { displacedRows } from './row-marks'
import { discardGroups, forgetGroups, saveGroups } from './save-edits'
import { undoLast } from './undo'

let server: SessionServer

// One R session serves the whole run, so whatever a test assigns in the global environment is
// still there for the next one. Tests therefore start by assigning their own object.
beforeAll(async () => {
  server = await startSessionServer()
  // `points` has the rows a, b and c at 7, 8 and 9 degrees east on latitude 46; `swiss` is the
  // same in a projected CRS. `places` prints geometries as degrees rounded to six decimals, such
  // as `7 46, 8 46`. It leaves out missing ones, goes through WKB so that sf and geos columns read
  // alike, and skips the transformation where there is no CRS.
  await r(`
    points <- sf::st_sf(name = c("a", "b", "c"), geometry = sf::st_as_sfc(c("POINT(7 46)", "POINT(8 46)", "POINT(9 46)"), crs = 4326))
    swiss <- sf::st_transform(points, 2056)
    places <- function(g) {
      g <- sf::st_as_sfc(wk::as_wkb(g[!is.na(g)]))
      if (!is.na(sf::st_crs(g))) g <- sf::st_transform(g, 4326)
      cat(apply(round(sf::st_coordinates(g), 6), 1, paste, collapse = " "), sep = ", ")
    }`)
  const ends = [watchLayers(), watchStagedEdits()]
  // Vitest calls the function returned here once the tests are over, which ends both watchers.
  return () => ends.map((end) => end())
}, 120_000)

afterAll(() => server.stop())

// This clears the client's side alone: sessions, staged edits and layers. R's objects stay.
beforeEach(() => {
  resetEditing()
  useSpatialStore.setState({ layers: [] })
})

// A test fails if it leaves an error in the console. Reading the errors also empties the console,
// so a test that expects a refusal has to take it itself.
afterEach(() => expect(takeErrors()).toEqual([]))

function takeErrors(): string[] {
  const { consoleHistory, clearConsole } = useSessionStore.getState()
  clearConsole()
  return consoleHistory.filter(({ type }) => type === 'error').map(({ text }) => text)
}

/**
 * The first layer in the store's order is meant, so a test with two layers can switch between them
 * by reordering. If there is none, the console's errors go into the message, since they usually
 * tell why.
 */
function layer() {
  const [first] = spatialStore().layers
  if (!first) throw new Error(`There is no layer: ${takeErrors()}`)
  return first
}

const onMap = () => layer().geojson.features.map(({ geometry }) => geometryToWKT(geometry))
const groups = () => Object.keys(spatialStore().pendingGeometryEdits)
const save = () => saveGroups(groups())
const discard = () => discardGroups(groups())

/**
 * The code need not create the object: with `NULL` as code, the same object is simply put on the
 * map once more.
 */
async function mapped(code: string, name = 'x', envName = GLOBAL_ENV) {
  await r(code)
  await sendToMap({ name, class: 'sf' }, envName)
}

/**
 * Features of an object in memory are counted from 0, those of a database go by a key that starts
 * at 1. A feature without geometry is not opened, as there is no shape to click.
 */
async function pick(featureId: number) {
  const geometry = featureFor(layer(), featureId)?.geometry
  editStore().setActiveTool('select')
  if (geometry) await editFeature({ layerId: layer().id, featureId, geometry })
}

/**
 * The first vertex is moved and the change staged, not saved. Declining at the end turns down an
 * offer to append a row, which finishing in the last row can leave behind.
 */
async function movePoint(featureId: number, lng: number, lat: number) {
  await pick(featureId)
  editStore().moveVertexTo({ ...FIRST_PATH, vertex: 0 }, lng, lat)
  finish()
  declinePendingRowAdd()
}

const grid = (more?: Partial<GridColumn>): GridColumn => ({
  accessPath: 'x',
  envName: GLOBAL_ENV,
  columnName: 'geometry',
  colLib: 'sf',
  geometryType: 'POINT',
  ...more,
})

function drawPoint(lng: number, lat: number) {
  editStore().addVertex(lng, lat)
  finish()
}

/**
 * The empty row is appended in R before the point is drawn into it. So R has the row at once,
 * while its geometry waits for a save.
 */
async function addPoint(lng: number, lat: number, column = grid()) {
  await addFeatureAndDraw(column)
  drawPoint(lng, lat)
  declinePendingRowAdd()
}

/**
 * Puts the value into a database file of its own and connects it to an R variable called `name`.
 * The file is named after the dataset, so tests must use different names. The global `x` is
 * overwritten on the way.
 */
async function stored(code: string, name: string) {
  const file = join(server.folder, `${name}.Tvik`)
  await r(`x <- ${code}`)
  await rClient.dbCreate(file)
  const opened = await rClient.dbOpen(file)
  const handle = opened.success ? opened.handle : ''
  await rClient.dbImportObject(handle, 'x', name)
  await rClient.dbConnectObject(handle, name, name, 'connect')
  return { handle, name }
}

/**
 * Without a window no map asks for tiles. A test that wants to pick features passes a box, and the
 * tile for it is fetched and handed to the layer here; without a box the layer gets no features
 * from this helper.
 */
async function sendDataset(dataset: { handle: string; name: string }, bbox?: Bbox) {
  const unknown = { spatialFormat: null, geometryColumn: null, pkColumn: null, crs: null }
  const tvikProxy = { ...dataset, ...unknown, kind: 'sf', geometryType: 'POINT' }
  await sendToMap({ name: dataset.name, class: 'tbl_dbi', tvikProxy }, GLOBAL_ENV)
  const tile = bbox && (await rClient.datasetSpatialTile(dataset, { bbox, zoom: 5, limit: 5000 }))
  if (tile?.success) spatialStore().setLayerTileGeoJSON(layer().id, tile.geojson)
}

const GEOS = 'geos::as_geos_geometry(swiss$geometry)'

// A case names just what differs from a table `x` in the global environment with a column
// `geometry`. A null column means that the object is itself the vector of geometries. The object
// called `shapes` shares its name with a local variable of the generated code, which must not get
// in its way.
describe.each([
  { kind: 'sf', code: 'x <- swiss' },
  { kind: 'sf tibble', code: 'x <- sf::st_as_sf(tibble::as_tibble(swiss))' },
  { kind: 'sf without a CRS', code: 'x <- sf::st_set_crs(points, NA)' },
  { kind: 'sf with a column of another name', code: 'x <- sf::st_set_geometry(swiss, "geom")', column: 'geom' },
  { kind: 'sf named like a variable of the save code', code: 'shapes <- swiss', name: 'shapes' },
  { kind: 'sf with a blank in its name', code: '`my data` <- swiss', name: 'my data' },
  { kind: 'sf in an environment', code: 'e1 <- new.env(); e1$points <- swiss', name: 'points', envName: 'e1' },
  { kind: 'sfc', code: 'x <- swiss$geometry', column: null },
  { kind: 'geos vector', code: `x <- ${GEOS}`, column: null },
])('a layer of an $kind', ({ code, name = 'x', envName = GLOBAL_ENV, column = 'geometry' }) => {
  test('is edited, added to, undone and saved, and nothing else changes', async () => {
    const path = qualifiedPath(rName(name), envName)
    // `before` is the yardstick for what must stay the same. `namesake` guards the global
    // `points`, which an edit of `e1$points` could hit if the environment were ignored.
    await mapped(`${code}; before <- ${path}; namesake <- points`, name, envName)
    await movePoint(1, 8.5, 47)
    await startAddingPoints(layer())
    // Three points are committed without waiting for one another, and their rows must still come
    // in this order. The undo then takes away 6.5 45, which leaves three old rows and two new
    // ones.
    await Promise.all([commitNewPoint(1, 45), commitNewPoint(6, 45), commitNewPoint(6.5, 45)])
    await undoLast()
    expect(await save()).toEqual({})

    expect(await r(`places(${column ? `${path}$${column}` : path})`)).toBe('7 46, 8.5 47, 9 46, 1 45, 6 45')
    // Compared are the class, the names, the CRS and the first three values of `name`; the added
    // rows have no name and are left out. For a bare vector that last part is NULL on both sides.
    const traits = `function(x) list(class(x), names(x), wk::wk_crs(x), as.list(x)$name[1:3])`
    expect(await r(`local({ f <- ${traits}; identical(f(before), f(${path})) && identical(points, namesake) })`)).toBe(
      '[1] TRUE',
    )
    expect([onMap().length, groups(), editStore().commitLog]).toEqual([5, [], []])
  })
})

describe.each([
  { kind: 'data frame with a geos column', code: `x <- data.frame(name = points$name); x$geometry <- ${GEOS}` },
  { kind: 'data.table', code: 'x <- data.table::as.data.table(swiss)' },
  { kind: 'table in a list', code: 'lst <- list(df = swiss)', accessPath: 'lst$df' },
])('the grid of a $kind', ({ code, accessPath = 'x' }) => {
  test('draws into its rows without a layer', async () => {
    const column = grid({ accessPath })
    await r(code)
    // Row 1 is the second of three. Finishing a point leads on to the next row, so the two points
    // drawn next land in rows 1 and 2, and after the last row a new one is offered.
    await startDrawGeometry({ ...column, row: 1, totalRows: 3 })
    drawPoint(8, 47)
    drawPoint(9, 47)
    // Two confirmations at the same moment must append one row. A second one would show up as a
    // further name in the final check.
    await Promise.all([confirmPendingRowAdd(), confirmPendingRowAdd()])
    drawPoint(6, 47)
    const prompt = editStore().attributePrompt
    if (prompt) await saveAttributes(prompt, [{ name: 'name', type: 'character', text: 'd' }])
    // This appends a fifth row, which the undo removes again, so the save is left with four.
    await confirmPendingRowAdd()
    await undoLast()
    await save()
    expect(await r(`places(${accessPath}$geometry); cat("", ${accessPath}$name)`)).toBe(
      '7 46, 8 47, 9 47, 6 47 a b c d',
    )
  })
})

test.each(['identity', 'tibble::as_tibble', 'data.table::as.data.table'])(
  'typed attributes change no column of another type: %s',
  async (convert) => {
    // The columns cover types that a careless assignment would convert: integer, units, date,
    // difftime, factor, labelled and `I()`. `before` is taken ahead of the new row, so that its
    // classes can be compared afterwards.
    await r(`x <- points; x$n <- 1:3; x$size <- units::set_units(1:3 / 2, "m"); x$day <- Sys.Date()
      x$wait <- as.difftime(1:3 / 2, units = "mins"); x$kind <- factor("u")
      x$code <- haven::labelled(1:3 / 1, c(yes = 1)); x$share <- I(1:3 / 4); x <- before <- sf::st_as_sf(${convert}(x))`)
    await addPoint(1, 1)
    const { columns } = await describeColumn(grid())
    // These pair by position with the names below. The geometry gets an empty text, and `v` is not
    // yet a level of the factor, whose one level is `u`.
    const typed = ['d', '', '4', '2.5', '2024-02-29', '3', 'v', '2', '0.5']
    const byName = Object.fromEntries(
      ['name', 'geometry', 'n', 'size', 'day', 'wait', 'kind', 'code', 'share'].map((n, i) => [n, typed[i]]),
    )
    // Row 3 is the fourth row, the one that was just added.
    await saveAttributes(
      { ...grid(), row: 3 },
      columns.map((column) => ({ ...column, text: byName[column.name] ?? '' })),
    )
    expect(takeErrors()).toEqual([])
    // First comes whether the classes are unchanged, then the storage type of `share`, then the
    // fourth value of each column. Numbers are read in the column's own unit: 2.5 becomes `2.5
    // [m]` and 3 becomes `3 mins`.
    expect(
      await r(
        'cat(identical(lapply(x, class), lapply(before, class)), typeof(x$share), sapply(sf::st_drop_geometry(x), function(v) format(v[4])))',
      ),
    ).toBe('TRUE double d 4 2.5 [m] 2024-02-29 3 mins v 2 0.5')
  },
)

test.each([GEOS, 'swiss'])('edited and added shapes get the heights of 0 that the others have: %s', async (value) => {
  // The inner `swiss` hides the global one, so the geos expression, which refers to `swiss` by
  // name, picks up the heights too. `st_zm` fills them with 0.
  await mapped(`x <- local({ swiss <- sf::st_zm(swiss, drop = FALSE, what = "Z"); ${value} })`)
  await movePoint(0, 7.5, 46)
  await startAddingPoints(layer())
  await commitNewPoint(6, 45)
  await save()
  // sf garbles a column of several dimensions only when it writes it.
  const judged = await r(`local({
    sf::st_write(sf::st_as_sf(x), file <- tempfile(fileext = ".gpkg"), quiet = TRUE)
    now <- sf::st_geometry(sf::st_read(file, quiet = TRUE))
    cat(sf::st_coordinates(now)[, "Z"], identical(sf::st_zm(now[2:3])[[2]], swiss$geometry[[3]]), "")
    places(sf::st_zm(now))
  })`)
  // The four zeros are the heights of the moved point, the two old ones and the added one. TRUE
  // says that the third point came through the edit and the file exactly as it was.
  expect(judged).toBe('0 0 0 0 TRUE 7.5 46, 8 46, 9 46, 6 45')
})

test('the first feature of an empty layer is drawn as what it is', async () => {
  await mapped('x <- sf::st_sf(name = character(), geometry = sf::st_sfc(crs = 2056))')
  await addFeatureAndDraw(grid({ geometryType: 'LINESTRING' }))
  editStore().addVertex(7, 46)
  // This adds the second vertex and finishes, so the shape is a line from 7 46 to 8 47 in spite of
  // the helper's name.
  drawPoint(8, 47)
  expect(layer().geometryType).toContain('LINESTRING')
  await save()
  // The class must be `sfc_LINESTRING` and not that of a mixed column, although the column began
  // without any geometry to take its type from.
  expect(await r('cat(nrow(x), class(x$geometry)[1], sf::st_crs(x)$epsg)')).toBe('1 sfc_LINESTRING 2056')
})

test('a line of 20,000 vertices keeps every digit of those that were not moved', async () => {
  // Dividing by 777 and taking sines gives coordinates that need their full digits, so rounding
  // anywhere on the way to R and back would show.
  await mapped(
    'x <- before <- sf::st_sf(geometry = sf::st_sfc(sf::st_linestring(cbind(1:20000 / 777, sin(1:20000))), crs = 4326))',
  )
  await movePoint(0, -1, -1)
  await save()
  // Unlisting a line gives its 20,000 x values first and then its y values. The first vertex
  // therefore sits at 1 and 20001, and no other number may differ.
  expect(await r('cat(which(unlist(x$geometry) != unlist(before$geometry)))')).toBe('1 20001')
})

describe.each([
  ['metres', 'sf::st_transform(nc, 32119)'],
  ['feet, with a precision', 'sf::st_set_precision(sf::st_transform(nc, 2264), 100)'],
  ['NAD27', 'nc'],
])('a county in %s', (_crs, code) => {
  test.each(['sf', 'geos', 'database'])('keeps its borders when its coast is edited: %s', async (kind) => {
    await r(`nc <- sf::st_read(system.file("shape/nc.shp", package = "sf"), quiet = TRUE); before <- ${code}`)
    // The time in the name gives the database cases files and datasets of their own, as this test
    // runs once for each CRS.
    const name = `counties${Date.now()}`
    // The geos case is built with the precision set to 0, which in sf means none, and the check of
    // the precision further down passes over it.
    if (kind === 'database') await sendDataset(await stored('before', name), [-85, 33, -75, 37])
    else await mapped(kind === 'sf' ? 'x <- before' : 'x <- geos::as_geos_geometry(sf::st_set_precision(before, 0))')
    // Rows are counted from 1 here, as in R. A database key equals that number, while a feature in
    // memory is one less.
    const featureId = (row: number) => (kind === 'database' ? row : row - 1)
    const vertexOf = (row: number, vertex: number) =>
      extractCoords(featureFor(layer(), featureId(row))?.geometry)[vertex]
    // Finds the southernmost vertex of county 100 and subtracts 1, because the editor counts
    // vertices from 0. The helper `xy` stays defined in R for the checks below.
    const coastal = Number(
      await r(`xy <- function(g) unname(sf::st_coordinates(g)[, 1:2]); cat(which.min(xy(nc[100, ])[, 2]) - 1)`),
    )
    // An R expression for each kind of storage that gives the saved column as an sf vector, so
    // that one check fits the three.
    const after = { sf: 'x$geometry', geos: 'sf::st_as_sfc(x)', database: `tvik_materialize(${name})$geometry` }[kind]
    async function moveCoast([lng, lat]: LngLatPair = [0, 0]) {
      await pick(featureId(100))
      editStore().moveVertexTo({ ...FIRST_PATH, vertex: coastal }, lng, lat)
      finish()
      declinePendingRowAdd()
      await save()
      await r(`now <- ${after}; was <- before$geometry`)
    }

    await moveCoast([-78, 33.8])
    // Without a CRS sf compares plain coordinates instead of working on the sphere, so two
    // counties touch only if their shared border still agrees.
    const judged = await r(`touched <- function(g) lapply(sf::st_touches(sf::st_set_crs(g, NA)), c)
      cat(sum(xy(now) != xy(was)), identical(touched(now), touched(was)), length(touched(now)[[100]]),
        inherits(x, "geos_geometry") || sf::st_precision(now) == sf::st_precision(was))`)
    // Two numbers have changed, the x and y of one vertex. Each county has the same neighbours as
    // before, county 100 has three of them, and the precision is kept.
    expect(judged).toBe('2 TRUE 3 TRUE')

    // Now the vertex is put onto one of another county. The map works in degrees, yet the stored
    // numbers must equal the neighbour's exactly, or a sliver would remain between them. Index 3
    // here is row 4 in R.
    await moveCoast(vertexOf(95, 3))
    expect(await r(`identical(xy(now[100])[${coastal + 1}, ], xy(was[95])[4, ])`)).toBe('[1] TRUE')
  })
})

test.each([
  ['sf', 'swiss'],
  ['named sfc', 'setNames(swiss$geometry, swiss$name)'],
  ['geos', GEOS],
])('the code of a Save needs nothing but its packages: %s', async (_kind, code) => {
  await mapped(`x <- before <- ${code}`)
  await movePoint(2, 8.5, 47)
  await save()
  // The last input in the console is the code that the save has run.
  const echoed = useSessionStore.getState().consoleHistory.findLast(({ type }) => type === 'input')?.text ?? ''
  // The code is run again where nothing but base R and the old `x` can be found. A function
  // without its package prefix, or a helper from the session, would fail there. `str2lang` also
  // demands that the code be a single expression.
  const judged = await r(`bare <- list2env(list(x = before), parent = baseenv())
    eval(str2lang(${rStr(echoed)}), bare)
    cat(identical(wk::as_wkb(bare$x), wk::as_wkb(x)), identical(names(x), names(before)), "")
    cat(all.equal(c(sf::st_bbox(sf::st_as_sf(x))), unlist(unclass(wk::wk_bbox(wk::as_wkb(x))))))`)
  // The replayed object has the same shapes as the saved one, and the names are unchanged. The
  // third TRUE compares the extent that sf reports with one computed from the shapes, which a
  // stale stored extent would fail.
  expect(judged).toBe('TRUE TRUE TRUE')
})

test('a projected polygon crosses the date line in one piece, and a Save leaves its vertices as they are', async () => {
  const square = 'POLYGON((179 -17, -179 -17, -179 -16, 179 -16, 179 -17))'
  const lngs = () => extractCoords(layer().geojson.features[0]?.geometry).map(([lng]) => Math.round(lng))
  await mapped(`x <- before <- sf::st_transform(sf::st_as_sfc("${square}", crs = 4326), 3460)`)
  // The square spans two degrees across the date line. Its eastern side is shown at 181 rather
  // than -179, which keeps the polygon from stretching around the world.
  expect(lngs()).toEqual([179, 181, 181, 179, 179])
  // It is opened and finished without moving a vertex, so no coordinate may change, not even those
  // shown past 180.
  await pick(0)
  finish()
  await save()
  expect(await r('identical(x[[1]], before[[1]])')).toBe('[1] TRUE')

  // In degrees, and on a map of the world, such an edge is the long one.
  for (const crs of [4326, 3857]) {
    // The old layer has to go, because the helpers look at the first one.
    useSpatialStore.setState({ layers: [] })
    await mapped(`x <- sf::st_transform(sf::st_as_sfc("${square}", crs = 4326), ${crs})`)
    expect(lngs()).toEqual([179, -179, -179, 179, 179])
  }
})

test('features are sent again only when their object has changed, and R keeps no removed one', async () => {
  const asked = vi.spyOn(rClient, 'checkSpatialGeoJSON')
  // Runs the code, refreshes the layer and looks at R's latest reply. A reply without features
  // means that the object was found unchanged.
  async function sentAfter(code: string) {
    await r(code)
    await refreshLayer(layer().id)
    return asked.mock.settledResults.at(-1)?.value.geojson !== undefined
  }
  await mapped('x <- points')
  // Unrelated code sends nothing, a changed name sends the features once, and after that there is
  // nothing new again.
  expect([await sentAfter('1 + 1'), await sentAfter('x$name[1] <- "z"'), await sentAfter('1 + 1')]).toEqual([
    false,
    true,
    false,
  ])
  await sentAfter('x <- data.table::as.data.table(points)')
  // `data.table::set` changes the table in place without assigning `x` anew, so the change has to
  // be noticed although the object is still the same one.
  expect(await sentAfter('data.table::set(x, 1L, "name", "y")')).toBe(true)
  expect(layer().geojson.features[0]?.properties).toEqual({ name: 'y' })

  // The environment attached to `x` sets `freed` when R collects it. That can happen only if
  // nothing holds `x` any longer, including whatever the refresh has kept for comparison.
  await sentAfter(
    'x <- points; freed <- FALSE; attr(x, "tag") <- new.env(); reg.finalizer(attr(x, "tag"), function(e) freed <<- TRUE)',
  )
  await rClient.envRemove('x', GLOBAL_ENV)
  expect(await r('invisible(gc()); freed')).toBe('[1] TRUE')
  asked.mockRestore()
})

describe('undo and discard', () => {
  test('two edits of a row are undone one by one', async () => {
    await mapped('x <- points')
    await movePoint(0, 1, 1)
    await movePoint(0, 2, 2)
    await undoLast()
    // The first undo goes back to the geometry staged before, not to the stored one, so the group
    // is still there. The second brings back the original and removes the group.
    expect([onMap()[0], groups().length]).toEqual(['POINT(1 1)', 1])
    await undoLast()
    expect([onMap()[0], groups()]).toEqual(['POINT(7 46)', []])
  })

  test('a row that had no geometry has none again, and added rows leave R', async () => {
    // An empty point stands for a missing geometry; the map shows it as null.
    await mapped('x <- points; x$geometry[2] <- sf::st_point(); before <- x')
    await startDrawGeometry({ ...grid(), row: 1, totalRows: 3 })
    drawPoint(1, 1)
    await movePoint(1, 2, 2)
    await addPoint(3, 3)
    await addPoint(4, 4)
    // By now row 1 has been staged twice, and rows 3 and 4 exist in R. One discard has to restore
    // the empty geometry, not the first draft of it, and delete both added rows.
    await discard()
    expect([onMap(), groups(), editStore().commitLog]).toEqual([['POINT(7 46)', null, 'POINT(9 46)'], [], []])
    expect(
      await r(
        'identical(x$name, before$name) && identical(sf::st_as_text(x$geometry), sf::st_as_text(before$geometry))',
      ),
    ).toBe('[1] TRUE')
  })

  test('after a restart of R no undo deletes a row of what bears the name now', async () => {
    await mapped('x <- points')
    await movePoint(0, 1, 1)
    await addPoint(3, 3)
    forgetAfterRestart()
    // The restart is only acted out: the server runs on, and another object of six rows takes the
    // name. An undo that still relied on the added row would delete one of these and leave five.
    await r('x <- rbind(points, points)')
    await undoLast()
    expect([await r('nrow(x)'), onMap()]).toEqual(['[1] 6', ['POINT(1 1)', 'POINT(8 46)', 'POINT(9 46)']])
  })

  test('a reload would not bring back staged geometries as if they were saved', async () => {
    await mapped('x <- points')
    // The layer is captured before the edit, so the workspace is compared with the geometries that
    // R has.
    const saved = layer()
    await movePoint(0, 1, 1)
    expect(buildWorkspaceData().layers).toEqual([saved])
  })

  test('removing the layer leaves nothing to undo', async () => {
    await mapped('x <- points')
    // This leaves an appended row and an open drawing session behind, both of which must end with
    // the layer.
    await addFeatureAndDraw(grid())
    spatialStore().removeLayer(layer().id)
    expect([groups(), editStore().commitLog, activeSession()]).toEqual([[], [], null])
  })
})

describe('rows that move', () => {
  test('edits, the log and the open row follow the grid', async () => {
    await mapped('x <- points')
    await movePoint(1, 1, 1)
    await movePoint(1, 2, 2)
    await addFeatureAndDraw(grid())
    // The rows are now the new one, a, b and c, so the edited b goes from 1 to 2. Deleting a then
    // puts b at 1, c at 2 and leaves the open row at 0.
    await r('x <- x[c(4, 1, 2, 3), ]')
    announceRowChange({ ...grid(), mapRow: afterMove(3, 0) })
    await r('x <- x[-2, ]')
    announceRowChange({ ...grid(), mapRow: afterDeletion([1]) })
    expect(activeSession()).toMatchObject({ currentRow: 0, totalRows: 1 })
    // The first undo deletes the added row, and the second takes b from 2 2 back to 1 1. What
    // remains to be saved is b at 1 1, beside an untouched c.
    await undoLast()
    await undoLast()
    await save()
    expect(await r('places(x$geometry); cat("", x$name)')).toBe('1 1, 9 46 b c')
  })

  test('a row appended in the console is no reason to refuse', async () => {
    await mapped('x <- points')
    await movePoint(1, 1, 1)
    // The console appends behind the staged row without telling the editor. Row 1 is still the
    // same row, so its edit may be saved.
    await r('x <- rbind(x, x[1, ])')
    await addPoint(2, 2)
    await save()
    expect(await r('places(x$geometry)')).toBe('7 46, 1 1, 9 46, 7 46, 2 2')
  })

  test('a pick after sorting opens the row that the clicked shape has now', async () => {
    await mapped('x <- points')
    // The map still shows the order from before the sort: feature 0 is a, which R now has in the
    // last row. The edit must reach a there and not c, which has taken row 0.
    await r('x <- x[3:1, ]')
    await movePoint(0, 1, 1)
    await save()
    expect(await r('places(x$geometry); cat("", x$name)')).toBe('9 46, 8 46, 1 1 c b a')
  })

  test.each([true, false])(
    'after sorting, saving, undoing and discarding refuse (on the map: %s)',
    async (withLayer) => {
      await (withLayer ? mapped : r)('x <- points')
      await addPoint(2, 2)
      await startDrawGeometry({ ...grid(), row: 0, totalRows: 4 })
      drawPoint(1, 1)
      // Waiting for this makes sure that R has marked the rows before they move; otherwise the
      // marks are renewed in the background and could come too late.
      await displacedRows(grid())
      // Rows 0 and 1 change places, so the geometry staged for row 0 would land in b instead of a.
      await r('x <- x[c(2, 1, 3, 4), ]; before <- x')
      await save()
      // Taking back the two geometries asks nothing of R; taking back the added row does.
      await undoLast()
      await undoLast()
      // The added row goes from the last place to the first. Deleting at its old position 3 would
      // now remove b.
      await r('x <- x[4:1, ]')
      await undoLast()
      await discard()
      // One refusal each comes from the save, the undo of the added row and the discard.
      expect(takeErrors()).toEqual(Array(3).fill(expect.stringContaining('x has changed in R')))
      expect([groups().length, editStore().commitLog.length]).toEqual([1, 1])
      // Forgetting drops the staged group without touching R, so the added row stays in `x`.
      await forgetGroups(groups())
      expect([groups(), await r('identical(x, before[4:1, ])')]).toEqual([[], '[1] TRUE'])
    },
  )

  describe.each([true, false])('rows of equal geometry (on the map: %s)', (withLayer) => {
    // Rows 0 and 1 lie at the same point, so their geometry cannot tell them apart; `name` and `n`
    // can.
    const TWINS = 'x <- points; x$geometry[2] <- x$geometry[1]; x$n <- 1:3'
    const start = (code: string) => (withLayer ? mapped : r)(code)
    async function drawFirst() {
      await startDrawGeometry({ ...grid(), row: 0, totalRows: 3 })
      drawPoint(1, 1)
      await displacedRows(grid())
    }

    // The twins are swapped, or swapped after their values and the table's class have changed, or
    // the first is deleted so that the second takes its place.
    test.each([
      'x <- x[c(2, 1, 3), ]',
      'x$n <- x$n * 10; x <- sf::st_as_sf(tibble::as_tibble(x)[c(2, 1, 3), ])',
      'x <- x[-1, ]',
    ])('are not taken for one another after %s', async (change) => {
      await start(`${TWINS}; before <- x`)
      await drawFirst()
      await r(change)
      await save()
      expect(takeErrors()).toEqual([expect.stringContaining('x has changed in R')])
      // The refusal has kept both the edit and the mark of its row. With the old object back in
      // place, the same save goes through.
      await r('x <- before')
      await save()
      expect(await r('places(x$geometry)')).toBe('1 1, 7 46, 9 46')
    })

    test('may have their values and columns changed meanwhile', async () => {
      await start(TWINS)
      await drawFirst()
      // After the third change both twins read b at 7 46 and no value distinguishes them. They
      // have not moved, though, so the edit still belongs to row 0.
      for (const change of ['x$name[1] <- "b"', 'x$name <- factor(x$name)', 'x$n <- NULL', 'x$more <- 3:1']) {
        await r(change)
      }
      await save()
      expect(await r('places(x$geometry)')).toBe('1 1, 7 46, 9 46')
    })

    test('an old row without geometry is not deleted in place of an added one', async () => {
      // Row 2 gets no geometry, just like the row that is about to be added, so an empty geometry
      // does not identify the added one.
      await start('x <- points; x$geometry[3] <- sf::st_point()')
      await addFeatureAndDraw(grid())
      // The name puts the added row between b and c in the sort below. The marks are renewed in
      // between, so that the new value is known before the rows move.
      await r('x$name[4] <- "bb"')
      await displacedRows(grid())
      await r('x <- x[order(x$name), ]')
      await undoLast()
      await discard()
      // After the sort, position 3 holds the old row c. The undo and the discard both refuse, and
      // the four rows are all still there.
      expect([takeErrors().length, await r('cat(x$name)')]).toEqual([2, 'a b bb c'])
    })
  })

  test('a row that moved while it was drawn or asked about is not written', async () => {
    await r('x <- points')
    await addPoint(2, 2)
    await save()
    await startDrawGeometry({ ...grid(), row: 0, totalRows: 4 })
    await displacedRows(grid())
    // The rows are reversed while row 0 is being drawn and the attributes of the added row are
    // still asked for. Both the save and the attributes must then be refused, which makes two
    // errors.
    await r('x <- before <- x[4:1, ]')
    drawPoint(1, 1)
    await save()
    const prompt = editStore().attributePrompt
    if (prompt) await saveAttributes(prompt, [{ name: 'name', type: 'character', text: 'd' }])
    expect([takeErrors().length, await r('identical(x, before)')]).toEqual([2, '[1] TRUE'])
  })

  test('edits follow their column when the grid renames it', async () => {
    await mapped('x <- points')
    await movePoint(0, 1, 1)
    await r('sf::st_geometry(x) <- "shape"')
    // The rename in R comes first, and then the editor is told, as the staged edits still go by
    // the old column name.
    followColumn(grid(), 'geometry', 'shape')
    await save()
    expect(await r('places(x$shape)')).toBe('1 1, 8 46, 9 46')
  })

  test('an object that is on the map twice has one group of edits, and both layers follow a save', async () => {
    await mapped('x <- points')
    // The code does nothing; the call sends `x` to the map a second time.
    await mapped('NULL')
    await movePoint(0, 1, 1)
    // Reversing the order makes the other layer the first, so the next edit of the same row is
    // made through it and must join the group that exists.
    spatialStore().reorderLayers(
      spatialStore()
        .layers.map(({ id }) => id)
        .reverse(),
    )
    await movePoint(0, 2, 2)
    expect(groups()).toHaveLength(1)
    await save()
    expect([await r('places(x$geometry)'), onMap()[0]]).toEqual(['2 2, 8 46, 9 46', 'POINT(2 2)'])
  })

  test('edits made without a layer move to the one that is added', async () => {
    await r('x <- points')
    await startDrawGeometry({ ...grid(), row: 0, totalRows: 3 })
    drawPoint(1, 1)
    await sendToMap({ name: 'x', class: 'sf' }, GLOBAL_ENV)
    // The staged point shows at once on the new layer, and the group now goes by the layer's id.
    // The undo must then find the stored geometry, although the edit was made before there was a
    // layer.
    expect([onMap()[0], groups()]).toEqual(['POINT(1 1)', [layer().id]])
    await undoLast()
    expect([onMap()[0], groups()]).toEqual(['POINT(7 46)', []])
  })
})

describe('curves', () => {
  // A straight piece from 7 46 to 8 46, followed by an arc through 8.5 46.5 to 9 46.
  const ARC = 'COMPOUNDCURVE((7 46, 8 46), CIRCULARSTRING(8 46, 8.5 46.5, 9 46))'

  async function drawArc() {
    // The library is taken from the layer, because sf and geos columns treat arcs differently.
    await startDrawGeometry({ ...grid({ geometryType: 'LINESTRING', colLib: layer().colLib }), row: 0, totalRows: 2 })
    editStore().appendVerticesToActivePath([
      [7, 46],
      [8, 46],
    ])
    // The arc starts at the last vertex, 8 46. Its end comes first among the arguments and the
    // point it passes through last.
    editStore().addArcVertex(9, 46, [8.5, 46.5])
    finish()
  }

  test('stay arcs in a column of mixed types, before saving and after', async () => {
    await mapped('x <- sf::st_sf(geometry = sf::st_as_sfc(rep("LINESTRING(0 0, 1 1)", 2), crs = 4326))')
    await drawArc()
    await pick(0)
    expect(drawnWkt()).toBe(ARC)
    await save()
    expect(layer().geometryType).toBe('LINESTRING,COMPOUNDCURVE')
    // Removing the layer and sending the object again makes sure that the arc is read from R and
    // not left over from the editor.
    spatialStore().removeLayer(layer().id)
    await sendToMap({ name: 'x', class: 'sf' }, GLOBAL_ENV)
    await pick(0)
    expect(drawnWkt()).toBe(ARC)
  })

  test.each([2154, 3035, 32631])('are stored as they were drawn in EPSG:%d', async (crs) => {
    await mapped(
      `x <- sf::st_sf(geometry = sf::st_transform(sf::st_as_sfc("LINESTRING(2 46, 3 47)", crs = 4326), ${crs}))`,
    )
    await startDrawGeometry({ ...grid({ geometryType: 'LINESTRING' }), row: 0, totalRows: 1 })
    editStore().addVertex(2.2, 46.6)
    editStore().addArcVertex(3.4, 47.4, [2.3, 47.3])
    finish()
    // Taken before the save, which reloads the layer from R.
    const [drawn] = onMap()
    await save()
    // The share is the largest distance from a drawn vertex to the stored curve, divided by the
    // distance between the two ends. Less than one percent is allowed, since a circular arc on the
    // map need not be one in the projection.
    const share = await r(`local({
      drawn <- sf::st_cast(sf::st_transform(sf::st_as_sfc("${drawn}", crs = 4326), ${crs}), "POINT")
      cat(max(sf::st_distance(drawn, tervik_linearize(x))) / sf::st_distance(drawn[1], drawn[length(drawn)]))
    })`)
    expect(Number(share)).toBeLessThan(0.01)
  })

  test.each(['memory', 'database'])('keep their unmoved points in a projected CRS: %s', async (kind) => {
    // Every coordinate has a decimal, so that a rounded or transformed value differs from the
    // original. The arc begins where the straight part ends and closes the ring.
    const ring = '(600000.1 6700000.2, 610000.3 6700000.4, 610000.5 6710000.6)'
    const arc = '(610000.5 6710000.6, 604000.7 6708000.8, 600000.1 6700000.2)'
    const code = `before <- sf::st_sf(geometry = sf::st_as_sfc("CURVEPOLYGON(COMPOUNDCURVE(${ring}, CIRCULARSTRING${arc}))", crs = 2154))`
    if (kind === 'database') await sendDataset(await stored(code, 'bays'), [0, 45, 5, 50])
    else await mapped(`x <- ${code}`)
    await pick(kind === 'database' ? 1 : 0)
    editStore().moveVertexTo({ ...FIRST_PATH, vertex: 1 }, 1.9, 47.3)
    finish()
    declinePendingRowAdd()
    await save()
    const judged = await r(`now <- ${kind === 'database' ? 'tvik_materialize(bays)' : 'x'}$geometry
      cat(class(now)[1], which(unlist(now) != unlist(before$geometry)))`)
    // The straight part has three points, stored as three x values and then three y values. Its
    // second point is therefore at 2 and 5, and nothing else may have changed.
    expect(judged).toBe('sfc_CURVEPOLYGON 2 5')
  })

  test.each([
    ['memory', 2154],
    ['memory', 3035],
    ['database', 3035],
  ])('full circles keep their area: %s, EPSG:%d', async (kind, crs) => {
    // A circle is written as a start, the opposite point and the start again. The outer ring has a
    // diameter of 2000 and the hole one of 600, from 300 to 900, so the hole lies inside.
    const code = `before <- local({
      at <- c(sf::st_coordinates(sf::st_transform(sf::st_sfc(sf::st_point(c(-4, 49)), crs = 4326), ${crs})))
      ring <- function(from, to) sprintf("CIRCULARSTRING(%2$f %1$f, %3$f %1$f, %2$f %1$f)", at[2], at[1] + from, at[1] + to)
      sf::st_sf(geometry = sf::st_as_sfc(sprintf("CURVEPOLYGON(%s, %s)", ring(0, 2000), ring(300, 900)), crs = ${crs}))
    })`
    if (kind === 'database') await sendDataset(await stored(code, 'discs'), [-5, 48, -3, 50])
    else await mapped(`x <- ${code}`)
    await pick(kind === 'database' ? 1 : 0)
    finish()
    declinePendingRowAdd()
    await save()
    const judged = await r(`now <- ${kind === 'database' ? 'tvik_materialize(discs)' : 'x'}
      cat(class(now$geometry)[1], round(sf::st_area(tervik_linearize(now)) / sf::st_area(tervik_linearize(before)), 4))`)
    // The circles were opened and finished unmoved. The ratio of the areas must round to 1 at four
    // decimals; a collapsed circle or a lost hole would change it.
    expect(judged).toBe('sfc_CURVEPOLYGON 1')
  })

  test('become straight pieces in geos, with a note', async () => {
    await mapped('x <- geos::geos_read_wkt(rep("LINESTRING(0 0, 1 1)", 2))')
    await drawArc()
    expect(useSessionStore.getState().consoleHistory.at(-1)?.text).toContain('arcs were densified')
    await save()
    // The arc has become a line of 47 points, while the second line keeps its two.
    expect(await r('geos::geos_num_coordinates(x)')).toBe('[1] 47  2')
  })
})

describe('refusals', () => {
  // One height other than 0 is enough to refuse a column, whereas heights of 0 throughout can be
  // edited, as tested further up. A single sf point is no vector of geometries, so it has no rows
  // to edit.
  test.each([
    ['x <- sf::st_as_sfc(c("POINT Z (1 2 0)", "POINT Z (1 2 3)"), crs = 4326)', 'have Z or M values'],
    ['x <- sf::st_as_sfc("POINT M (1 2 3)", crs = 4326)', 'have Z or M values'],
    ['x <- sf::st_point(c(1, 2))', 'neither a vector of geometries nor a table'],
  ])('%s cannot be edited', async (code, message) => {
    await mapped(code)
    await pick(0)
    await addFeatureAndDraw(grid())
    // Picking a feature and adding one are both refused with the same message, and no session is
    // left open.
    expect([activeSession(), takeErrors()]).toEqual([null, Array(2).fill(expect.stringContaining(message))])
  })

  test('a second geometry column waits until the first is saved, and has no part in its layer', async () => {
    await mapped('x <- points; x$other <- x$geometry')
    await movePoint(0, 1, 1)
    const other = { ...grid({ columnName: 'other' }), row: 1, totalRows: 3 }
    await startDrawGeometry(other)
    expect(takeErrors()).toEqual([expect.stringContaining("its column 'geometry' has staged edits")])
    await save()
    await startDrawGeometry(other)
    drawPoint(2, 2)
    await save()
    // The first three places are `geometry` and the last three `other`, in which only the second
    // row has changed. The layer shows `geometry`, so its second point stays at 8 46.
    expect(await r('places(c(x$geometry, x$other))')).toBe('1 1, 8 46, 9 46, 7 46, 2 2, 9 46')
    expect(onMap()[1]).toBe('POINT(8 46)')
  })

  test('a failed save keeps the edits and their undo', async () => {
    // R refuses to assign to a locked binding, so the save fails while its code runs.
    await mapped('x <- points; lockBinding("x", globalenv())')
    await movePoint(0, 1, 1)
    expect(Object.values(await save())).toEqual([expect.stringContaining('locked')])
    expect([takeErrors().length, groups().length, editStore().commitLog.length]).toEqual([1, 1, 1])
    // Later tests assign `x` again.
    await r('unlockBinding("x", globalenv())')
  })
})

describe('a project database', () => {
  test('is drawn in from its grid only through its layer, at the key of the row', async () => {
    const dataset = await stored('swiss', 'wells')
    // The grid shows the row at position 0, but its key is 3. The edit must go by the key and so
    // change the third point.
    const row = { ...grid({ accessPath: 'wells', dataset }), row: 0, totalRows: 3, rowKey: 3 }
    // Three attempts are refused in turn: one before the dataset has a layer, one without a key
    // for the row, and one to add a row.
    await startDrawGeometry(row)
    await sendDataset(dataset)
    await startDrawGeometry({ ...row, rowKey: null })
    await addFeatureAndDraw(row)
    expect(takeErrors()).toEqual(
      ['send it to the spatial editor', 'no stable row id', 'cannot be added'].map((text) =>
        expect.stringContaining(text),
      ),
    )
    await startDrawGeometry(row)
    drawPoint(6, 47)
    // In a database, finishing ends the session instead of going on to the next row.
    expect(activeSession()).toBeNull()
    await save()
    expect(await r('places(tvik_materialize(wells)$geometry)')).toBe('7 46, 8 46, 6 47')
  })

  test('keeps its heights', async () => {
    // The added heights are 0, which an object in memory may have. A dataset with Z values is
    // refused all the same.
    const dataset = await stored('sf::st_zm(points, drop = FALSE, what = "Z")', 'peaks')
    await sendDataset(dataset)
    await startDrawGeometry({ ...grid({ accessPath: 'peaks', dataset }), row: 0, totalRows: 3, rowKey: 1 })
    expect([activeSession(), takeErrors()]).toEqual([null, [expect.stringContaining('have Z or M values')]])
  })
})

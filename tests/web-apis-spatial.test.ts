/** The spatial services in the real window and the real R; MapServer judges WFS, OGC API, WCS and WMS. */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { type App, launchApp } from './support/app'
import { serveArcgis } from './support/arcgis'
import { consoleText } from './support/core'
import { cutOffProviders, LOAD_ELEV, MapDriver, type Place } from './support/map'
import { type MapService, serveCounties, serveElevation } from './support/mapserver'
import { type WebApis, webApis } from './support/web-apis'
import { serve } from './support/web-server'

/**
 * This point lies in a county and the next one in open sea, so that painted and clear ground can
 * both be read.
 */
const WAKE: Place = [-78.65, 35.79]
const ATLANTIC: Place = [-76.2, 34.1]

let app: App
let map: MapDriver
let web: WebApis

beforeAll(async () => {
  app = await launchApp()
  map = new MapDriver(app)
  web = webApis(app)
  await cutOffProviders(app)
})
afterEach(async () => {
  await web.close()
  // The map is shared by the tests, and a layer left behind would show in the pixels and bounds of
  // the next one.
  await map.removeAll()
  expect(app.errors).toEqual([])
})
afterAll(() => app?.close())

/** Opens the provider on a server of the test's own, and picks one entry in each level. */
async function browse(provider: string, url: string, levels: Record<string, string>) {
  await web.open(provider)
  await web.addServer(url)
  // Entries come in the order they are written, so a caller must list an outer level before the
  // one inside it, such as Service before Layer.
  for (const [level, option] of Object.entries(levels)) await web.pick(level, option)
}

/**
 * Each request carries parameters that would spoil the app's own ones if they were kept, such as
 * maxFeatures=9 or width=9.
 */
const REQUESTS = {
  WFS: 'GetFeature&typeName=towns&maxFeatures=9&outputFormat=gml3',
  WCS: 'DescribeCoverage&CoverageId=towns',
  WMS: 'GetMap&layers=towns&BBOX=0,0,1,1&width=9',
}

/** As people find the address of a service on its web page: within that of a request. */
const pasted = (url: string, service: keyof typeof REQUESTS) =>
  `${url}?SERVICE=${service}&Version=1.0.0&REQUEST=${REQUESTS[service]}`

/**
 * The exact match keeps out labels that merely contain the text.
 */
const field = (label: string) => web.dialog().getByLabel(label, { exact: true })
const estimate = () => web.dialog().getByRole('region', { name: 'Image export' }).getByRole('status').innerText()

async function openCounties(service: MapService, name: string, isListed = false) {
  await web.open('WFS')
  // A server added earlier is picked by its name; a new one is added by a pasted request address,
  // which the app has to reduce to the service itself.
  await (isListed ? web.pick('Server', name) : web.addServer(pasted(service.url, 'WFS'), name))
  await web.pick('Feature type', 'Counties')
  await web.previewRows()
}

/**
 * Reads the whole console, not just what the current test wrote, so tests that expect no warning
 * come before the one that first causes it.
 */
const warnings = async () => (await app.consoleEntries()).filter(({ text }) => /more may match/.test(text))

test('WFS: filters give the rows that R finds, in the preview and in the import', { timeout: 300_000 }, async () => {
  // A quote, an ampersand and angle brackets each have a meaning in a filter expression or in XML,
  // so this name arrives whole only if it is escaped at each stage.
  const odd = `O'Neil & <Sons>!`
  const service = await serveCounties({ change: `nc$NAME[nc$NAME == "Ashe"] <- ${rStr(odd)}` })
  // R reads the very file that is served, so the expected rows come from the same data as the
  // replies.
  await app.r(`nc <- sf::st_read(${rStr(service.file)}, quiet = TRUE)`)
  // Each case pairs the filters of the form with an R condition for the same rows. The condition
  // FALSE belongs to a filter that matches nothing.
  const cases: [filters: [column: string, op: string, ...values: string[]][], condition: string][] = [
    [[['BIR74', 'between', '5000', '9000']], 'BIR74 >= 5000 & BIR74 <= 9000'],
    [[['NAME', 'is any of', 'Wake', odd, 'Dare']], `NAME %in% c("Wake", "Dare", ${rStr(odd)})`],
    [[['NAME', 'is', 'Nowhere']], 'FALSE'],
    [[['NAME', 'is', odd]], `NAME == ${rStr(odd)}`],
    [[['NAME', 'contains', `'Neil & <Sons>!`]], `NAME == ${rStr(odd)}`],
    [
      [
        ['NAME', 'contains', 'ham'],
        ['SID74', '>', '5'],
      ],
      'grepl("ham", NAME) & SID74 > 5',
    ],
    [[['NAME', 'is', 'Wake']], 'NAME == "Wake"'],
  ]
  await openCounties(service, 'Filters')
  const [previews, scripts]: [string[], string[]] = [[], []]
  await field('Variable name').fill('found')
  for (const [filters] of cases) {
    // Filters stay in the form from one case to the next, so they are removed until none is left.
    while (await web.button('Remove filter').count()) await web.button('Remove filter').last().click()
    for (const filter of filters) await web.addFilter(...filter)
    // Joining the names compares the rows, their number and their order at once.
    previews.push((await web.runPreview()).map((row) => row.NAME).join('|'))
    scripts.push(await web.code())
  }
  // The form still holds the last case, so this load brings Wake alone.
  await web.load('found')
  await app.page.getByRole('region', { name: 'Rows' }).getByText('Wake').waitFor()

  const names = async (tables: string[]) => {
    // This name hides the address helper above for the length of the function.
    const pasted = `sapply(list(${tables.join(', ')}), function(x) paste(x$NAME, collapse = "|"))`
    return JSON.parse(await app.r(`cat(jsonlite::toJSON(${pasted}))`))
  }
  const expected = await names(cases.map(([, condition]) => `subset(nc, ${condition})`))
  expect(previews).toEqual(expected)
  // The scripts are run in R as a user would run them, each in local() so that it cannot overwrite
  // found. The last one is replaced by found, which the app itself loaded with that script.
  expect(await names([...scripts.slice(0, -1).map((script) => `local({${script}})`), 'found'])).toEqual(expected)
  expect(await warnings()).toEqual([])
})

test('WFS: a server that stops during a load gives its reason, and the next try works', async () => {
  const service = await serveCounties({ epsg: 32119 })
  await openCounties(service, 'Projected')
  expect(await web.dialog().getByText('14 columns · spatial (sf)').count()).toBe(1)
  expect(await web.dialog().getByLabel('Search all').count()).toBe(0)
  // The server goes away only after the preview, so the failure falls in the load itself.
  service.down = true
  await expect(web.load('plane')).rejects.toThrow(/reply|connection|receiv/i)
  // The failed load must not leave a half-made object behind.
  expect(await app.page.getByText('plane [sf]').count()).toBe(0)
  service.down = false
  await web.load('plane')
  await app.page.getByText('plane [sf]').waitFor()
  // All 100 counties arrive, still in the server's projected system.
  expect(await app.r('cat(nrow(plane), sf::st_crs(plane)$epsg)')).toBe('100 32119')
  expect(await warnings()).toEqual([])
})

test('WFS: a server that caps its replies is warned of, and is still listed in a new window', async () => {
  const service = await serveCounties({ metadata: { wfs_maxfeatures: '30' } })
  await openCounties(service, 'Capped')
  // The limit counts as 30 whole rows. The server sends just as many, and getting what was asked
  // for is no reason to warn.
  await field('Row limit').fill('30.9')
  await web.load('capped')
  expect(await warnings()).toEqual([])

  // A fresh window has only what was stored, so finding the server by name shows that the list
  // outlives the reload.
  await app.reload()
  await openCounties(service, 'Capped', true)
  await web.load('capped')
  // No limit is set this time, so 30 of 100 rows is a shortfall. The list must hold exactly one
  // entry.
  await expect.poll(warnings).toMatchObject([{ text: expect.stringContaining('The server sent only 30 rows;') }])
})

test('WFS: an older server that heeds CQL gets CQL, and what it says of more matches is warned of', async () => {
  const point = {
    type: 'Feature',
    properties: { seen: '2024-01-02' },
    geometry: { type: 'Point', coordinates: [1, 2] },
  }
  // Records the CQL filters of each data request that was answered, in order.
  const filters: string[][] = []
  let isBroken = false
  const url = await serve((request, response) => {
    // request.url is only a path with its query, so URL needs a base; the host in it is not used.
    const { searchParams } = new URL(request.url ?? '', 'http://host')
    const params = Object.fromEntries(searchParams)
    const documents: Record<string, string> = {
      GetCapabilities: '<c><FeatureType><Name>a:b c</Name></FeatureType></c>',
      DescribeFeatureType: `<schema><element name="b c" type="a:bType"/><complexType>
        <element name="seen" type="xsd:dateTime"/><element name="at" type="gml:PointPropertyType"/></complexType></schema>`,
    }
    // Only the older form of the request is answered: version 1.1.0, the short format name and
    // typeName in the singular. Anything else gets an exception report, which makes the app step
    // down to this form.
    const isUnderstood = params.version === '1.1.0' && params.outputFormat === 'json' && params.typeName === 'a:b c'
    // The map parameter of the address must be on each data request, or the server refuses it.
    if (isBroken || !isUnderstood || params.map !== 'm') {
      return void response.end(documents[params.request ?? ''] ?? '<Report><Exception>Not today</Exception></Report>')
    }
    // getAll would reveal a filter that was sent twice, once from the address and once from the
    // form.
    filters.push(searchParams.getAll('CQL_FILTER'))
    // 1=0 can match nothing, so an empty reply tells the app that this server really applies CQL.
    const features = params.CQL_FILTER === '1=0' ? [] : [point]
    // Claims seven matches for the one feature it sends, which is what the warning at the end
    // rests on.
    response.end(JSON.stringify({ type: 'FeatureCollection', features, numberMatched: 7 * features.length }))
  })
  await web.open('WFS')
  await web.addServer(`${url}/wfs?CQL_FILTER=at>0&map=m`)
  await web.pick('Feature type', 'a:b c')
  expect(await web.previewRows()).toEqual([{ seen: '2024-01-02' }])
  // "After" a day begins with the next day: 2024-01-01 becomes seen >= '2024-01-02', which leaves
  // out the later hours of the first day.
  await web.addFilter('seen', 'after', '2024-01-01')
  isBroken = true
  // The server's own words have to reach the user inside the error.
  await expect(web.load('older')).rejects.toThrow('The WFS server sent no GeoJSON: Not today')
  isBroken = false
  await web.load('older')
  // The address's own filter holds until there is one in the form.
  expect(filters).toEqual([['at>0'], ['1=0'], ['at>0'], ["seen >= '2024-01-02'"]])
  // Earlier tests may have left warnings in the console, so the latest one is read.
  await expect.poll(async () => (await warnings()).at(-1)?.text).toContain('The server sent only 1 rows;')
})

test('OGC API: all pages come, the row limit holds, and a filter that the server would ignore is refused', async () => {
  // With at most 40 rows to a page, the 100 counties need three pages.
  const { ogcApi } = await serveCounties({ metadata: { oga_max_limit: '40' } })
  await browse('OGC API – Features', ogcApi, { Collection: 'Counties' })
  expect(await web.previewRows()).toHaveLength(20)
  await web.load('counties')
  // 100 different names among 100 rows show that no page was fetched twice or left out.
  expect(await app.r('cat(nrow(counties), length(unique(counties$NAME)), class(counties$geometry)[1])')).toBe(
    '100 100 sfc_MULTIPOLYGON',
  )

  await web.open('OGC API – Features')
  // The server was added without a name and is listed by its address without the scheme.
  await web.pick('Server', ogcApi.replace('http://', ''))
  await web.pick('Collection', 'Counties')
  await web.addFilter('NAME', 'is', 'Wake')
  await web.dialog().getByText('This server ignores filters').waitFor()
  // Loading would bring all counties as if the filter had been applied, so the button stays
  // disabled while there is one.
  expect(await web.button('Load').isDisabled()).toBe(true)
  await web.button('Remove filter').click()
  // 50 is no multiple of the page size: the second page has to be cut to 10 rows.
  await field('Row limit').fill('50')
  await web.load('half')
  expect(await app.r('cat(identical(half$NAME, counties$NAME[1:50]))')).toBe('TRUE')
})

test('ArcGIS: a server that fails on large pages asks how much to import, and all rows come', async () => {
  const server = await serveArcgis()
  // Requests for more than 300 rows fail, so the app has to find a smaller page size that works.
  server.refuses = (params) => Number(params.get('resultRecordCount')) > 300
  await browse('Esri ArcGIS REST', server.url, { Service: 'City/Land use (FeatureServer)', Layer: 'Parcels' })
  // The row's time is noon, so "on" must cover the whole day and not just its first moment.
  await web.addFilter('SEEN', 'on', '2020-02-29')
  expect(await web.runPreview()).toMatchObject([{ OBJECTID: '60', SEEN: '2020-02-29 12:00:00', SOLD: 'NA' }])
  await web.button('Remove filter').click()

  const question = app.page.getByRole('dialog', { name: 'Server can’t return large pages' })
  await web.button('Load').click()
  // 1,300 rows at 250 a request take six requests, which is why the user is asked first.
  expect(await question.innerText()).toContain(
    'reliably return 250 rows per request, and this query matches 1,300 rows.',
  )
  // Escape is the question's only once it has come to rest on top.
  await question.click({ trial: true })
  await app.page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  // Escape gave up the load without an answer, so the question comes again.
  await web.button('Load').click()
  await question.getByRole('button', { name: /^All rows/ }).click()
  await app.page.getByRole('tab', { name: /parcels/i }).waitFor()
  // Row 60 still has OBJECTID 60's date, so the pages were joined in order. Formatting in UTC
  // keeps the machine's time zone out of it.
  expect(await app.r('cat(nrow(Parcels), format(Parcels$SEEN[60], tz = "UTC"))')).toBe('1300 2020-02-29 12:00:00')
})

test('WMS: a layer inherits its box, and its time and the best format reach the code', async () => {
  const edges = { west: -10, south: 50, east: -9, north: 52 }
  const box = Object.entries(edges).map(([edge, degrees]) => {
    // Builds the element names of the capabilities document: west gives westBoundLongitude and
    // south gives southBoundLatitude.
    const name = `${edge}Bound${/west|east/.test(edge) ? 'Longitude' : 'Latitude'}`
    return `<${name}>${degrees}</${name}>`
  })
  // The box stands on the outer layer only, so Snow has to inherit it. The layer's name holds
  // quotes, an ampersand, a line break and R code, all of which must stay plain text in the
  // script.
  const capabilities = `<WMS_Capabilities xmlns="http://www.opengis.net/wms"><Capability>
    <Request><GetMap><Format>image/png</Format><Format>image/GeoTIFF</Format></GetMap></Request>
    <Layer><Title>All</Title><EX_GeographicBoundingBox>${box.join('')}</EX_GeographicBoundingBox>
      <Layer><Name>snow "a" &amp;\nstop()</Name><Title>Snow</Title>
        <Dimension name="TIME" default="2020-03-09">2020-01-01/2020-01-09/P1D, 2020-03-01/2020-03-09/P1D</Dimension>
      </Layer>
    </Layer></Capability></WMS_Capabilities>`
  // The listener may use url although it is assigned here, since no request comes before serve has
  // returned.
  const url = await serve((request, response) => {
    const asked = new URL(request.url ?? '', url).searchParams
    // The refusal repeats what was asked, so the error shown in the app reveals the parameters
    // that reached the server.
    const refusal = `No ${asked.get('format')} of ${asked.get('layers')} at ${asked.get('time')} in ${asked.get('bbox')}`
    const exception = `<ServiceExceptionReport><ServiceException>${refusal}</ServiceException></ServiceExceptionReport>`
    response.end(asked.get('request') === 'GetMap' ? exception : capabilities)
  })
  await browse('OGC WMS', `${url}/wms?map=a`, { Layer: 'Snow' })
  await web.button('Full service extent').click()
  await web.dialog().getByText('Available: 2020-01-01 – 2020-03-09').waitFor()
  // The box is 1° wide and 2° high, hence 1,024 by 2,048 pixels. At 51° north a degree of
  // longitude is about 70 km, which over 1,024 pixels gives 68 m.
  expect(await estimate()).toMatch(/^≈ 1,024 × 2,048 px · 3 bands \(U8\) · 68 m\/px/)
  // GeoTIFF is preferred to PNG though it is listed second, the time is the layer's default, and
  // the line break in the name is read as a space.
  await expect(web.load('snow')).rejects.toThrow(
    'GetMap failed: No image/GeoTIFF of snow "a" & stop() at 2020-03-09 in -10,50,-9,52',
  )
  await field('Time (ISO)').clear()
  expect(await web.code()).not.toContain('time ')
})

test('WCS: a coverage above the size limit comes in eight tiles, cell for cell', async () => {
  const server = await serveElevation()
  await browse('OGC WCS', pasted(server.url, 'WCS'), { Coverage: 'elev' })
  expect(await estimate()).toMatch(/^No extent available/)
  expect(await web.button('Current map view').isDisabled()).toBe(true)
  // The height of 1941 is not typed; it follows from this width and the shape of the coverage.
  await field('Custom px').fill('2049')
  await web.dialog().getByLabel('Add to map when done').uncheck()

  server.down = true
  // The same load is repeated below, so a failure must leave the form usable.
  await expect(web.load('relief')).rejects.toThrow(/Empty reply|reset/)
  server.down = false
  await web.load('relief')
  expect(await consoleText(app)).toMatch(/tile 8 done\.\.\.\s+\[WCS\] Imported 2049 x 1941 px \(1 band\) from elev/)
  // Reads the enlarged raster at the centre of each original cell. A tile that was shifted,
  // swapped or missing would give other values there.
  const same = `${LOAD_ELEV}
    centres <- terra::xyFromCell(elev, seq_len(terra::ncell(elev)))
    cat(identical(as.integer(terra::extract(relief, centres)$elev), as.integer(terra::values(elev))))`
  expect(await app.r(same)).toBe('TRUE')
})

test('WCS: a map view over a coverage whose axes are y and x lands where the map looks', async () => {
  // In this system the first axis is northing, so taking the axes as x and y would land somewhere
  // else.
  const { url } = await serveElevation({ epsg: 3035 })
  await map.open()
  await map.jumpTo([6.13, 49.75], 10.5)
  // The defaults only give each edge a number type.
  const [west = 0, south = 0, east = 0, north = 0] = await map.bounds()
  await browse('OGC WCS', url, { Coverage: 'elev' })
  await field('Custom px').fill('300')
  await web.load('city')
  // terra gives an extent as xmin, xmax, ymin, ymax, so the edges of the view are compared in the
  // order west, east, south, north.
  const corners =
    await app.r(`corners <- terra::project(terra::as.polygons(terra::ext(city), terra::crs(city)), "EPSG:4326")
    cat(as.vector(terra::ext(corners)))`)
  // The view is a little turned in that system, and so is covered with a margin.
  expect(corners.split(' ').map(Number)).toEqual([west, east, south, north].map((edge) => expect.closeTo(edge, 1)))
  await map.drawn()
  // The fourth number is the opacity: 255 means that the raster covers the place the map was
  // looking at.
  expect((await map.pixel([6.13, 49.75]))[3]).toBe(255)

  await web.open('OGC WCS')
  await web.pick('Server', url.replace('http://', ''))
  await web.pick('Coverage', 'elev')
  await web.button('Full service extent').click()
  await field('Custom px').fill('100')
  // The same name is used again with a larger extent, so the old layer must be replaced and not
  // joined by a second one.
  await web.load('city')
  // The first view was a small area around 49.75° north; a northern edge above 50.1 shows that the
  // map moved out to the new extent.
  await expect.poll(async () => (await map.bounds())[3]).toBeGreaterThan(50.1)
  expect(await (await map.row('city')).count()).toBe(1)
})

// The second case looks at the same counties a full turn further east, at longitude 282 instead of
// -78, with a picture too wide for one request.
test.each([
  ['in one chunk', 0, '1024', '1 server request', [255, 0, 0]],
  ['in several, from one world to the east', 360, '2100', '2 server requests', [200, 120, 40]],
])('WMS: the counties keep their colour on clear ground, %s', async (_, turn, size, requests, color) => {
  const { url } = await serveCounties({ color })
  await map.open()
  await map.jumpTo([-78 + turn, 35.3], 6)
  await browse('OGC WMS', pasted(url, 'WMS'), { Layer: 'Counties' })
  await field('Custom px').fill(size)
  expect(await estimate()).toContain(requests)
  await web.load('picture')
  // The point arrays are written into the R code as longitude and latitude. Output is the colour
  // and opacity at Wake, the opacity at sea, and whether there are half-transparent cells, which
  // the smoothed outlines leave.
  const cells = `at <- function(...) unlist(terra::extract(picture, cbind(...)))
    cat(names(picture), at(${WAKE}), at(${ATLANTIC})[4], any(terra::values(picture$alpha) %in% 1:254))`
  expect(await app.r(cells)).toBe(`red green blue alpha ${color.join(' ')} 255 0 TRUE`)
  // Back in the usual world, the picture must lie at its true longitudes even when it was asked
  // for from the turned view.
  await map.jumpTo([-78, 35.3], 6)
  await expect.poll(() => map.pixel(WAKE)).toEqual([...color, 255])
  // Read only after Wake has its colour, so the clear pixel is not just a layer that is yet to be
  // drawn.
  expect(await map.pixel(ATLANTIC)).toEqual([0, 0, 0, 0])
})

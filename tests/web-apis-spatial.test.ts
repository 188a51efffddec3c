/** The spatial services in the real window and the real R; MapServer judges OGC API, WCS and WMS. */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { serveArcgis } from './support/arcgis'
import { cutOffProviders, LOAD_ELEV, MapDriver, type Place } from './support/map'
import { serveCounties, serveElevation } from './support/mapserver'
import { type WebApis, webApis } from './support/web-apis'
import { serve } from './support/web-server'

const WAKE: Place = [-78.65, 35.79]
const ATLANTIC: Place = [-76.2, 34.1]

let app: App
let map: MapDriver
let apis: WebApis

beforeAll(async () => {
  app = await launchApp()
  map = new MapDriver(app)
  apis = webApis(app)
  await cutOffProviders(app)
})
afterEach(async () => {
  if (await apis.dialog().isVisible()) await apis.button('Close').click()
  await map.removeAll()
  expect(app.errors).toEqual([])
})
afterAll(() => app?.close())

/** Opens the provider on a server of the test's own, and picks one entry in each level. */
async function browse(provider: string, url: string, levels: Record<string, string>) {
  await apis.open(provider)
  await apis.addServer(url)
  for (const [level, option] of Object.entries(levels)) await apis.pick(level, option)
}

const field = (label: string) => apis.dialog().getByLabel(label, { exact: true })
const estimate = () => apis.dialog().getByRole('region', { name: 'Image export' }).getByRole('status').innerText()
const consoleText = async () => (await app.consoleEntries()).map(({ text }) => text).join('\n')

test('OGC API: all pages come, the row limit holds, and a filter that the server would ignore is refused', async () => {
  const { ogcApi } = await serveCounties({ metadata: { oga_max_limit: '40' } })
  await browse('OGC API – Features', ogcApi, { Collection: 'Counties' })
  expect(await apis.previewRows()).toHaveLength(20)
  await apis.load('counties')
  expect(await app.r('cat(nrow(counties), length(unique(counties$NAME)), class(counties$geometry)[1])')).toBe(
    '100 100 sfc_MULTIPOLYGON',
  )

  await apis.open('OGC API – Features')
  await apis.pick('Server', ogcApi.replace('http://', ''))
  await apis.pick('Collection', 'Counties')
  await apis.addFilter('NAME', 'is', 'Wake')
  await apis.dialog().getByText('This server ignores filters').waitFor()
  expect(await apis.button('Load').isDisabled()).toBe(true)
  await apis.button('Remove filter').click()
  await field('Row limit').fill('50')
  await apis.load('half')
  expect(await app.r('cat(identical(half$NAME, counties$NAME[1:50]))')).toBe('TRUE')
})

test('WCS: a coverage above the size limit comes in eight tiles, cell for cell', async () => {
  const server = await serveElevation()
  await browse('OGC WCS', server.url, { Coverage: 'elev' })
  expect(await estimate()).toMatch(/^No extent available/)
  expect(await apis.button('Current map view').isDisabled()).toBe(true)
  await field('Custom px').fill('2049')
  await apis.dialog().getByLabel('Add to map when done').uncheck()

  server.down = true
  await expect(apis.load('relief')).rejects.toThrow(/Empty reply|reset/)
  server.down = false
  await apis.load('relief')
  expect(await consoleText()).toMatch(/tile 8 done\.\.\.\s+\[WCS\] Imported 2049 x 1941 px \(1 band\) from elev/)
  const same = `${LOAD_ELEV}
    centres <- terra::xyFromCell(elev, seq_len(terra::ncell(elev)))
    cat(identical(as.integer(terra::extract(relief, centres)$elev), as.integer(terra::values(elev))))`
  expect(await app.r(same)).toBe('TRUE')
})

test('WCS: a map view over a coverage whose axes are y and x lands where the map looks', async () => {
  const { url } = await serveElevation({ epsg: 3035 })
  await map.open()
  await map.jumpTo([6.13, 49.75], 10.5)
  const [west = 0, south = 0, east = 0, north = 0] = await map.bounds()
  await browse('OGC WCS', url, { Coverage: 'elev' })
  await field('Custom px').fill('300')
  await apis.load('city')
  const corners =
    await app.r(`corners <- terra::project(terra::as.polygons(terra::ext(city), terra::crs(city)), "EPSG:4326")
    cat(as.vector(terra::ext(corners)))`)
  // The view is a little turned in that system, and so is covered with a margin.
  expect(corners.split(' ').map(Number)).toEqual([west, east, south, north].map((edge) => expect.closeTo(edge, 1)))
  await map.drawn()
  expect((await map.pixel([6.13, 49.75]))[3]).toBe(255)
})

test.each([
  ['in one chunk', 0, '1024', '1 server request', [255, 0, 0]],
  ['in several, from one world to the east', 360, '2100', '2 server requests', [200, 120, 40]],
])('WMS: the counties keep their colour on clear ground, %s', async (_, turn, size, requests, color) => {
  const { url } = await serveCounties({ color })
  await map.open()
  await map.jumpTo([-78 + turn, 35.3], 6)
  await browse('OGC WMS', url, { Layer: 'Counties' })
  await field('Custom px').fill(size)
  expect(await estimate()).toContain(requests)
  await apis.load('picture')
  const cells = `at <- function(...) unlist(terra::extract(picture, cbind(...)))
    cat(names(picture), at(${WAKE}), at(${ATLANTIC})[4], any(terra::values(picture$alpha) %in% 1:254))`
  expect(await app.r(cells)).toBe(`red green blue alpha ${color.join(' ')} 255 0 TRUE`)
  await map.jumpTo([-78, 35.3], 6)
  await expect.poll(() => map.pixel(WAKE)).toEqual([...color, 255])
  expect(await map.pixel(ATLANTIC)).toEqual([0, 0, 0, 0])
})

test('WMS: a layer inherits its box, and its time and the best format reach the code', async () => {
  const edges = { west: -10, south: 50, east: -9, north: 52 }
  const box = Object.entries(edges).map(([edge, degrees]) => {
    const name = `${edge}Bound${/west|east/.test(edge) ? 'Longitude' : 'Latitude'}`
    return `<${name}>${degrees}</${name}>`
  })
  const capabilities = `<WMS_Capabilities xmlns="http://www.opengis.net/wms"><Capability>
    <Request><GetMap><Format>image/png</Format><Format>image/GeoTIFF</Format></GetMap></Request>
    <Layer><Title>All</Title><EX_GeographicBoundingBox>${box.join('')}</EX_GeographicBoundingBox>
      <Layer><Name>snow "a" &amp;\nstop()</Name><Title>Snow</Title>
        <Dimension name="TIME" default="2020-03-09">2020-01-01/2020-01-09/P1D, 2020-03-01/2020-03-09/P1D</Dimension>
      </Layer>
    </Layer></Capability></WMS_Capabilities>`
  const url = await serve((request, response) => {
    const asked = new URL(request.url ?? '', url).searchParams
    const refusal = `No ${asked.get('format')} of ${asked.get('layers')} at ${asked.get('time')} in ${asked.get('bbox')}`
    const exception = `<ServiceExceptionReport><ServiceException>${refusal}</ServiceException></ServiceExceptionReport>`
    response.end(asked.get('request') === 'GetMap' ? exception : capabilities)
  })
  await browse('OGC WMS', `${url}/wms?map=a`, { Layer: 'Snow' })
  await apis.button('Full service extent').click()
  await apis.dialog().getByText('Available: 2020-01-01 – 2020-03-09').waitFor()
  expect(await estimate()).toMatch(/^≈ 1,024 × 2,048 px · 3 bands \(U8\) · 68 m\/px/)
  await expect(apis.load('snow')).rejects.toThrow(
    'GetMap failed: No image/GeoTIFF of snow "a" & stop() at 2020-03-09 in -10,50,-9,52',
  )
  await field('Time (ISO)').clear()
  expect(await apis.code()).not.toContain('time ')
})

test('ArcGIS: a server that fails on large pages asks how much to import, and all rows come', async () => {
  const server = await serveArcgis()
  server.refuses = (params) => Number(params.get('resultRecordCount')) > 300
  await browse('Esri ArcGIS REST', server.url, { Service: 'City/Land use (FeatureServer)', Layer: 'Parcels' })
  await apis.addFilter('SEEN', 'on', '2020-02-29')
  expect(await apis.runPreview()).toMatchObject([{ OBJECTID: '60', SEEN: '2020-02-29 12:00:00', SOLD: 'NA' }])
  await apis.button('Remove filter').click()

  const question = app.page.getByRole('dialog', { name: 'Server can’t return large pages' })
  await apis.button('Load').click()
  expect(await question.innerText()).toContain(
    'reliably return 250 rows per request, and this query matches 1,300 rows.',
  )
  await app.page.keyboard.press('Escape')
  await apis.button('Load').click()
  await question.getByRole('button', { name: /^All rows/ }).click()
  await app.page.getByRole('tab', { name: /parcels/i }).waitFor()
  expect(await app.r('cat(nrow(Parcels), format(Parcels$SEEN[60], tz = "UTC"))')).toBe('1300 2020-02-29 12:00:00')
})

/** Basemaps, sending to the map, and layers that come back: after a reload, from a project and after R has died. */
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import type { EnvironmentListing } from '@/core/r/protocol'
import { useSessionStore } from '@/core/stores/session'
import { useSpatialStore } from '@/map/model/spatial-store'
import type { SpatialLayer } from '@/map/model/types'
import { sendToMap } from '@/map/send-to-map'
import { DEFAULT_LABEL_SETTINGS } from '@/styling/labels'
import { type App, launchApp } from './support/app'
import { chooseInProjectMenu, seedUserFile, untilProjectIdle, userFile } from './support/core'
import {
  cutOffProviders,
  LOAD_ELEV,
  LOAD_NC,
  MapDriver,
  type Place,
  STAND_IN_COLOR,
  standInProviders,
} from './support/map'

const WAKE: Place = [-78.6, 35.8]
const AT_SEA: Place = [-76, 34]
const LUXEMBOURG: Place = [6.1, 49.75]

let app: App
let map: MapDriver

beforeAll(async () => {
  app = await launchApp({ userDataFiles: { 'basemap.json': { overrideBasemapId: 'mapbox-satellite' } } })
  map = new MapDriver(app)
  await cutOffProviders(app)
  await app.r(`${LOAD_NC}; ${LOAD_ELEV}`)
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

async function setMapboxKey(key: string) {
  await app.page.getByRole('button', { name: 'Settings', exact: true }).click()
  const dialog = app.page.getByRole('dialog')
  await dialog.getByText('Basemaps', { exact: true }).click()
  await dialog.getByLabel('Mapbox', { exact: true }).fill(key)
  await app.page.keyboard.press('Tab')
  await dialog.getByRole('button', { name: 'Close' }).click()
}

test('a keyed basemap is slid beneath the layers, and a refused key stays out of the log', async () => {
  const logged: string[] = []
  app.page.on('console', (message) => logged.push(message.text()))
  await map.add('nc')
  const withoutBasemap = await map.pixel(WAKE)
  const asked = await standInProviders(app, 'pk.valid')

  await setMapboxKey('pk.refused')
  await expect.poll(() => logged.filter((line) => line.includes('(401)'))).not.toEqual([])
  expect([...logged, app.log].join('\n')).not.toContain('pk.refused')
  expect(await map.pixel(WAKE)).toEqual(withoutBasemap)

  const source = await (await map.renderer()).evaluateHandle((m) =>
    m.getSource(Object.keys(m.getStyle().sources)[0] ?? ''),
  )
  await setMapboxKey('pk.valid')
  await expect.poll(() => map.pixel(AT_SEA)).toEqual(STAND_IN_COLOR)
  expect(asked).toContain('https://api.mapbox.com/v4/mapbox.satellite.json?secure&access_token=pk.valid')
  const [, , blue, alpha] = await map.pixel(WAKE)
  expect([blue > 50, alpha]).toEqual([true, 255])
  // The same source as before: the features were not sent again.
  expect(await (await map.renderer()).evaluate((m, old) => m.getSource(old?.id ?? '') === old, source)).toBe(true)
})

/** Sends a global object to a map in this process, which shares the application's R; gives the layer, if one was made. */
async function send(name: string, accessPath?: string): Promise<SpatialLayer | undefined> {
  const { address, token } = await app.rServer()
  vi.stubGlobal('desktopBridge', { r: { getPort: () => Number(new URL(address).port), getToken: () => token } })
  await rClient.connect()
  const { environments } = await app.request<{ environments: EnvironmentListing }>('/env/list')
  const object = environments[0]?.objects.find((listed) => listed.name === name) ?? { name, class: 'sf' }
  useSpatialStore.setState({ layers: [] })
  await sendToMap(object, '.GlobalEnv', accessPath)
  return useSpatialStore.getState().layers[0]
}

test('a sent object keeps its column and its curves; what cannot be sent is told in the console', async () => {
  await app.r('arcs <- sf::st_sf(geom = sf::st_as_sfc("CIRCULARSTRING(0 0, 1 1, 2 0)", crs = 4326))')
  expect(await send('arcs')).toMatchObject({ columnName: 'geom', geometryType: 'CIRCULARSTRING', colLib: 'sf' })
  expect(useSpatialStore.getState()).toMatchObject({ isOpen: true, fitBoundsSignal: 1 })

  expect([await send('arcs', 'lst$arcs'), await send('gone')]).toEqual([undefined, undefined])
  expect(useSessionStore.getState().consoleHistory).toMatchObject([
    { type: 'error', text: expect.stringContaining('lst$arcs is part of a list') },
    { type: 'error', text: expect.stringContaining('gone') },
  ])
})

async function storedLayers(count: number): Promise<SpatialLayer[]> {
  await expect.poll(() => userFile(app, 'spatial-layers.json')?.layers.length).toBe(count)
  return userFile(app, 'spatial-layers.json').layers
}

/** 200,000 points of a projected grid, 100 m apart, in a project database; one of them lies at `centre`. */
async function connectPoints(): Promise<Place> {
  const filePath = join(app.dir, 'points.Tvik')
  await app.r(`grid <- expand.grid(x = 600000 + 100 * 1:500, y = 200000 + 100 * 1:400)
    grid <- sf::st_as_sf(cbind(grid, label = paste0("p", seq_len(nrow(grid)))), coords = 1:2, crs = 32119)`)
  await app.request('/db/create', { filePath })
  const { handle } = await app.request<{ handle: string }>('/db/open', { filePath })
  await app.request('/db/import-object', { handle, sourceVarName: 'grid', targetName: 'points' })
  await app.request('/db/connect-object', { handle, name: 'points', varName: 'points', mode: 'connect' })
  const centre = await app.r('cat(sf::st_coordinates(sf::st_transform(grid[100250, ], 4326)), "\\n"); rm(grid)')
  const [lng = 0, lat = 0] = centre.split(' ').map(Number)
  return [lng, lat]
}

test('a database layer is there at every zoom, and all layers come back with a project and after a crash', async () => {
  await map.add('elev')
  const centre = await connectPoints()
  const [nc, elev] = await storedLayers(2)
  const points = { ...(await send('points')), symbology: { pointShape: 'square', fillColor: '#ff0000', pointSize: 10 } }
  const [west = 0, south = 0, east = 0, north = 0] = points.tileSource?.fullBbox ?? []
  expect([(west + east) / 2, (south + north) / 2]).toEqual(centre.map((degrees) => expect.closeTo(degrees, 1)))
  const labelSettings = { ...DEFAULT_LABEL_SETTINGS, enabled: true, field: '{NAME}' }
  seedUserFile(app, 'spatial-layers.json', { layers: [{ ...nc, labelSettings }, elev, points] })
  await app.reload()
  await map.open()

  const showsPoints = async (zoom: number) => {
    const tile = app.page.waitForResponse(
      (response) => response.url().endsWith('/spatial-tile') && response.request().postDataJSON()?.zoom === zoom,
    )
    await map.jumpTo(centre, zoom)
    expect(await (await tile).json()).toMatchObject({ success: true, truncated: zoom < 13 })
    await expect.poll(async () => (await map.features('-symbol')).length).toBeGreaterThan(0)
  }
  for (const zoom of [1, 8, 17]) await showsPoints(zoom)
  await expect.poll(() => map.pixel(centre)).toEqual([255, 0, 0, 255])
  await map.click(centre)
  await map.button('Next layer').click()
  await map.identifyPopup.getByText('p100250').waitFor()
  await map.button('Close').click()

  const bundle = join(app.dir, 'maps.tervikproj')
  await chooseInProjectMenu(app, 'Save As…')
  await app.chooseFile(bundle)
  await untilProjectIdle(app)
  await app.relaunch()
  await cutOffProviders(app)
  await chooseInProjectMenu(app, /^maps/)
  await untilProjectIdle(app)

  await map.button('Contents (3)').waitFor()
  await showsPoints(15)
  await map.jumpTo(WAKE, 6)
  await expect.poll(() => map.features('-labels')).toContainEqual(expect.objectContaining({ NAME: 'Wake' }))
  await map.jumpTo(LUXEMBOURG, 8)
  await expect.poll(async () => (await map.pixel(LUXEMBOURG))[3]).toBe(255)

  // The raster died with R; the database is opened again.
  const reopened = app.page.waitForResponse('**/db/open')
  await app.killR()
  await reopened
  await map.button('Contents (2)').waitFor()
  await showsPoints(16)
})

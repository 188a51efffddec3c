/** The map, as a test's hands and eyes reach it. Places are [longitude, latitude]. */
import type { MapLibreMap } from 'maplibre-gl'
import type { JSHandle, Locator } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { PROVIDERS } from '@/styling/basemap-providers'
import type { App } from './app'

export type Place = readonly [lng: number, lat: number]
export type Rgba = [red: number, green: number, blue: number, alpha: number]

export const LOAD_NC = 'nc <- sf::st_read(system.file("shape/nc.shp", package = "sf"), quiet = TRUE)'
export const LOAD_ELEV = 'elev <- terra::rast(system.file("ex/elev.tif", package = "terra"))'

/** Runs in the page: the renderer's map, from the React context that the map's children get it by; nothing yet while it starts. */
function findRenderer(): MapLibreMap {
  const children = document.querySelector('[mapboxgl-children]')
  const fiber = Object.entries(children ?? {}).find(([key]) => key.startsWith('__reactFiber'))?.[1]
  return fiber?.return.memoizedProps.value.map.getMap()
}

/** Runs in the page: resolves when the map has had nothing to load, move or draw for some frames in a row. */
async function untilAtRest(map: MapLibreMap): Promise<void> {
  for (let quiet = 0; quiet < 3; quiet = map.loaded() && !map.isMoving() ? quiet + 1 : 0) {
    await new Promise(requestAnimationFrame)
  }
}

export class MapDriver {
  constructor(private readonly app: App) {}

  get panel(): Locator {
    return this.app.page.getByRole('region', { name: 'Spatial editor' })
  }
  get canvas(): Locator {
    return this.panel.locator('canvas')
  }
  get legend(): Locator {
    return this.panel.getByRole('region', { name: 'Legend' })
  }
  get identifyPopup(): Locator {
    return this.panel.getByRole('region', { name: 'Identify' })
  }
  get pickList(): Locator {
    return this.panel.getByRole('region', { name: 'Select features' })
  }

  button(name: string | RegExp): Locator {
    return this.panel.getByRole('button', { name, exact: true })
  }

  /** For `evaluate`, where the methods below aren't enough. It is another one after the panel was closed. */
  async renderer(): Promise<JSHandle<MapLibreMap>> {
    return this.app.page.waitForFunction(findRenderer)
  }

  /** Shows the panel if it is hidden, and waits until the map is drawn. */
  async open(): Promise<void> {
    const toggle = this.app.page.getByRole('button', { name: 'Toggle Spatial Editor' })
    if ((await toggle.getAttribute('aria-pressed')) !== 'true') await toggle.click()
    await this.drawn()
  }

  /** Waits until the camera rests and all that the map holds is drawn. A database layer fetches only afterwards. */
  async drawn(): Promise<void> {
    await (await this.renderer()).evaluate(untilAtRest)
  }

  /** Opens "Add Spatial Features", checks the objects and gives the dialog. */
  async chooseObjects(...names: string[]): Promise<Locator> {
    await this.open()
    await this.button('Add Features').click()
    const dialog = this.app.page.getByRole('dialog', { name: 'Add Spatial Features' })
    for (const name of names) await dialog.getByText(name, { exact: true }).first().click()
    return dialog
  }

  /** Adds objects of the session and waits until the map is fitted to them and drawn. */
  async add(...names: string[]): Promise<void> {
    const dialog = await this.chooseObjects(...names)
    await dialog.getByRole('button', { name: /^Add/ }).click()
    await dialog.waitFor({ state: 'detached' })
    await this.drawn()
  }

  /** Opens the contents list if it is closed, and gives the layer's row. */
  async row(name: string): Promise<Locator> {
    const contents = this.button(/^Contents/)
    if ((await contents.getAttribute('aria-expanded')) !== 'true') await contents.click()
    return this.panel.getByRole('list', { name: 'Layers' }).getByRole('listitem', { name, exact: true })
  }

  /** Presses a button of the layer's row: "Edit Symbology", "Label settings", "Hide", "Show" or "Remove". */
  async pressInRow(name: string, button: string): Promise<void> {
    await (await this.row(name)).getByRole('button', { name: button }).click()
    if (await this.panel.getByRole('list', { name: 'Layers' }).isVisible()) await this.app.page.keyboard.press('Escape')
    await this.drawn()
  }

  async removeAll(): Promise<void> {
    while (await this.button(/^Contents/).isVisible()) {
      if (!(await this.button('Remove').first().isVisible())) await this.button(/^Contents/).click()
      await this.button('Remove').first().click()
    }
  }

  /** Toggles "Legend" or "North Arrow" in the map's settings menu. */
  async toggle(item: 'Legend' | 'North Arrow'): Promise<void> {
    await this.button('Map Settings').click()
    await this.app.page.getByRole('menuitemcheckbox', { name: item }).click()
    await this.app.page.keyboard.press('Escape')
  }

  async jumpTo([lng, lat]: Place, zoom: number): Promise<void> {
    await (await this.renderer()).evaluate((map, to) => void map.jumpTo(to), { center: { lng, lat }, zoom })
    await this.drawn()
  }

  /** What the map shows, as [west, south, east, north]. */
  async bounds(): Promise<number[]> {
    return (await this.renderer()).evaluate((map) => map.getBounds().toArray().flat())
  }

  /** Where the place is in the window now, for `page.mouse`. */
  async point(place: Place): Promise<{ x: number; y: number }> {
    return (await this.renderer()).evaluate((map, [lng, lat]) => {
      const { left, top } = map.getCanvas().getBoundingClientRect()
      const { x, y } = map.project([lng, lat])
      return { x: left + x, y: top + y }
    }, place)
  }

  /** The place under a point of the window. */
  async place(point: { x: number; y: number }): Promise<Place> {
    return (await this.renderer()).evaluate((map, { x, y }) => {
      const { left, top } = map.getCanvas().getBoundingClientRect()
      return map.unproject([x - left, y - top]).toArray()
    }, point)
  }

  async click(place: Place): Promise<void> {
    const { x, y } = await this.point(place)
    await this.app.page.mouse.click(x, y)
  }

  /** Presses at the first place, passes the others and lets go at the last. */
  async drag(...places: Place[]): Promise<void> {
    const { mouse } = this.app.page
    for (const [i, { x, y }] of (await Promise.all(places.map((place) => this.point(place)))).entries()) {
      await mouse.move(x, y, { steps: i === 0 ? 1 : 4 })
      if (i === 0) await mouse.down()
    }
    await mouse.up()
  }

  /** The canvas's colour at a place; all zero where nothing is drawn. */
  async pixel(place: Place): Promise<Rgba> {
    return (await this.renderer()).evaluate((map, [lng, lat]): Rgba => {
      const { x, y } = map.project([lng, lat]).mult(map.getPixelRatio()).round()
      const context = new OffscreenCanvas(1, 1).getContext('2d')
      context?.drawImage(map.getCanvas(), -x, -y)
      const [red = 0, green = 0, blue = 0, alpha = 0] = context?.getImageData(0, 0, 1, 1).data ?? []
      return [red, green, blue, alpha]
    }, place)
  }

  /** The properties of the features that are drawn at a place, or in the whole view, by map layers ending so. */
  async features(suffix: string, place?: Place): Promise<Record<string, unknown>[]> {
    return (await this.renderer()).evaluate(
      (map, { suffix, place }) => {
        const options = { layers: map.getLayersOrder().filter((id) => id.endsWith(suffix)) }
        if (options.layers.length === 0) return []
        const found = place
          ? map.queryRenderedFeatures(map.project([...place]), options)
          : map.queryRenderedFeatures(options)
        return found.map(({ properties }) => ({ ...properties }))
      },
      { suffix, place },
    )
  }

  /** Clicks a place and gives the values that the popup shows on its first page, by name; then closes it. */
  async identify(place: Place): Promise<Record<string, string>> {
    await this.click(place)
    const rows = this.identifyPopup.locator('dl > div')
    await rows.first().waitFor()
    const pairs = await rows.evaluateAll((all) =>
      all.map((row) => [row.querySelector('dt > :last-child')?.textContent, row.querySelector('dd')?.textContent]),
    )
    await this.app.page.keyboard.press('Escape')
    await this.drawn()
    return Object.fromEntries(pairs)
  }
}

/** Collects the page's warnings and errors, but for those of having no network; the result hands them over. */
export function watchComplaints(app: App): () => string[] {
  const logged: string[] = []
  app.page.on('console', (message) => /warn|error/.test(message.type()) && logged.push(message.text()))
  // A tile may also be asked for just as its raster is replaced.
  return () =>
    logged.splice(0).filter((line) => !/style\.json|\/raster\/tile\/|Failed to load resource|GL Driver/.test(line))
}

/** A place inside each geometry that the R expression gives. */
export async function placesIn(app: App, geometries: string): Promise<Place[]> {
  const lonLat = `sf::st_set_crs(sf::st_transform(sf::st_geometry(${geometries}), 4326), NA)`
  return JSON.parse(
    await app.r(`cat(jsonlite::toJSON(sf::st_coordinates(sf::st_point_on_surface(${lonLat})), digits = NA), "\\n")`),
  )
}

/** An opaque tile in the one colour `STAND_IN_COLOR`. */
const TILE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGNgCGAAAACkAFFHCo/PAAAAAElFTkSuQmCC',
  'base64',
)

export const STAND_IN_COLOR: Rgba = [0, 80, 0, 255]

function standInAnswer(url: URL) {
  const tiles = [`${url.origin}/stand-in/{z}/{x}/{y}.png${url.search}`]
  if (/\d\.png$|\/tile\/\d/.test(url.pathname)) return { body: TILE, contentType: 'image/png' }
  if (url.pathname.startsWith('/fonts/')) return { status: 404 }
  if (url.pathname.startsWith('/v4/')) return { json: { tilejson: '2.2.0', tiles } }
  const isMapbox = url.origin === PROVIDERS.mapbox
  const style = {
    version: 8,
    sources: {
      ground: { type: 'raster', tileSize: 256, ...(isMapbox ? { url: 'mapbox://mapbox.satellite' } : { tiles }) },
    },
    layers: [{ id: 'ground', type: 'raster', source: 'ground', paint: { 'raster-fade-duration': 0 } }],
    ...(isMapbox && { projection: { name: 'globe' }, glyphs: 'mapbox://fonts/mapbox/{fontstack}/{range}.pbf' }),
  }
  return { json: style }
}

const isProvider = (url: URL) =>
  Object.values(PROVIDERS)
    .flat()
    .some((address) => url.origin === new URL(address).origin)

/** Keeps the window from the basemap providers, whether or not the machine has a network. Again after `relaunch`. */
export async function cutOffProviders(app: App): Promise<void> {
  await app.page.context().route(isProvider, (route) => route.abort('internetdisconnected'))
}

/**
 * For the rest of this test, answers in place of all basemap providers with a style of plain tiles. A request with
 * another key than `validKey` is refused. Gives the addresses asked for so far.
 */
export async function standInProviders(app: App, validKey?: string): Promise<string[]> {
  const asked: string[] = []
  const matches = (url: URL) => isProvider(url)
  await app.page.context().route(matches, (route) => {
    const url = new URL(route.request().url())
    asked.push(url.href)
    const key = ['access_token', 'key', 'api_key'].map((name) => url.searchParams.get(name)).find(Boolean)
    const answer = key && key !== validKey ? { status: 401, body: 'Invalid key' } : standInAnswer(url)
    return route.fulfill({ ...answer, headers: { 'Access-Control-Allow-Origin': '*' } })
  })
  onTestFinished(() => app.page.context().unroute(matches))
  return asked
}

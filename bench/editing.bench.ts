/*
 * Measures the app's own work for each pointer move while a vertex is dragged in a layer of 20,000
 * polygons with snapping on. Once the vertex is held, recordMoves wraps the source's update
 * methods, the page's mouse events and its frame callbacks. The drag then fills the record, which
 * the test reads back when the map has drawn.
 */
import type { GeoJSONSource, MapLibreMap } from 'maplibre-gl'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { EditingDriver } from '../tests/support/editing'
import { cutOffProviders } from '../tests/support/map'
import { median, report } from './figure'

const MOVES = 120

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterAll(() => app?.close())

/**
 * Runs in the page. For each pointer move: the time in its handlers, with what React renders in between, and in the
 * frame callback that hands the draft to the renderer. The renderer's own drawing is not ours.
 */
function recordMoves(map: MapLibreMap) {
  const record = { times: [] as number[], updates: 0, replacements: 0 }
  // Adds to the newest entry instead of making another, so the number of times stays the number of
  // pointer moves.
  const add = (time: number) => record.times.push((record.times.pop() ?? 0) + time)

  const source = map.getSource<GeoJSONSource>(
    Object.keys(map.getStyle().sources).find((id) => id.startsWith('layer-')) ?? '',
  )
  if (!source) throw new Error('The layer is not on the map')
  const [updateData, setData] = [source.updateData.bind(source), source.setData.bind(source)]
  source.updateData = (diff) => {
    record.updates++
    return updateData(diff)
  }
  source.setData = (data) => {
    record.replacements++
    return setData(data)
  }

  let start = 0
  const begin = () => {
    start = performance.now()
  }
  window.addEventListener('mousemove', begin, { capture: true })
  // The capturing listener on the window runs ahead of the handlers further down, and this
  // bubbling one after them, so the difference is the time they took.
  window.addEventListener('mousemove', () => record.times.push(performance.now() - start))
  const requestFrame = window.requestAnimationFrame.bind(window)
  window.requestAnimationFrame = (callback) =>
    requestFrame((now) => {
      // Callbacks requested from now on pass through here, but only one that called updateData is
      // counted, which the risen counter shows.
      const [before, updates] = [performance.now(), record.updates]
      callback(now)
      if (record.updates > updates) add(performance.now() - before)
    })
  return record
}

test('dragging a vertex with snapping on, in a layer of 20,000 polygons', async () => {
  const map = new EditingDriver(app)
  await cutOffProviders(app)
  // Centres 0.01 apart with a radius of 0.0045 leave gaps of 0.001 between neighbours, and 200 ×
  // 100 of them make 20,000 polygons. Each ring has twelve corners and a 13th point that repeats
  // the first to close it.
  await app.r(`
    ring <- cbind(cos(pi / 6 * c(0:11, 0)), sin(pi / 6 * c(0:11, 0))) * 0.0045
    centres <- expand.grid(x = 0:199 / 100, y = 0:99 / 100)
    cells <- Map(function(x, y) sf::st_polygon(list(ring + rep(c(x, y), each = 13))), centres$x, centres$y)
    parcels <- sf::st_sf(id = seq_along(cells), geometry = sf::st_sfc(cells, crs = 4326))`)
  await map.add('parcels')
  await map.jumpTo([1, 0.5], 11)
  await map.pick([1, 0.5])
  await map.ribbon.getByTitle('Toggle snapping').click()

  const { mouse } = app.page
  // This is the corner at angle 0 of the polygon centred on 1, 0.5: 1 + 0.0045.
  const { x, y } = await map.point([1.0045, 0.5])
  await mouse.move(x, y)
  await mouse.down()
  const recording = await (await map.renderer()).evaluateHandle(recordMoves)
  await mouse.move(x + 150, y + 200, { steps: MOVES })
  await mouse.up()
  await map.drawn()

  const { times, updates, replacements } = await recording.jsonValue()
  // The figure holds only if each of the 120 moves left one time and the draft went over as
  // updates, without replacing the whole data.
  expect([times.length, updates > 0, replacements]).toEqual([MOVES, true, 0])
  // Index 114 of the 120 sorted times has 114 before it, which is 95 %.
  const slow = times.toSorted((a, b) => a - b)[Math.floor(MOVES * 0.95)] ?? Number.NaN
  report({
    name: 'a vertex dragged with snapping among 20,000 polygons, own work per pointer move',
    value: median(times),
    limit: 8,
    unit: 'ms',
    detail: `95 % within ${slow.toFixed(1)} ms`,
  })
})

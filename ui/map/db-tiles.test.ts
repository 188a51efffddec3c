/*
 * Runs the tile loader against a mocked R client under fake timers and checks which views it
 * requests and whose reply ends up on the layer. The mock logs each request as handle and west
 * edge and answers with one point keyed by that edge, so `asked` shows what was sent and
 * `shownKey` what arrived. The loader listens to the store, so a test only changes store state and
 * lets time pass.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import { loadDatabaseTiles } from './db-tiles'
import { addPoints, pointFeatures } from './test-layers'

/**
 * Longer than the loader's wait of 200 ms, so that a test can move the view while a request is
 * still open.
 */
const REPLY_MS = 1000
const tileSource = { handle: 'old', name: 'pts', geometryColumn: 'geometry', pkColumn: 'key', crs: null }

let id: string
let asked: string[]

beforeEach(() => {
  vi.useFakeTimers()
  useSpatialStore.setState(useSpatialStore.getInitialState())
  asked = []
  vi.spyOn(rClient, 'datasetSpatialTile').mockImplementation(async ({ handle }, { bbox: [west] }) => {
    asked.push(`${handle} ${west}`)
    await new Promise((resolve) => setTimeout(resolve, REPLY_MS))
    if (handle === 'dead') return { success: false, error: 'Unknown database handle' }
    return { success: true, geojson: pointFeatures([west], () => ({ key: west })), truncated: false }
  })
  id = addPoints([], { tileSource })
  const end = loadDatabaseTiles()
  // Vitest runs the returned function after each test. The loader ends first, while its pending
  // timer still belongs to the fake clock.
  return () => {
    end()
    vi.useRealTimers()
  }
})

async function panTo(west: number, thenWaitMs = 10_000) {
  useSpatialStore.setState({ viewBbox: [west, 0, west + 1, 1], viewState: { longitude: west, latitude: 0, zoom: 10 } })
  await vi.advanceTimersByTimeAsync(thenWaitMs)
}

const shownKey = () => getLayer(id)?.geojson.features[0]?.id

test('a view is fetched once it rests, and not again for a tiny move', async () => {
  // 150 ms is less than the loader's wait, so the view at 2 is replaced before it is ever asked
  // for. At zoom 10 the key grid is 0.016 degrees, so 4 and 4.0001 both round to step 250 and
  // count as one view.
  await panTo(2, 150)
  await panTo(4)
  await panTo(4.0001)
  expect([asked, shownKey()]).toEqual([['old 4'], 4])
})

test('a move during a request is fetched after it, also a move back', async () => {
  await panTo(2)
  // After 300 ms the request for 4 is out but not answered. The move back to 2 matches the key
  // loaded last, so nothing is scheduled until the reply for 4 arrives and changes that key.
  await panTo(4, 300)
  await panTo(2)
  expect([asked, shownKey()]).toEqual([['old 2', 'old 4', 'old 2'], 2])
})

test('a failure keeps the features and is not repeated; a new handle, a save and showing again fetch anew', async () => {
  const { setLayerHandle, bumpTileCacheVersion, toggleLayerVisibility } = useSpatialStore.getState()
  await panTo(2)
  setLayerHandle(id, 'dead')
  // This returns only when no timer is left, so a failure that kept scheduling itself would break
  // the test here.
  await vi.runAllTimersAsync()
  expect(shownKey()).toBe(2)
  for (const step of [
    () => setLayerHandle(id, 'new'),
    bumpTileCacheVersion,
    toggleLayerVisibility,
    toggleLayerVisibility,
  ]) {
    step(id)
    await vi.runAllTimersAsync()
  }
  // Hiding the layer drops its loader without a request, and showing it makes a new one that has
  // loaded nothing. The four steps therefore add three requests.
  expect(asked).toEqual(['old 2', 'dead 2', 'new 2', 'new 2', 'new 2'])
})

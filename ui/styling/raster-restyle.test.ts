/*
 * Follows a symbology change from restyleRaster to the layer in the store when replies come late,
 * out of order or for a layer that has since been replaced. A fake rasterRegister keeps each
 * promise open and puts its controls in `requests`, in the order of sending. A test makes a
 * change, lets the send delay pass and then settles the request it chooses. The table at the end
 * checks which bands withMode picks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import type { RasterBandStats } from '@/core/r/protocol'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { RasterLayerInfo } from '@/layers/styles'
import { rasterLayerDraft } from './raster-layers'
import { dropFailedRestyle, restyleRaster, useRestyles } from './raster-restyle'
import { DEFAULT_RASTER_SYMBOLOGY, withMode } from './raster-symbology'
import { TEST_BAND, TEST_RASTER } from './test-raster'

type Request = { succeed(version: number): Promise<unknown>; fail(error: string): Promise<unknown> }

let requests: Request[]

beforeEach(() => {
  vi.useFakeTimers()
  requests = []
  vi.spyOn(rClient, 'rasterUnregister').mockResolvedValue({ success: true })
  vi.spyOn(rClient, 'rasterRegister').mockImplementation(
    (_name, _env, _symbology, layerId = '') =>
      new Promise((resolve) => {
        const answer = (reply: Parameters<typeof resolve>[0]) => {
          resolve(reply)
          // Moving the clock by 0 ms lets the waiting promise callbacks run, so send() has dealt
          // with the reply once the caller's await ends.
          return vi.advanceTimersByTimeAsync(0)
        }
        const raster = { tileUrl: '', bounds4326: null, minzoom: 0, maxzoom: 5, bands: [], nbands: 1 }
        requests.push({
          // The reply repeats the id that was asked for, because send() compares it with the id
          // the layer has by then.
          succeed: (version) => answer({ success: true, layerId, version, stretch: { lo: [0], hi: [1] }, ...raster }),
          fail: (error) => answer({ success: false, error }),
        })
      }),
  )
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const spatial = () => useSpatialStore.getState()
const addRaster = (info: RasterLayerInfo = TEST_RASTER) => spatial().addLayer(rasterLayerDraft('r', '.GlobalEnv', info))
const change = (id: string, ramp: string) => restyleRaster(id, { ...DEFAULT_RASTER_SYMBOLOGY, ramp })
const shown = (id: string) => getLayer(id)?.raster
/**
 * As long as SEND_DELAY_MS; with less, the request would not exist yet.
 */
const untilSent = () => vi.advanceTimersByTimeAsync(350)

test.each(['succeeds', 'fails'])('an older change that %s is dropped whole, and the spinner stays', async (outcome) => {
  const id = addRaster()
  change(id, 'reds')
  await untilSent()
  change(id, 'blues')
  // The blue change is still waiting to be sent. A red success is only put aside as `overtaken`,
  // and a red failure is ignored.
  await (outcome === 'succeeds' ? requests[0]?.succeed(2) : requests[0]?.fail('old'))
  expect(shown(id)).toBe(TEST_RASTER)
  // The newer change took over `busy` from the older entry, so it is true although blue has not
  // been sent.
  expect(useRestyles.getState()[id]).toMatchObject({ busy: true, error: null })

  await untilSent()
  await requests[1]?.succeed(3)
  // The meta stays the layer's own, since one built from a registration has nrow and ncol 0.
  expect(shown(id)).toMatchObject({ version: 3, symbology: { ramp: 'blues' }, meta: TEST_RASTER.meta })
  expect(useRestyles.getState()[id]).toBeUndefined()
})

test.each(['before', 'after'])(
  'an older change that succeeds %s the newest fails is shown after all',
  async (order) => {
    const id = addRaster()
    for (const ramp of ['reds', 'blues']) {
      change(id, ramp)
      await untilSent()
    }
    // In the order "before", the red reply waits as `overtaken` until blue fails. In the order
    // "after", the failure has already cleared the timer, so the red reply is shown at once.
    const replies = [() => requests[0]?.succeed(2), () => requests[1]?.fail('No room')]
    for (const reply of order === 'before' ? replies : replies.toReversed()) await reply()
    expect(shown(id)).toMatchObject({ version: 2, symbology: { ramp: 'reds' } })
    expect(useRestyles.getState()[id]).toMatchObject({ busy: false, error: 'No room', symbology: { ramp: 'blues' } })
  },
)

test('a failure keeps the choice until the dialog opens again; a change on its way outlasts that', async () => {
  const id = addRaster()
  change(id, 'reds')
  // The change still has its timer, so this call must leave it alone.
  dropFailedRestyle(id)
  await untilSent()
  await requests[0]?.fail('No CRS')
  expect(useRestyles.getState()[id]).toMatchObject({ busy: false, error: 'No CRS', symbology: { ramp: 'reds' } })
  expect(shown(id)).toBe(TEST_RASTER)
  dropFailedRestyle(id)
  expect(useRestyles.getState()[id]).toBeUndefined()
})

test("one layer's change doesn't cancel another's", async () => {
  const ids = [addRaster(), addRaster({ ...TEST_RASTER, layerId: 'other' })]
  for (const id of ids) change(id, 'reds')
  await untilSent()
  for (const request of requests) await request.succeed(2)
  expect(ids.map((id) => shown(id)?.symbology.ramp)).toEqual(['reds', 'reds'])
})

test('a change follows a layer that was registered afresh meanwhile, and leaves nothing of a removed one', async () => {
  const id = addRaster()
  change(id, 'reds')
  await untilSent()
  // The pending request still carries the old id. Its reply makes send() unregister that id and
  // send the change again under 'fresh', without a second delay, so requests[1] exists on the next
  // line.
  spatial().updateRasterInfo(id, { ...TEST_RASTER, layerId: 'fresh' })
  await requests[0]?.succeed(2)
  await requests[1]?.succeed(2)
  expect(shown(id)).toMatchObject({ layerId: 'fresh', symbology: { ramp: 'reds' } })

  change(id, 'blues')
  await untilSent()
  spatial().removeLayer(id)
  // The reply revives the id of a removed layer, so it is unregistered; the repeated send() then
  // finds no layer and forgets the change.
  await requests[2]?.succeed(3)
  expect(vi.mocked(rClient.rasterUnregister).mock.calls).toEqual([[TEST_RASTER.layerId], ['fresh']])
  expect(useRestyles.getState()[id]).toBeUndefined()
})

const FACTOR: RasterBandStats = { ...TEST_BAND, index: 2, levels: [{ value: 1, label: 'a', color: '#ff0000' }] }

// For RGB, two bands give band 1 three times, and three bands give 1, 2 and 3. Singleband keeps
// the first of [3, 2, 1], and categorical moves from band 1 to band 2, which has levels.
test.each([
  ['rgb', [2], [TEST_BAND, FACTOR], [1, 1, 1]],
  ['rgb', [2], [TEST_BAND, FACTOR, TEST_BAND], [1, 2, 3]],
  ['singleband', [3, 2, 1], [TEST_BAND, FACTOR, TEST_BAND], [3]],
  ['categorical', [1], [TEST_BAND, FACTOR], [2]],
] as const)('the mode %s after bands %j starts on bands that suit it', (mode, before, bands, after) => {
  expect(withMode({ ...DEFAULT_RASTER_SYMBOLOGY, bands: [...before] }, mode, bands).bands).toEqual(after)
})

/*
 * Checks which raster layers survive being registered afresh, and what styling the server is sent
 * for them. The store is the real one, while spies on rClient play the server and a fake clock
 * skips the waits between tries.
 */
import { AxiosError } from 'axios'
import { afterEach, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import { R_ENDED } from '@/core/r/errors'
import { useSpatialStore } from '@/layers/spatial-store'
import { createRasterLayerInfo, rasterLayerDraft, rehydrateRasterLayers } from './raster-layers'
import { DEFAULT_RASTER_SYMBOLOGY, defaultRasterSymbology, toSymbologyPayload } from './raster-symbology'
import { TEST_BAND, TEST_RASTER } from './test-raster'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a layer outlives a lost connection, which is tried three times, and an R that ended, but not a refusal', async () => {
  vi.useFakeTimers()
  // If this were false, rasterRequestError would make a NoAnswerError of every failure, and the
  // reason for it would no longer matter.
  vi.spyOn(rClient, 'isConnected', 'get').mockReturnValue(true)
  const asked = vi.spyOn(rClient, 'rasterInfo').mockImplementation(async (name) => {
    if (name === 'unanswered') throw new AxiosError('Network Error', 'ERR_NETWORK')
    if (name === 'outlived') throw new Error(R_ENDED)
    return { success: false, error: `'${name}' is not a SpatRaster` }
  })
  for (const name of ['unanswered', 'outlived', 'refused'])
    useSpatialStore.getState().addLayer(rasterLayerDraft(name, '.GlobalEnv', TEST_RASTER))

  // The clock has to run while the renewal is pending; awaited alone, it would hang on the first
  // wait between tries.
  await Promise.all([rehydrateRasterLayers(), vi.runAllTimersAsync()])
  const names = asked.mock.calls.map(([name]) => name)
  // One try and two retries make three. Layers are renewed one after another, so the order is
  // fixed.
  expect(names).toEqual(['unanswered', 'unanswered', 'unanswered', 'outlived', 'refused'])
  expect(useSpatialStore.getState().layers.map(({ name }) => name)).toEqual(['unanswered', 'outlived'])

  // The expectation is attached before the clock runs, so the rejection already has a handler when
  // it comes.
  const failure = expect(createRasterLayerInfo('unanswered', '.GlobalEnv')).rejects.toThrow('interrupted mid-request')
  await Promise.all([failure, vi.runAllTimersAsync()])
})

test.each([
  [true, 3, { mode: 'categorical', bands: [1] }],
  [false, 3, { mode: 'rgb', bands: [1, 2, 3] }],
  [false, 2, { mode: 'singleband', bands: [1] }],
])('factor %s with %i bands starts as %j', (categorical, nbands, start) => {
  const payload = toSymbologyPayload(defaultRasterSymbology({ bands: [{ ...TEST_BAND, categorical }], nbands }))
  expect(payload).toMatchObject(start)
  // In the other modes the key itself must be absent; an undefined value would fail here.
  expect('colormap' in payload).toBe(start.mode === 'singleband')
})

test('the server gets a ramp as stops', () => {
  const { colormap } = toSymbologyPayload({ ...DEFAULT_RASTER_SYMBOLOGY, ramp: 'gray', invertRamp: true })
  expect(colormap).toEqual([
    { position: 0, color: '#ffffff' },
    { position: 1, color: '#000000' },
  ])
})

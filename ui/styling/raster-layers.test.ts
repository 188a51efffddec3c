import { AxiosError } from 'axios'
import { afterEach, expect, test, vi } from 'vitest'
import { rClient } from '@/core/r/client'
import { useSpatialStore } from '@/map/model/spatial-store'
import { createRasterLayerInfo, type RasterLayerInfo, rasterLayerDraft, rehydrateRasterLayers } from './raster-layers'
import { DEFAULT_RASTER_SYMBOLOGY, defaultRasterSymbology, toSymbologyPayload } from './raster-symbology'

const band = { index: 1, name: 'b', min: 0, max: 1, mean: 0, sd: 0, q02: 0, q98: 1, categorical: false }

const INFO: RasterLayerInfo = {
  layerId: 'rl_c1_1',
  version: 1,
  bounds: [0, 0, 1, 1],
  maxzoom: 5,
  meta: { bands: [band], nbands: 1, nrow: 1, ncol: 1, dtype: 'FLT4S', crs: null, nodata: null, approx: false },
  symbology: DEFAULT_RASTER_SYMBOLOGY,
  stretchRange: { lo: [0], hi: [1] },
}

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a layer outlives a lost connection, which is tried three times, but not a refusal', async () => {
  vi.useFakeTimers()
  vi.spyOn(rClient, 'isConnected', 'get').mockReturnValue(true)
  const asked = vi.spyOn(rClient, 'rasterInfo').mockImplementation(async (name) => {
    if (name === 'unanswered') throw new AxiosError('Network Error', 'ERR_NETWORK')
    return { success: false, error: `'${name}' is not a SpatRaster` }
  })
  for (const name of ['unanswered', 'refused'])
    useSpatialStore.getState().addLayer(rasterLayerDraft(name, '.GlobalEnv', INFO))

  await Promise.all([rehydrateRasterLayers(), vi.runAllTimersAsync()])
  expect(asked.mock.calls.map(([name]) => name)).toEqual(['unanswered', 'unanswered', 'unanswered', 'refused'])
  expect(useSpatialStore.getState().layers.map(({ name }) => name)).toEqual(['unanswered'])

  const failure = expect(createRasterLayerInfo('unanswered', '.GlobalEnv')).rejects.toThrow('interrupted mid-request')
  await Promise.all([failure, vi.runAllTimersAsync()])
})

test.each([
  [true, 3, { mode: 'categorical', bands: [1] }],
  [false, 3, { mode: 'rgb', bands: [1, 2, 3] }],
  [false, 2, { mode: 'singleband', bands: [1] }],
])('factor %s with %i bands starts as %j', (categorical, nbands, start) => {
  const payload = toSymbologyPayload(defaultRasterSymbology({ bands: [{ ...band, categorical }], nbands }))
  expect(payload).toMatchObject(start)
  expect('colormap' in payload).toBe(start.mode === 'singleband')
})

test('the server gets a ramp as stops', () => {
  const { colormap } = toSymbologyPayload({ ...DEFAULT_RASTER_SYMBOLOGY, ramp: 'gray', invertRamp: true })
  expect(colormap).toEqual([
    { position: 0, color: '#ffffff' },
    { position: 1, color: '#000000' },
  ])
})

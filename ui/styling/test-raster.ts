/** A registered raster for the unit tests. */
import type { RasterLayerInfo } from '@/layers/styles'
import { DEFAULT_RASTER_SYMBOLOGY } from './raster-symbology'

/**
 * It has no levels, so hasLevels is false for it.
 */
export const TEST_BAND = { index: 1, name: 'b', min: 0, max: 1, mean: 0, sd: 0, q02: 0, q98: 1, categorical: false }

/**
 * The parts must agree: nbands counts the one band, and stretchRange holds one low and one high,
 * equal to that band's min and max.
 */
export const TEST_RASTER: RasterLayerInfo = {
  layerId: 'rl_c1_1',
  version: 1,
  bounds: [0, 0, 1, 1],
  maxzoom: 5,
  meta: { bands: [TEST_BAND], nbands: 1, nrow: 1, ncol: 1, dtype: 'FLT4S', crs: null, nodata: null, approx: false },
  symbology: DEFAULT_RASTER_SYMBOLOGY,
  stretchRange: { lo: [0], hi: [1] },
}

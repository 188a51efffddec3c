/** Rasters are drawn from tiles that the R server renders once it has registered them. */

import { rClient } from '@/core/r/client'
import { errorMessage, hasREnded, retryOnLostConnection } from '@/core/r/errors'
import { withPowerBlock } from '@/core/r/power'
import type { Bbox, RasterRegistration, RasterSymbology } from '@/core/r/protocol'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { RasterLayerInfo, RasterMeta } from '@/layers/styles'
import { EMPTY_FEATURE_COLLECTION, type LayerDraft, type SpatialLayer } from '@/layers/types'
import { defaultRasterSymbology, suitsRaster, toSymbologyPayload } from './raster-symbology'

const WHOLE_MAP: Bbox = [-180, -85, 180, 85]
const REGISTER_RETRIES = 2
const RETRY_DELAY_MS = 1500

const INTERRUPTED =
  'The connection to the R server was interrupted mid-request (this happens when the machine sleeps or the network ' +
  'changes while a large raster is being prepared, or if R crashed — check the console). The preparation may have ' +
  'finished anyway; try adding the layer again.'

/** The server said nothing, so nothing is known about the raster. */
class NoAnswerError extends Error {}

function rasterRequestError(failure: unknown): Error {
  if (hasREnded(failure)) return new NoAnswerError(INTERRUPTED)
  return rClient.isConnected ? new Error(errorMessage(failure)) : new NoAnswerError(errorMessage(failure))
}

async function withRasterRetry<Reply>(request: () => Promise<Reply>): Promise<Reply> {
  try {
    return await retryOnLostConnection(request, { retries: REGISTER_RETRIES, delayMs: RETRY_DELAY_MS })
  } catch (failure) {
    throw rasterRequestError(failure)
  }
}

// Tiles are served without the token, so the id must not be guessed.
const nextClientLayerId = () => `rl_c${crypto.randomUUID()}`

function metaFromRegister({ bands, nbands }: RasterRegistration): RasterMeta {
  return { bands, nbands, nrow: 0, ncol: 0, dtype: '', crs: null, nodata: null, approx: false }
}

/** With the layer's current server id this is a cheap restyle; without one, a whole reprojection. */
export async function registerRaster(
  name: string,
  envName: string,
  symbology: RasterSymbology,
  layerId = nextClientLayerId(),
): Promise<RasterLayerInfo> {
  const register = () => rClient.rasterRegister(name, envName, toSymbologyPayload(symbology), layerId)
  const reply = await withPowerBlock(() => withRasterRetry(register))
  if (!reply.success) throw new Error(reply.error || 'Raster registration failed')
  return {
    layerId: reply.layerId,
    version: reply.version,
    bounds: reply.bounds4326 ?? WHOLE_MAP,
    maxzoom: reply.maxzoom,
    meta: metaFromRegister(reply),
    symbology,
    stretchRange: reply.stretch,
  }
}

export async function createRasterLayerInfo(
  name: string,
  envName: string,
  symbology?: RasterSymbology,
): Promise<RasterLayerInfo> {
  const info = await withRasterRetry(() => rClient.rasterInfo(name, envName))
  if (!info.success) throw new Error(info.error || 'Could not read raster')
  const fitting = symbology && suitsRaster(symbology, info) ? symbology : defaultRasterSymbology(info)
  const registered = await registerRaster(name, envName, fitting)
  const { isOld, bands, nbands, nrow, ncol, dtype, crs, nodata, approx } = info
  return { ...registered, meta: { isOld, bands, nbands, nrow, ncol, dtype, crs, nodata, approx } }
}

/** Not waited for; a failure only leaves a file in R's temporary folder. */
export function unregisterRaster({ layerId }: RasterLayerInfo): void {
  rClient.rasterUnregister(layerId).catch(() => {})
}

/** Registers a layer's raster afresh with its styling. The layer goes only when the server refuses. */
async function renewRasterLayer({ id, name, envName, raster }: SpatialLayer): Promise<void> {
  if (!raster) return
  const { updateRasterInfo, removeLayer } = useSpatialStore.getState()
  try {
    const renewed = await createRasterLayerInfo(name, envName, raster.symbology)
    const replaced = getLayer(id)?.raster
    if (replaced) updateRasterInfo(id, renewed)
    // After a reload of the window the server still holds the old registration.
    unregisterRaster(replaced ?? renewed)
  } catch (failure) {
    if (!(failure instanceof NoAnswerError)) removeLayer(id)
  }
}

/** The server forgets its registrations when R starts and when the session is reset. */
export async function rehydrateRasterLayers(): Promise<void> {
  for (const layer of useSpatialStore.getState().layers) await renewRasterLayer(layer)
}

/** For the server's message that the raster behind one of its ids changed or vanished. */
export async function renewInvalidatedRaster(serverLayerId: string): Promise<void> {
  const layer = useSpatialStore.getState().layers.find(({ raster }) => raster?.layerId === serverLayerId)
  if (layer) await renewRasterLayer(layer)
}

export function rasterLayerDraft(name: string, envName: string, raster: RasterLayerInfo): LayerDraft {
  const noFeatures = { geojson: EMPTY_FEATURE_COLLECTION, colLib: 'sf', columnName: '' } as const
  return { name, envName, geometryType: 'RASTER', kind: 'raster', raster, ...noFeatures }
}

export function rasterTileUrl({ layerId, version }: RasterLayerInfo): string {
  return `${rClient.baseUrl}/raster/tile/${layerId}/{z}/{x}/{y}.png?v=${version}`
}

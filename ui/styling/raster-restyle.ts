/** Changes of a raster's symbology on their way to the server. They don't depend on the dialog that made them. */
import { create } from 'zustand'
import { errorMessage } from '@/core/r/errors'
import type { RasterSymbology } from '@/core/r/protocol'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { RasterLayerInfo } from '@/layers/styles'
import { registerRaster, unregisterRaster } from './raster-layers'

/** Turns a run of keystrokes or clicks into one request. */
const SEND_DELAY_MS = 350

/** A layer's newest change that the map doesn't show yet. */
type Restyle = {
  symbology: RasterSymbology
  /** This change or an older one has been sent. */
  busy: boolean
  /** Of the last send that counted. */
  error: string | null
  /** An older change that succeeded meanwhile. The server now has tiles for no other, should this one fail. */
  overtaken?: RasterLayerInfo
  /** Absent once the change has failed. */
  timer?: ReturnType<typeof setTimeout>
}

/** By the map layer's id. */
export const useRestyles = create<Record<string, Restyle | undefined>>(() => ({}))

function patch(id: string, change: Partial<Restyle>): void {
  useRestyles.setState(({ [id]: restyle }) => ({ [id]: restyle && { ...restyle, ...change } }))
}

const forget = (id: string) => useRestyles.setState({ [id]: undefined })

const isUnderWay = (id: string) => useRestyles.getState()[id]?.timer !== undefined

function show(id: string, restyled: RasterLayerInfo | undefined): void {
  const current = getLayer(id)?.raster
  if (!restyled || current?.layerId !== restyled.layerId || current.version >= restyled.version) return
  // A registration tells less about the raster than its band info did.
  useSpatialStore.getState().updateRasterInfo(id, { ...restyled, meta: current.meta })
}

async function send(id: string, symbology: RasterSymbology, isNewest: () => boolean): Promise<void> {
  const layer = getLayer(id)
  if (!layer?.raster) return forget(id)
  patch(id, { busy: true })
  try {
    const restyled = await registerRaster(layer.name, layer.envName, symbology, layer.raster.layerId)
    if (getLayer(id)?.raster?.layerId !== restyled.layerId) {
      // The layer was removed or registered afresh meanwhile, and this request has revived its old id.
      unregisterRaster(restyled)
      if (isNewest()) await send(id, symbology, isNewest)
    } else if (isUnderWay(id) && !isNewest()) {
      patch(id, { overtaken: restyled })
    } else {
      show(id, restyled)
      if (isNewest()) forget(id)
    }
  } catch (failure) {
    if (!isNewest()) return
    show(id, useRestyles.getState()[id]?.overtaken)
    patch(id, { busy: false, error: errorMessage(failure), timer: undefined })
  }
}

/** Sends the symbology shortly, unless a newer one follows. Only the outcome of the newest counts. */
export function restyleRaster(id: string, symbology: RasterSymbology): void {
  const older = useRestyles.getState()[id]
  clearTimeout(older?.timer)
  const isNewest = (): boolean => useRestyles.getState()[id]?.timer === timer
  const timer = setTimeout(() => send(id, symbology, isNewest), SEND_DELAY_MS)
  useRestyles.setState({ [id]: { busy: false, error: null, ...older, symbology, timer } })
}

/** Back to what the map shows, if the newest change has failed. One that is still on its way goes on. */
export function dropFailedRestyle(id: string): void {
  if (!isUnderWay(id)) forget(id)
}

import { LngLat, type MapLibreMap } from 'maplibre-gl'
import { clamp } from '@/core/clamp'
import { endAll } from '@/core/end-all'
import { refreshLayer } from '@/editing/stale-layers'
import { selectActiveSessionViewState, useGeometryEditStore } from '@/editing/store'
import { fitAllBbox } from '@/layers/fit'
import { useSelectionStore } from '@/layers/selection-store'
import { useSpatialStore } from '@/layers/spatial-store'
import type { Bbox, ViewState } from '@/layers/types'

/** Where web Mercator ends. */
const MAX_LATITUDE = 85.051129

const ZOOMS = { min: -2, max: 22 }

const onMap = (latitude: number) => clamp(latitude, -MAX_LATITUDE, MAX_LATITUDE)

/** The renderer's own rule keeps the world as high as the pane, so a narrow pane could never show its width. */
export const constrainView = ({ lng, lat }: LngLat, zoom: number) => ({
  center: new LngLat(lng, onMap(lat)),
  zoom: clamp(zoom, ZOOMS.min, ZOOMS.max),
})

/** Each named session has a view of its own. */
export const wantedView = (): ViewState =>
  selectActiveSessionViewState(useGeometryEditStore.getState()) ?? useSpatialStore.getState().viewState

/** Writes every move into the stores, and moves the map when their view is replaced. Returns its end. */
export function bindCamera(map: MapLibreMap, startView: ViewState): () => void {
  let shown = startView

  const report = () => {
    const { lng: longitude, lat: latitude } = map.getCenter()
    const bounds = map.getBounds()
    const viewBbox: Bbox = [bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()]
    shown = { longitude, latitude, zoom: map.getZoom(), bearing: map.getBearing(), pitch: map.getPitch() }
    const { activeSessionId, setActiveSessionViewState } = useGeometryEditStore.getState()
    if (activeSessionId !== null) setActiveSessionViewState(shown)
    useSpatialStore.setState({ viewState: shown, viewBbox })
  }

  const follow = () => {
    // Leaving a project forgets the box, though the view may stay.
    if (wantedView() === shown && useSpatialStore.getState().viewBbox) return
    shown = wantedView()
    const { longitude, latitude, zoom, bearing = 0, pitch = 0 } = shown
    map.jumpTo({ center: [longitude, latitude], zoom, bearing, pitch })
  }

  const moves = map.on('move', report)
  // A map that was moved while it loaded stays where it is.
  if (wantedView() === startView) report()
  else follow()
  return endAll(useGeometryEditStore.subscribe(follow), useSpatialStore.subscribe(follow), moves.unsubscribe)
}

/** Outlives the map: a request made before it exists is served on load, and none is served twice. */
const served = { fitBoundsSignal: 0, fitTargetSignal: 0 }

export function serveFitRequests(map: MapLibreMap): () => void {
  const fit = (box: Bbox | null) =>
    box && map.fitBounds([box[0], onMap(box[1]), box[2], onMap(box[3])], { padding: 40, duration: 500 })
  const fitAll = () => fit(fitAllBbox(useSpatialStore.getState().layers, useSelectionStore.getState().selections))

  /** At once, since R may be busy; and again if its shapes are others by now, unless the map was moved meanwhile. */
  async function fitAllAsInR() {
    fitAll()
    let isLeft = false
    const moves = map.on('movestart', () => {
      isLeft = true
    })
    const visible = useSpatialStore.getState().layers.filter((layer) => layer.visible)
    const checks = await Promise.all(visible.map(({ id }) => refreshLayer(id)))
    moves.unsubscribe()
    if (checks.includes('replaced') && !isLeft) fitAll()
  }

  const serve = () => {
    const { fitBoundsSignal, fitTargetSignal, fitTarget } = useSpatialStore.getState()
    const fitsAll = fitBoundsSignal !== served.fitBoundsSignal
    const fitsTarget = fitTargetSignal !== served.fitTargetSignal
    Object.assign(served, { fitBoundsSignal, fitTargetSignal })
    if (fitsAll) void fitAllAsInR()
    if (fitsTarget) fit(fitTarget)
  }
  serve()
  return useSpatialStore.subscribe(serve)
}

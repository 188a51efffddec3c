/*
 * Mounts the map canvas and ties it to the stores. At first there is only the canvas with an empty
 * style; when that has loaded, the map goes into state, which starts the camera, fit requests and
 * stacking and lets the layers and highlights mount. The spatial store's layers pass through the
 * editing state before they are drawn, and the drawing tools' interactions go through the pointer
 * routing before they reach the canvas. If the map can't be made, a notice takes its place.
 */
import 'maplibre-gl/dist/maplibre-gl.css'
import { type ErrorEvent, Map as MapCanvas, type MapRef } from '@vis.gl/react-maplibre'
import { MonitorX } from 'lucide-react'
import type { MapLibreMap } from 'maplibre-gl'
import workerSource from 'maplibre-gl/dist/maplibre-gl-worker.mjs?raw'
import { type RefObject, useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { EmptyState } from '@/core/components/Panel'
import { DrawingLayer } from '@/editing/DrawingLayer'
import { PendingEditsHighlight } from '@/editing/PendingEditsHighlight'
import { selectActiveSession, useGeometryEditStore } from '@/editing/store'
import { useDrawInteractions } from '@/editing/use-draw-interactions'
import { displayedLayers } from '@/layers/session-layers'
import { useSpatialStore } from '@/layers/spatial-store'
import type { SpatialLayer } from '@/layers/types'
import { withoutQueries } from '@/styling/basemap-providers'
import { EMPTY_STYLE } from '@/styling/basemaps'
import { transformRequest } from './basemap-requests'
import { bindCamera, constrainView, serveFitRequests, wantedView } from './camera'
import { LayerSource } from './LayerSource'
import { NoLayersHint } from './NoLayersHint'
import { providePointIcons } from './point-icons'
import { SelectionHighlight } from './SelectionHighlight'
import { SNAP_CURSORS } from './snap-cursors'
import { restack, underOwnLayers } from './stacking'
import { useBasemap } from './use-basemap'
import { usePointerRouting } from './use-pointer-routing'

// The page's content policy allows workers from blobs only.
const WORKER_URL = URL.createObjectURL(new Blob([workerSource], { type: 'text/javascript' }))

/**
 * Made once, so that a render never hands the canvas another style object, which would be applied
 * over what the map has gained since.
 */
const FIRST_STYLE = underOwnLayers(undefined, EMPTY_STYLE)

// The image export reads the canvas back.
const CANVAS_ATTRIBUTES = { preserveDrawingBuffer: true, antialias: false }
// Room for a page at 600 DPI.
const MAX_CANVAS_SIZE: [number, number] = [8192, 8192]

/**
 * The listeners are not removed, as they are meant to last as long as the map.
 */
function prepare(map: MapLibreMap): void {
  providePointIcons(map)
  // The renderer itself keeps a lost context restorable, and draws again when it is back.
  map.on('webglcontextlost', () => console.warn('[MapView] WebGL context lost — awaiting restore'))
  map.on('webglcontextrestored', () => console.warn('[MapView] WebGL context restored'))
}

/**
 * Sources and styles arrive at times of their own, so the order is restored after each change of
 * style, not just when the list changes. Moving a style layer brings on the same event, so restack
 * must leave an order that is already right alone.
 */
function keepStacked(map: MapLibreMap, layers: readonly SpatialLayer[]): () => void {
  const layerIds = layers.map(({ id }) => id)
  restack(map, layerIds)
  return map.on('styledata', () => restack(map, layerIds)).unsubscribe
}

/** The map. Its camera is the renderer's own: a move writes to the stores and renders nothing. */
export function MapView({ mapRef }: { mapRef: RefObject<MapRef | null> }) {
  const [map, setMap] = useState<MapLibreMap | null>(null)
  const [startFailed, setStartFailed] = useState(false)
  // Read once and kept as the same object: bindCamera compares it by identity with the stores'
  // view to tell whether that was replaced while the map loaded.
  const [initialViewState] = useState(wantedView)

  const allLayers = useSpatialStore((spatial) => spatial.layers)
  const layers = useGeometryEditStore(useShallow((editing) => displayedLayers(allLayers, editing)))
  const isEditing = useGeometryEditStore((editing) => editing.isEditMode || selectActiveSession(editing) !== null)
  // A boolean, not the vertex itself, so that a drag renders the map when it starts and ends but
  // not at each step. The snap kind below is picked out for the same reason.
  const isDraggingVertex = useGeometryEditStore((editing) => editing.draggingVertex !== null)
  const snapKind = useGeometryEditStore((editing) => editing.snapTarget?.type)

  const draw = useDrawInteractions(mapRef, layers)
  const { handlers, selectMode, lassoPoints } = usePointerRouting(draw)
  // A snap target's cursor wins over the drawing tool's, and the crosshair of a selection mode,
  // set further down, over both.
  const drawCursor = snapKind ? SNAP_CURSORS[snapKind] : (draw.cursor ?? undefined)

  useBasemap(map)
  // Must stay ahead of the fit requests, since effects run in order. The bound camera may jump to
  // the stores' view at once, and a jump would cut short a fit that had already begun.
  useEffect(() => (map ? bindCamera(map, initialViewState) : undefined), [map, initialViewState])
  useEffect(() => (map ? serveFitRequests(map) : undefined), [map])
  useEffect(() => (map ? keepStacked(map, layers) : undefined), [map, layers])

  const onError = (event: ErrorEvent) => {
    // An error without a map: it could not be made.
    if (!event.target) setStartFailed(true)
    // Queries are cut from the message because an address in it may carry a provider's key.
    console.warn('[MapView] map error (recoverable):', withoutQueries(event.error?.message ?? event.type))
  }

  // Stands after all the hooks, which have to run in the same order at each render. Nothing resets
  // the flag, so the notice stays until the component is mounted anew.
  if (startFailed) {
    const hint = 'It needs WebGL 2, which this computer or its graphics driver does not offer.'
    return <EmptyState icon={MonitorX} title="The map can't be shown." hint={hint} className="h-full" />
  }
  // Panning is off while a vertex is dragged or a lasso drawn, or the same gesture would move the
  // map as well.
  return (
    <MapCanvas
      ref={mapRef}
      workerUrl={WORKER_URL}
      mapStyle={FIRST_STYLE}
      initialViewState={initialViewState}
      transformRequest={transformRequest}
      transformConstrain={constrainView}
      canvasContextAttributes={CANVAS_ATTRIBUTES}
      maxCanvasSize={MAX_CANVAS_SIZE}
      fadeDuration={0}
      attributionControl={false}
      dragPan={!isDraggingVertex && selectMode !== 'lasso'}
      // It would swallow a Shift-click, which makes a rectangle square.
      boxZoom={!selectMode && !draw.suppressDoubleClickZoom}
      doubleClickZoom={!draw.suppressDoubleClickZoom}
      cursor={selectMode ? 'crosshair' : drawCursor}
      onLoad={({ target }) => {
        // The icons are provided before the map goes into state, and so before any layer that may
        // need them is mounted.
        prepare(target)
        setMap(target)
      }}
      onError={onError}
      {...handlers}
    >
      {map && (
        <>
          {layers.map((layer) => layer.visible && <LayerSource key={layer.id} layer={layer} />)}
          <PendingEditsHighlight />
          {isEditing && <DrawingLayer />}
          <SelectionHighlight lassoPoints={lassoPoints} />
          {allLayers.length === 0 && !isEditing && <NoLayersHint />}
        </>
      )}
    </MapCanvas>
  )
}

/*
 * Lays out the map panel: ribbons, the map itself, and the controls, decorations and popups over
 * it. What is shown comes from the spatial store, while the map instance is shared through
 * `mapRef`, which the zoom buttons, the draft layer sync and the ribbon's renderer read. The
 * component also starts the loading of database tiles and guards staged edits against leaving the
 * page.
 */
import type { MapRef } from '@vis.gl/react-maplibre'
import { Maximize, Minus, Plus } from 'lucide-react'
import { type RefObject, useEffect, useRef } from 'react'
import { cn } from '@/core/components/cn'
import { IconButton } from '@/core/components/IconButton'
import { Panel } from '@/core/components/Panel'
import type { Corner } from '@/core/controls/corner'
import { AttributePopover } from '@/editing/AttributePopover'
import { DrawContextMenu } from '@/editing/DrawContextMenu'
import { GeometryEditRibbon } from '@/editing/GeometryEditRibbon'
import { useDraftLayerSync } from '@/editing/use-draft-layer-sync'
import { useDrawHotkeys } from '@/editing/use-draw-hotkeys'
import { type SpatialState, useSpatialStore } from '@/layers/spatial-store'
import { AddFeaturesDialog } from './AddFeaturesDialog'
import { isLoadingDatabaseTiles, loadDatabaseTiles } from './db-tiles'
import { MapLegend } from './decorations/MapLegend'
import { NorthArrow } from './decorations/NorthArrow'
import { TruncationNote } from './decorations/TruncationNote'
import { IdentifyPopup } from './popups/IdentifyPopup'
import { SelectionPopup } from './popups/SelectionPopup'
import { SpatialRibbon } from './ribbon/SpatialRibbon'
import { MapView } from './view/MapView'

/**
 * In milliseconds.
 */
const ZOOM_STEP = { duration: 300 }

/**
 * A decoration that is hidden takes no corner, whatever position its settings hold.
 */
const isTaken = (corner: Corner, spatial: SpatialState) =>
  (spatial.showLegend && spatial.legendSettings.position === corner) ||
  (spatial.showNorthArrow && spatial.northArrowSettings.position === corner)

function MapControls({ mapRef }: { mapRef: RefObject<MapRef | null> }) {
  // The buttons move left only if that helps: with the legend at the bottom right and the arrow at
  // the bottom left, they stay right. The selector gives a boolean, so other store changes don't
  // render them again.
  const givesWay = useSpatialStore((spatial) => isTaken('bottom-right', spatial) && !isTaken('bottom-left', spatial))
  return (
    <div
      data-export-hide
      className={cn('floating absolute bottom-3 z-10 flex flex-col gap-px p-0.5', givesWay ? 'left-3' : 'right-3')}
    >
      <IconButton icon={Plus} label="Zoom in" onClick={() => mapRef.current?.zoomIn(ZOOM_STEP)} />
      <IconButton icon={Minus} label="Zoom out" onClick={() => mapRef.current?.zoomOut(ZOOM_STEP)} />
      <IconButton icon={Maximize} label="Fit to layers" onClick={() => useSpatialStore.getState().requestFitBounds()} />
    </div>
  )
}

/** Staged edits live only in this page. */
function useUnloadGuard(): void {
  // Counting keys is enough, because a group that loses its last edit is removed from the record.
  const hasStagedEdits = useSpatialStore((spatial) => Object.keys(spatial.pendingGeometryEdits).length > 0)
  useEffect(() => {
    if (!hasStagedEdits) return
    // Preventing the default makes the browser ask before it leaves. The listener is there only
    // while edits are staged, so otherwise the page closes without a question.
    const stay = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener('beforeunload', stay)
    return () => window.removeEventListener('beforeunload', stay)
  }, [hasStagedEdits])
}

/** The map with everything around and over it. */
export function SpatialEditor() {
  const mapRef = useRef<MapRef>(null)
  const containerRef = useRef<HTMLDivElement>(null)
  // `getMap` looks into the ref at each call, since the ref is still empty during the first
  // render.
  const renderer = { getMap: () => mapRef.current?.getMap(), isFetching: isLoadingDatabaseTiles }
  const showLegend = useSpatialStore((spatial) => spatial.showLegend)
  const showNorthArrow = useSpatialStore((spatial) => spatial.showNorthArrow)

  useDraftLayerSync(mapRef)
  useDrawHotkeys()
  useUnloadGuard()
  // Passed as the effect itself, so it runs once after mounting, and a function that it returns
  // serves as the cleanup.
  useEffect(loadDatabaseTiles, [])

  // The container is `relative`, so the controls are placed against the map's area, and `isolate`
  // keeps their z-index from competing with elements outside it.
  return (
    <Panel label="Spatial editor" className="[anchor-name:--map]">
      <SpatialRibbon mapContainerRef={containerRef} renderer={renderer} />
      <div
        ref={containerRef}
        className="relative isolate min-h-0 flex-1 overflow-hidden bg-canvas [&_canvas]:outline-accent/35"
      >
        <MapView mapRef={mapRef} />
        <MapControls mapRef={mapRef} />
        <TruncationNote />
        {showLegend && <MapLegend />}
        {showNorthArrow && <NorthArrow />}
        <AttributePopover />
        <SelectionPopup />
        <IdentifyPopup />
      </div>
      <GeometryEditRibbon />
      <DrawContextMenu />
      <AddFeaturesDialog />
    </Panel>
  )
}

/*
 * Turns the renderer's mouse events into tool events and passes them to a ToolManager that lives
 * as long as the hook's map view. Each move first settles which copy of the world the pointer is
 * in, then looks for a snap target, and then tells the tool. Clicks and presses reuse the target
 * that the last move left in the store. The hook also gives the map its cursor and says when
 * double-click zoom must be off.
 */
import type { MapRef } from '@vis.gl/react-maplibre'
import type { MapMouseEvent } from 'maplibre-gl'
import { type RefObject, useEffect, useReducer, useState } from 'react'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import type { SpatialLayer } from '@/layers/types'
import { replacedFeature } from './edited-layer'
import type { LngLat } from './geometry/draft'
import { SnapEngine, type SnapTarget } from './snapping/snap-engine'
import { commitNewPoint } from './staging/added-rows'
import { cancel, finish } from './staging/commit'
import { editFeature } from './start-editing'
import { activeSession, editStore, selectActiveSession, useGeometryEditStore } from './store'
import { toolMap } from './tool-map'
import { preview, type ToolContext, type ToolPointerEvent } from './tools/tool'
import { ToolManager } from './tools/tool-manager'
import { WorldCopy } from './world-copy'

type Handler = (event: MapMouseEvent) => void

export type DrawInteractions = {
  handleClick: Handler
  handleDblClick: Handler
  handleMouseDown: Handler
  handleMouseMove: Handler
  handleMouseUp: Handler
  /** For the pointer leaving the canvas (the renderer's "mouseout"). */
  handleMouseLeave: () => void
  handleContextMenu: Handler
  cursor: string | null
  suppressDoubleClickZoom: boolean
}

/** A click uses the snap target of the last move, so that it lands where the indicator stands. */
function toolEvent({ lngLat, point, originalEvent }: MapMouseEvent, world: WorldCopy): ToolPointerEvent {
  const snap = editStore().snapTarget
  // Brings the pointer into the draft's copy of the world: with an offset of -360, a pointer at
  // -161 becomes 199.
  const rawLngLat: LngLat = [lngLat.lng - world.offset, lngLat.lat]
  return {
    lngLat: snap ? [snap.lng, snap.lat] : rawLngLat,
    rawLngLat,
    point,
    snap,
    shiftKey: originalEvent.shiftKey,
    ctrlKey: originalEvent.ctrlKey || originalEvent.metaKey,
    isRepeat: originalEvent.detail > 1,
  }
}

function toolContext(mapRef: RefObject<MapRef | null>, world: WorldCopy): ToolContext {
  // Built anew at each call, so that a tool gets the present offset. It is null while no map is
  // mounted.
  const getMap = () => mapRef.current && toolMap(mapRef.current.getMap(), world.offset)
  return {
    getMap,
    finish,
    cancel,
    commitPoint: commitNewPoint,
    pickFeature(point) {
      const hit = getMap()?.hitTestFeature(point)
      // Not awaited, as tools never wait for what they ask of the context.
      if (hit) void editFeature(hit)
    },
  }
}

function snapAt(engine: SnapEngine, { point, target: map }: MapMouseEvent, world: WorldCopy): SnapTarget | null {
  const { isSnapping, isEditMode, draggingVertex: dragged } = editStore()
  const drawing = activeSession()
  // Outside a session there is snapping in edit mode alone, and then without a draft.
  if (!isSnapping || !(drawing || isEditMode)) return null
  const draft = drawing && { drawing, dragged, replaces: replacedFeature(drawing) }
  // The settings are read at each query, so a change counts from the next move without a render.
  return engine.query(point, toolMap(map, world.offset), useSpatialSettingsStore.getState().snapSettings, draft)
}

function setSnapTarget(target: SnapTarget | null) {
  // Skips writing null over null, which would otherwise happen on each move with nothing to snap
  // to.
  if (target || editStore().snapTarget) editStore().setSnapTarget(target)
}

/** Binds the drawing tools and snapping to one map view. `layers` are those that the map shows. */
export function useDrawInteractions(
  mapRef: RefObject<MapRef | null>,
  layers: readonly SpatialLayer[],
): DrawInteractions {
  const [engine] = useState(() => new SnapEngine())
  const [world] = useState(() => new WorldCopy())
  // Null until the first effect has run, hence the optional calls below. As state, a new manager
  // causes a render, which reads its cursor.
  const [manager, setManager] = useState<ToolManager | null>(null)
  // A tool's cursor can change with a press alone, of which no store tells.
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  // The selector reads the manager, not the state it is given. It runs again on store changes and
  // on renders, which is why `redraw` is enough to refresh the cursor.
  const cursor = useGeometryEditStore(() => manager?.cursor() ?? null)
  const isSnapping = useGeometryEditStore((state) => state.isSnapping)
  const inSession = useGeometryEditStore((state) => selectActiveSession(state) !== null)

  useEffect(() => {
    const created = new ToolManager(toolContext(mapRef, world))
    setManager(created)
    return () => created.dispose()
  }, [mapRef, world])

  // The index is left alone while snapping is off. Turning it on runs this effect and catches up
  // with the current layers.
  useEffect(() => {
    if (isSnapping) engine.updateLayers(layers)
  }, [engine, isSnapping, layers])

  // Otherwise Enter and Escape would still go to the button that began the session.
  useEffect(() => {
    if (inSession && document.activeElement instanceof HTMLButtonElement) document.activeElement.blur()
  }, [inSession])

  // While a tool is in the middle of something, the pointer must not change to another copy, or
  // the next vertex could land a whole turn away. Otherwise the copy is chosen anew from the
  // pointer and the draft.
  function followPointer({ target: map, lngLat }: MapMouseEvent) {
    const centre = map.getCenter().lng
    if (manager?.isUnderWay) world.stay(centre)
    else world.choose(centre, lngLat.lng, activeSession()?.draft)
  }
  // The order matters, because `toolEvent` subtracts the offset that `followPointer` sets.
  const read = (event: MapMouseEvent) => {
    followPointer(event)
    return toolEvent(event, world)
  }
  const release = (event: MapMouseEvent) => {
    manager?.handleMouseUp(toolEvent(event, world))
    redraw()
  }

  return {
    handleClick: (event) => manager?.handleClick(read(event)),
    handleDblClick: (event) => manager?.handleDblClick(read(event)),
    handleMouseDown(event) {
      // Other buttons never reach the tool. If the tool does not take the press, the map is free
      // to pan.
      if (event.originalEvent.button !== 0 || !manager?.handleMouseDown(read(event))) return
      // Keeps the map from panning.
      event.preventDefault()
      // The map doesn't hear of a release outside it.
      window.addEventListener('mouseup', () => release(event), { once: true })
      redraw()
    },
    handleMouseMove(event) {
      followPointer(event)
      // Must come before `toolEvent`, which reads the target from the store and would otherwise
      // use that of the previous move.
      setSnapTarget(snapAt(engine, event, world))
      manager?.handleMouseMove(toolEvent(event, world))
    },
    handleMouseUp: (event) => manager?.handleMouseUp(read(event)),
    // Clears what marks the pointer's place, but leaves the draft and whatever the tool has begun.
    handleMouseLeave() {
      setSnapTarget(null)
      preview().setCursor(null)
    },
    handleContextMenu(event) {
      // Without an active tool the browser's own menu opens. With one it is suppressed, even if
      // the tool has no items to offer.
      if (!manager?.activeTool) return
      event.originalEvent.preventDefault()
      manager.handleContextMenu(read(event), { x: event.originalEvent.clientX, y: event.originalEvent.clientY })
    },
    cursor,
    suppressDoubleClickZoom: inSession,
  }
}

import type { Geometry } from 'geojson'
import type { LngLat } from '../geometry/draft'
import { canComplete, type Drawing } from '../geometry/drawing'
import type { Pixel, Projection } from '../geometry/plane'
import { type ToolMenuItem, useDrawPreviewStore } from '../preview-store'
import type { SnapTarget } from '../snapping/snap-engine'
import type { ToolId } from '../store'

export type ToolPointerEvent = {
  /** Where the tool acts: the snap target, or else the pointer. */
  lngLat: LngLat
  rawLngLat: LngLat
  point: Pixel
  snap: SnapTarget | null
  shiftKey: boolean
  /** Ctrl or Command. */
  ctrlKey: boolean
  /** The second click of a double-click. */
  isRepeat?: boolean
}

/** A feature under the pointer. Its id is its row, or for a database layer the row's key. */
export type FeatureHit = { layerId: string; featureId: number; geometry: Geometry }

export type ToolMap = Projection & { hitTestFeature: (point: Pixel) => FeatureHit | null }

/** All that a tool may do beyond changing the draft. Tools never wait for any of it. */
export type ToolContext = {
  getMap: () => ToolMap | null
  finish: () => void
  cancel: () => void
  commitPoint: (lng: number, lat: number) => void
  /** Opens the row of the feature at `point` for editing. */
  pickFeature: (point: Pixel) => void
}

type Handler<Result = void> = (event: ToolPointerEvent, context: ToolContext) => Result

/** One object per tool; what it has begun to construct is its own until it is deactivated. */
export type DrawingTool = {
  id: ToolId
  cursor: () => string
  /** What it has begun goes on at the next pointer event. Without this: as soon as the draft has a vertex. */
  isUnderWay?: () => boolean
  onActivate?: (context: ToolContext) => void
  onDeactivate?: (context: ToolContext) => void
  onClick?: Handler
  onDblClick?: Handler
  /** True when the tool takes the gesture, so that the map must not pan. */
  onMouseDown?: Handler<boolean>
  onMouseMove?: Handler
  onMouseUp?: Handler
  onContextMenu?: Handler<ToolMenuItem[]>
}

export const preview = () => useDrawPreviewStore.getState()

export const showGhostLine = (coordinates: LngLat[]) =>
  preview().setGhost(coordinates.length >= 2 ? { type: 'LineString', coordinates } : null)

export const showGhostRing = (ring: LngLat[]) =>
  preview().setGhost({ type: 'Polygon', coordinates: [[...ring, ...ring.slice(0, 1)]] })

export const finishItem = (label: string, drawing: Drawing, context: ToolContext): ToolMenuItem => ({
  label,
  disabled: !canComplete(drawing),
  onClick: context.finish,
})

export const cancelItem = (label: string, context: ToolContext): ToolMenuItem => ({
  label,
  danger: true,
  onClick: context.cancel,
})

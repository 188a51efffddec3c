import type { LineString, Polygon } from 'geojson'
import { create } from 'zustand'
import type { LngLat } from './geometry/draft'

export type ToolMenuItem = { label: string; onClick: () => void; disabled?: boolean; danger?: boolean }

type DrawPreviewStore = {
  /** The free end of the rubber band. */
  cursor: LngLat | null
  /** The construction under way. */
  ghost: LineString | Polygon | null
  contextMenu: { x: number; y: number; items: ToolMenuItem[] } | null
  setCursor: (cursor: LngLat | null) => void
  setGhost: (ghost: LineString | Polygon | null) => void
  openContextMenu: (x: number, y: number, items: ToolMenuItem[]) => void
  closeContextMenu: () => void
  clear: () => void
}

/** Feedback that changes with every pointer move, kept apart from the sessions so that little has to redraw. */
export const useDrawPreviewStore = create<DrawPreviewStore>((set) => ({
  cursor: null,
  ghost: null,
  contextMenu: null,
  setCursor: (cursor) => set({ cursor }),
  setGhost: (ghost) => set({ ghost }),
  openContextMenu: (x, y, items) => set({ contextMenu: { x, y, items } }),
  closeContextMenu: () => set({ contextMenu: null }),
  clear: () => set({ cursor: null, ghost: null, contextMenu: null }),
}))

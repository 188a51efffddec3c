/*
 * Holds the map settings that apply across the app: the starting extent, snapping, the attribute
 * popup and the two coordinate systems. Values are taken as given, without a check, and they start
 * from the defaults below. The initial state refers to the exported default objects themselves, so
 * a change has to pass a new object rather than alter one in place.
 */
import { create } from 'zustand'

export type ExtentMode = 'world' | 'user'
export type Extent = { minLng: number; maxLng: number; minLat: number; maxLat: number }
export type SnapKind = 'vertex' | 'edge' | 'midpoint' | 'intersection'
export type SnapSettings = { kinds: Record<SnapKind, boolean>; tolerancePx: number }

export const DEFAULT_USER_EXTENT: Extent = { minLng: -180, maxLng: 180, minLat: -90, maxLat: 90 }
export const DEFAULT_SNAP_SETTINGS: SnapSettings = {
  kinds: { vertex: true, edge: true, midpoint: true, intersection: true },
  tolerancePx: 15,
}

type SpatialSettingsStore = {
  initialExtentMode: ExtentMode
  userExtent: Extent
  snapSettings: SnapSettings
  showAttributePopup: boolean
  /** "auto" (the data's UTM zone), "native" (no transformation), an EPSG code or a CRS text. */
  calcCrs: string
  /** The CRS of geometry columns made in the data dialogs. */
  defaultCrs: string

  setSnapSettings(settings: SnapSettings): void
  setCalcCrs(crs: string): void
  setDefaultCrs(crs: string): void
}

export const useSpatialSettingsStore = create<SpatialSettingsStore>((set) => ({
  initialExtentMode: 'world',
  userExtent: DEFAULT_USER_EXTENT,
  snapSettings: DEFAULT_SNAP_SETTINGS,
  showAttributePopup: true,
  calcCrs: 'auto',
  defaultCrs: '4326',

  // Replaces the whole object: nothing is merged, so the caller passes all four kinds and the
  // tolerance.
  setSnapSettings: (snapSettings) => set({ snapSettings }),
  setCalcCrs: (calcCrs) => set({ calcCrs }),
  setDefaultCrs: (defaultCrs) => set({ defaultCrs }),
}))

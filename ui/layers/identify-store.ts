/*
 * Holds what the last click found as a list of targets, one page index into that list, and the
 * click's pixel and map position. Opening replaces the whole state, closing sets it to null, and
 * paging changes only the index. `targetKey` turns a target and the click position into the key
 * for its remembered values.
 */
import { create } from 'zustand'
import { clamp } from '@/core/clamp'
import type { PixelPoint } from './types'

type TargetLayer = { layerId: string; layerName: string; envName: string }

export type IdentifyTarget = TargetLayer & ({ kind: 'vector'; featureIndex: number } | { kind: 'raster' })

/** What lies under a click, one page per target. */
export type IdentifyState = {
  targets: IdentifyTarget[]
  index: number
  anchor: PixelPoint
  lngLat: { lng: number; lat: number }
}

type IdentifyStore = {
  identify: IdentifyState | null
  openIdentify(identify: IdentifyState): void
  closeIdentify(): void
  setIdentifyIndex(index: number): void
}

export const useIdentifyStore = create<IdentifyStore>((set, get) => ({
  identify: null,
  openIdentify: (identify) => set({ identify }),
  closeIdentify: () => set({ identify: null }),
  setIdentifyIndex(index) {
    const { identify } = get()
    // Without open state a page change does nothing. Past the ends it sticks: index 5 with three
    // targets becomes 2.
    if (identify) set({ identify: { ...identify, index: clamp(index, 0, identify.targets.length - 1) } })
  },
}))

/** Under which key a target's values are remembered; a raster's belong to the clicked point. */
export function targetKey(target: IdentifyTarget, { lng, lat }: IdentifyState['lngLat']): string {
  const object = `${target.layerName}::${target.envName}`
  return target.kind === 'vector' ? `v:${object}#${target.featureIndex}` : `r:${object}@${lng},${lat}`
}

/*
 * Keeps the chosen basemap in memory for the interface and in a JSON file between sessions.
 * Loading only returns the saved id; the caller has to put it into the store.
 */
import { create } from 'zustand'
import { createJsonFileStore } from '../json-file'

const file = createJsonFileStore('basemap.json', 'Basemap')

export async function loadBasemap(): Promise<string | null> {
  const { overrideBasemapId } = await file.read()
  // A missing key or a value of another type counts as no choice.
  return typeof overrideBasemapId === 'string' ? overrideBasemapId : null
}

export const saveBasemap = (overrideBasemapId: string | null) => file.write({ overrideBasemapId })

type BasemapState = {
  /** The basemap chosen instead of the theme's default. */
  overrideBasemapId: string | null
  setOverride: (id: string | null) => void
}

export const useBasemapStore = create<BasemapState>((set) => ({
  overrideBasemapId: null,
  setOverride: (id) => {
    // Subscribers see the choice at once, without waiting for the file.
    set({ overrideBasemapId: id })
    void saveBasemap(id)
  },
}))

/*
 * Reads the spatial settings from a JSON file and writes them back. Reading checks each field on
 * its own and fills in defaults, so a damaged or partial file still gives a complete record.
 * Loading returns that record without touching the settings store, while saving takes its values
 * from the store.
 */
import { createJsonFileStore, isJsonObject, type JsonObject } from '@/core/json-file'
import { member } from '@/core/records'
import {
  DEFAULT_SNAP_SETTINGS,
  DEFAULT_USER_EXTENT,
  type Extent,
  type ExtentMode,
  type SnapSettings,
  useSpatialSettingsStore,
} from '@/core/stores/spatial-settings'

export type SpatialSettingsRecord = {
  mode: ExtentMode
  userExtent: Extent
  snapSettings: SnapSettings
  showAttributePopup: boolean
  calcCrs: string
  defaultCrs: string
}

const file = createJsonFileStore('spatial-settings.json', 'SpatialSettings')

/**
 * The compiler infers a type guard from this expression, which lets `readExtent` return the four
 * bounds as numbers.
 */
const isNumber = (value: unknown) => typeof value === 'number'

function readExtent(stored: unknown): Extent {
  const { minLng, maxLng, minLat, maxLat } = isJsonObject(stored) ? stored : {}
  const complete = isNumber(minLng) && isNumber(maxLng) && isNumber(minLat) && isNumber(maxLat)
  // All or nothing: mixing stored bounds with default ones could give an extent nobody chose.
  return complete ? { minLng, maxLng, minLat, maxLat } : DEFAULT_USER_EXTENT
}

function readSnapSettings(stored: unknown): SnapSettings {
  const [tolerance, kinds] = [member(stored, 'tolerancePx'), member(stored, 'kinds')]
  // Without a numeric tolerance and a `kinds` object the defaults apply as a whole, so a lone
  // tolerance is not kept.
  if (!isNumber(tolerance) || !isJsonObject(kinds)) return DEFAULT_SNAP_SETTINGS
  // Only a stored `false` turns a kind off; a missing one counts as on.
  const isOn = (kind: string) => kinds[kind] !== false
  return {
    tolerancePx: Math.max(2, Math.min(50, tolerance)),
    kinds: {
      vertex: isOn('vertex'),
      edge: isOn('edge'),
      midpoint: isOn('midpoint'),
      intersection: isOn('intersection'),
    },
  }
}

/**
 * Blank text trims to an empty string, which is falsy and so takes the fallback; " 32610 " becomes
 * "32610".
 */
const readText = (stored: unknown, fallback: string) => (typeof stored === 'string' && stored.trim()) || fallback

/** A field of the wrong type takes its default and leaves the others as they are. */
export function readSpatialSettings(stored: JsonObject): SpatialSettingsRecord {
  return {
    mode: stored.initialExtentMode === 'user' ? 'user' : 'world',
    userExtent: readExtent(stored.userExtent),
    snapSettings: readSnapSettings(stored.snapSettings),
    // "grid" is how earlier versions turned the popup off.
    showAttributePopup: stored.showAttributePopup !== false && stored.newFeatureAttributeMode !== 'grid',
    calcCrs: readText(stored.calcCrs, 'auto'),
    defaultCrs: readText(stored.defaultCrs, '4326'),
  }
}

export const loadSpatialSettings = async () => readSpatialSettings(await file.read())

/** Writes the whole file, as the settings store has it now. */
export function saveSpatialSettings(): Promise<void> {
  // These names are the keys in the file and must match what `readSpatialSettings` looks up. The
  // mode is stored as `initialExtentMode`, though the record calls it `mode`.
  const { initialExtentMode, userExtent, snapSettings, showAttributePopup, calcCrs, defaultCrs } =
    useSpatialSettingsStore.getState()
  return file.write({ initialExtentMode, userExtent, snapSettings, showAttributePopup, calcCrs, defaultCrs })
}

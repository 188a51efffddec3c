/*
 * Keeps the selected rows of each object, the state of the select tool, and the picks waiting for
 * confirmation. Selections are filed by object, not by layer, so layers showing the same object
 * share one. A gesture's candidates are held as pending, their checks can be changed, and applying
 * them writes the selections and clears the pending picks in one update.
 */
import type { GeoJsonProperties } from 'geojson'
import { create } from 'zustand'
import { selKey } from '@/core/object-key'
import { type LayerEntry, layerAccessPath } from './layers'
import type { PixelPoint, SpatialLayer } from './types'

export const layerKey = (layer: Pick<SpatialLayer, 'name' | 'envName'>) => selKey(layerAccessPath(layer), layer.envName)

export type SelectMode = 'point' | 'lasso'

/** Ascending 0-based rows per object key; key values for a database layer. */
export type Selections = Record<string, number[]>

/**
 * Holds both the object, under which the selection is filed, and the layer, by whose visibility
 * `checkedPicks` decides whether the candidate still counts.
 */
export type PickCandidate = LayerEntry & { layerId: string; featureIndex: number; label: string }

/** What a click or a lasso found, until the user applies or cancels it. */
export type PendingPicks = { candidates: PickCandidate[]; checked: boolean[]; merge: boolean; anchor: PixelPoint }

export type LayerPick = LayerEntry & { indices: readonly number[] }

type SelectionState = {
  selections: Selections
  selectMode: SelectMode
  isSelectActive: boolean
  pending: PendingPicks | null
  setSelection(accessPath: string, envName: string, indices: readonly number[]): void
  clearSelection(accessPath: string, envName: string): void
  clearAll(): void
  getSelection(accessPath: string, envName: string): number[]
  hasSelection(accessPath: string, envName: string): boolean
  setSelectMode(mode: SelectMode): void
  toggleSelectTool(): void
  setSelectToolActive(on: boolean): void
  setPending(pending: PendingPicks | null): void
  setPendingCheckedMany(positions: readonly number[], value: boolean): void
  applyPicks(picks: readonly LayerPick[], merge: boolean, visible: readonly LayerEntry[]): void
}

/**
 * Copies before sorting, so the caller's array stays as it was. Without the comparison function
 * numbers would sort as text, 10 before 2.
 */
const ascending = (indices: Iterable<number>) => [...indices].sort((a, b) => a - b)

/** Without `merge` the picks replace the selections of all visible layers; hidden ones keep theirs. */
export function applyPicksToSelections(
  selections: Selections,
  picks: readonly LayerPick[],
  merge: boolean,
  visible: readonly LayerEntry[],
): Selections {
  const next = { ...selections }
  // Has to run before the picks are added, or it would wipe them. An emptied object keeps its key
  // with an empty array.
  if (!merge) for (const { accessPath, envName } of visible) next[selKey(accessPath, envName)] = []
  for (const { accessPath, envName, indices } of picks) {
    const key = selKey(accessPath, envName)
    // The set drops rows that are both selected and picked: [2, 10] joined with [0, 2] gives [0,
    // 2, 10].
    next[key] = ascending(new Set([...(next[key] ?? []), ...indices]))
  }
  return next
}

const MAX_LABEL_VALUE = 40

/** Names a feature by its first plain attribute. */
export function candidateLabel(attributes: GeoJsonProperties | undefined, index: number): string {
  for (const [name, value] of Object.entries(attributes ?? {})) {
    // Skips geometry columns and names with a leading underscore, in either case, and values such
    // as null or lists that make no readable label.
    if (/^(geom|_)/i.test(name) || !['string', 'number', 'boolean'].includes(typeof value)) continue
    const text = String(value)
    return `${name}: ${text.length > MAX_LABEL_VALUE ? `${text.slice(0, MAX_LABEL_VALUE)}…` : text}`
  }
  // Indices count from 0 and labels from 1, so index 4 reads "Feature 5".
  return `Feature ${index + 1}`
}

export const useSelectionStore = create<SelectionState>((set, get) => ({
  selections: {},
  selectMode: 'point',
  isSelectActive: false,
  pending: null,
  setSelection: (accessPath, envName, indices) =>
    set({ selections: { ...get().selections, [selKey(accessPath, envName)]: ascending(indices) } }),
  clearSelection(accessPath, envName) {
    // Takes the key out by destructuring into a new record, leaving the current one unchanged.
    const { [selKey(accessPath, envName)]: _cleared, ...selections } = get().selections
    set({ selections })
  },
  clearAll: () => set({ selections: {} }),
  // An object without a selection gives a new empty array on each call, so compare its length, not
  // its identity.
  getSelection: (accessPath, envName) => get().selections[selKey(accessPath, envName)] ?? [],
  hasSelection: (accessPath, envName) => get().getSelection(accessPath, envName).length > 0,
  // Candidates found in one mode don't outlive a change to the other.
  setSelectMode: (selectMode) => set({ selectMode, pending: null }),
  toggleSelectTool: () => get().setSelectToolActive(!get().isSelectActive),
  // Turning the tool off drops the pending picks; turning it on keeps them.
  setSelectToolActive: (on) => set({ isSelectActive: on, pending: on ? get().pending : null }),
  setPending: (pending) => set({ pending }),
  setPendingCheckedMany(positions, value) {
    const { pending } = get()
    if (!pending) return
    // Changes a copy, so that subscribers see a new array. Positions index the full candidate
    // list.
    const checked = [...pending.checked]
    for (const position of positions) checked[position] = value
    set({ pending: { ...pending, checked } })
  },
  applyPicks: (picks, merge, visible) =>
    set({ selections: applyPicksToSelections(get().selections, picks, merge, visible), pending: null }),
}))

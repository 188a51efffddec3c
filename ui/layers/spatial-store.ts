/*
 * Holds the map's shared state in one zustand store: the layers, the selection, what is shown
 * around the map, and the staged geometry edits with what they belong to. Actions read a snapshot
 * through `get` and write through `set`; those that change a layer go through `changed`, which
 * copies that layer and leaves the others as they are. Staged edits are worked out by the
 * functions of `staged-edits`, whose results are spread into the same `set` as the layers, so that
 * subscribers see both change together. Signals and versions are counters: raising one announces a
 * request.
 */
import type { Geometry } from 'geojson'
import { create } from 'zustand'
import type { DatasetRef, SpatialObjectInfo } from '@/core/r/protocol'
import type { RowChange } from '@/core/row-changes'
import {
  DEFAULT_LEGEND_SETTINGS,
  DEFAULT_NORTH_ARROW_SETTINGS,
  type LegendSettings,
  type NorthArrowSettings,
} from './decorations'
import { layerGeometryType } from './features'
import {
  featureKey,
  isMemoryLayer,
  LAYER_COLORS,
  numbered,
  remapFeatures,
  showsObject,
  withGeometry,
  withGeometryById,
} from './layers'
import {
  geometryEditsByRow,
  remapStagedEdits,
  type StagedEdits,
  stageEdit,
  withGroup,
  withoutEdits,
  withoutGeometryEdit,
} from './staged-edits'
import type { LabelSettings, LayerSymbology, RasterLayerInfo } from './styles'
import type {
  Bbox,
  LayerDraft,
  LayerFeature,
  LayerFeatures,
  LayerTileSource,
  PendingEdit,
  PendingEditMeta,
  SpatialLayer,
  ViewState,
} from './types'

/**
 * `StagedEdits` contributes two records under the same group keys: the layer's id, or a key made
 * from the R object when there is no layer. Replace them through its helpers, so that a group's
 * edits and its meta come and go together.
 */
type SpatialData = StagedEdits & {
  isOpen: boolean
  /** First lowest. A layer's `geojson` is a new object exactly when its features changed. */
  layers: SpatialLayer[]
  selectedLayerId: string | null
  viewState: ViewState
  /** As the map reports it: it may reach beyond ±180. */
  viewBbox: Bbox | null
  availableObjects: SpatialObjectInfo[]
  addFeaturesDialogOpen: boolean
  showLegend: boolean
  showNorthArrow: boolean
  legendSettings: LegendSettings
  northArrowSettings: NorthArrowSettings
  /** Raised to make a database layer fetch its view again. */
  tileCacheVersion: Record<string, number>
  /**
   * A counter and not a flag: two requests in a row still differ, and nobody has to reset it.
   */
  fitBoundsSignal: number
  fitTarget: Bbox | null
  /**
   * Rises with each call of `fitMapToBbox`, so that asking for the same box twice is still a
   * visible change.
   */
  fitTargetSignal: number
}

type ViewActions = {
  toggleOpen(): void
  ensureOpen(): void
  setAddFeaturesDialogOpen(open: boolean): void
  setAvailableObjects(objects: SpatialObjectInfo[]): void
  setSelectedLayerId(id: string | null): void
  requestFitBounds(): void
  fitMapToBbox(bbox: Bbox): void
  setShowLegend(show: boolean): void
  setShowNorthArrow(show: boolean): void
  setLegendSettings(settings: LegendSettings): void
  setNorthArrowSettings(settings: NorthArrowSettings): void
}

type LayerActions = {
  addLayer(draft: LayerDraft): string
  removeLayer(id: string): void
  toggleLayerVisibility(id: string): void
  setLayerOpacity(id: string, opacity: number): void
  /**
   * The list becomes the whole new order, lowest first. It must name each layer once: a layer left
   * out is dropped, and an unknown id is skipped.
   */
  reorderLayers(orderedIds: readonly string[]): void
  updateRasterInfo(id: string, raster: RasterLayerInfo): void
  updateLayerSymbology(id: string, symbology: LayerSymbology): void
  updateLabelSettings(id: string, settings: LabelSettings): void
  setLayerGeometryType(id: string, geometryType: string): void
}

type FeatureActions = {
  /**
   * `featureIndex` is a position in the layer's feature list, not a feature id; on a database
   * layer the two differ.
   */
  updateLayerFeature(layerId: string, featureIndex: number, geometry: Geometry | null): void
  /** With `row`, features without geometry fill any gap before it, so that positions stay R's rows. */
  appendLayerFeature(layerId: string, geometry: Geometry | null, row?: number): void
  replaceLayerFeatures(layerId: string, features: readonly LayerFeature[]): void
  /** Rows of an object were deleted or moved: the features of all its layers and its staged edits follow. */
  remapRows(change: RowChange): void
  setLayerTileGeoJSON(layerId: string, geojson: LayerFeatures, truncated?: boolean): void
  setLayerFullBbox(layerId: string, bbox: Bbox): void
  /** The layer's database was opened again under another handle. */
  setLayerHandle(layerId: string, handle: string): void
  bumpTileCacheVersion(layerId: string): void
}

type StagingActions = {
  addPendingGeometryEdit(meta: PendingEditMeta, edit: PendingEdit): void
  /** Stages the edit and shows it at that position of the layer, if there is one. */
  commitGeometryEdit(meta: PendingEditMeta, featureIndex: number, edit: PendingEdit): void
  restoreStagedEdit(key: string, rowId: number, prevPending: PendingEdit | null, prevGeometry: Geometry | null): void
  unstageRow(key: string, rowId: number): void
  /**
   * Drops the group's edits but leaves the geometries on the map as they are;
   * `discardPendingGeometryEdits` also puts the original ones back.
   */
  clearPendingGeometryEdits(key: string): void
  discardPendingGeometryEdits(key: string): void
}

export type SpatialState = SpatialData & ViewActions & LayerActions & FeatureActions & StagingActions

/**
 * Must return a new object for a change and leave its argument untouched, because subscribers
 * compare by identity.
 */
type LayerChange = (layer: SpatialLayer) => SpatialLayer

/**
 * `get` and `set` name a store that is created at the end of the module. That works because they
 * run only when called, so no action may be called while the module is still loading.
 */
const get = () => useSpatialStore.getState()
/**
 * zustand merges the change shallowly: keys that it doesn't name keep their values, while a nested
 * record is replaced whole.
 */
const set = (change: Partial<SpatialData>) => useSpatialStore.setState(change)

export const getLayer = (id: string | undefined) => get().layers.find((layer) => layer.id === id)

/** Those that show this table of a project database. */
export const layersOfDataset = ({ handle, name }: DatasetRef) =>
  get().layers.filter(({ tileSource }) => tileSource?.handle === handle && tileSource.name === name)

/**
 * Renders again only when this layer's object is replaced, since changes to other layers keep its
 * identity.
 */
export const useLayer = (id: string | null) => useSpatialStore(({ layers }) => layers.find((layer) => layer.id === id))

/**
 * Gives the new list without storing it, so that a caller can combine it with other changes in one
 * `set`. An undefined or unknown id changes no layer, yet the array is still a new one.
 */
const changed = (id: string | undefined, change: LayerChange) =>
  get().layers.map((layer) => (layer.id === id ? change(layer) : layer))

const changeLayer = (id: string, change: LayerChange) => set({ layers: changed(id, change) })

const patchLayer = (id: string, patch: Partial<SpatialLayer>) => changeLayer(id, (layer) => ({ ...layer, ...patch }))

/**
 * Runs the whole list through `numbered` after each change, since adding or replacing features can
 * shift what their positions mean.
 */
const changeFeatures = (id: string, change: (features: LayerFeature[]) => readonly LayerFeature[]) =>
  changeLayer(id, (layer) => ({ ...layer, geojson: numbered(change(layer.geojson.features)) }))

/**
 * A layer without a tile source comes back as the same object, so these patches don't turn a
 * memory layer into a database one.
 */
const withTileSource = (layer: SpatialLayer, patch: Partial<LayerTileSource>) =>
  layer.tileSource ? { ...layer, tileSource: { ...layer.tileSource, ...patch } } : layer

const blankFeature = (geometry: Geometry | null): LayerFeature => ({ type: 'Feature', properties: {}, geometry })

const viewActions: ViewActions = {
  toggleOpen: () => set({ isOpen: !get().isOpen }),
  ensureOpen: () => set({ isOpen: true }),
  setAddFeaturesDialogOpen: (addFeaturesDialogOpen) => set({ addFeaturesDialogOpen }),
  setAvailableObjects: (availableObjects) => set({ availableObjects }),
  setSelectedLayerId: (selectedLayerId) => set({ selectedLayerId }),
  requestFitBounds: () => set({ fitBoundsSignal: get().fitBoundsSignal + 1 }),
  fitMapToBbox: (fitTarget) => set({ fitTarget, fitTargetSignal: get().fitTargetSignal + 1 }),
  setShowLegend: (showLegend) => set({ showLegend }),
  setShowNorthArrow: (showNorthArrow) => set({ showNorthArrow }),
  setLegendSettings: (legendSettings) => set({ legendSettings }),
  setNorthArrowSettings: (northArrowSettings) => set({ northArrowSettings }),
}

const layerActions: LayerActions = {
  addLayer(draft) {
    const { layers } = get()
    // The draft is spread first, so that the fields after it win. The id joins the time and five
    // base-36 digits; a short fraction is padded, so 0.5, which is "0.i" in base 36, gives
    // "i0000". The colour follows the number of layers present and starts over when the palette is
    // used up.
    const layer: SpatialLayer = {
      ...draft,
      geojson: numbered(draft.geojson.features),
      id: `layer-${Date.now()}-${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`,
      color: LAYER_COLORS[layers.length % LAYER_COLORS.length] ?? LAYER_COLORS[0],
      opacity: draft.kind === 'raster' ? 1 : 0.7,
      visible: true,
    }
    set({ layers: [...layers, layer] })
    return layer.id
  },
  removeLayer(id) {
    const state = get()
    // Takes the layer's entry out of a copy of the record. Its staged edits, its selection and the
    // layer itself go in the same `set`, so nothing is left pointing at a removed layer.
    const { [id]: _version, ...tileCacheVersion } = state.tileCacheVersion
    set({
      ...withGroup(state, id, []),
      layers: state.layers.filter((layer) => layer.id !== id),
      selectedLayerId: state.selectedLayerId === id ? null : state.selectedLayerId,
      tileCacheVersion,
    })
  },
  toggleLayerVisibility: (id) => changeLayer(id, (layer) => ({ ...layer, visible: !layer.visible })),
  setLayerOpacity: (id, opacity) => patchLayer(id, { opacity }),
  reorderLayers: (orderedIds) => set({ layers: orderedIds.flatMap((id) => getLayer(id) ?? []) }),
  updateRasterInfo: (id, raster) => patchLayer(id, { raster }),
  updateLayerSymbology: (id, symbology) => patchLayer(id, { symbology }),
  updateLabelSettings: (id, labelSettings) => patchLayer(id, { labelSettings }),
  setLayerGeometryType: (id, geometryType) => patchLayer(id, { geometryType }),
}

const featureActions: FeatureActions = {
  updateLayerFeature: (id, position, geometry) => changeLayer(id, (layer) => withGeometry(layer, position, geometry)),
  appendLayerFeature: (id, geometry, row) =>
    changeFeatures(id, (features) => {
      const position = row ?? features.length
      // With 3 features and row 5 the gap is 2 blanks, and the new feature lands at position 5.
      // With row 1 the length is -2, which `Array.from` takes as 0, so there is no gap.
      const gap = Array.from({ length: position - features.length }, () => blankFeature(null))
      // Removes one entry at the position: at the end there is none, so the feature is appended,
      // while an earlier position has its feature replaced.
      return [...features, ...gap].toSpliced(position, 1, blankFeature(geometry))
    }),
  replaceLayerFeatures: (id, features) => changeFeatures(id, () => features),
  remapRows(change) {
    // Database layers are left out: their feature ids are key values, which don't move with rows.
    const follows = (layer: SpatialLayer) => isMemoryLayer(layer) && showsObject(layer, change)
    const follow: LayerChange = (layer) =>
      follows(layer) ? { ...layer, geojson: remapFeatures(layer.geojson, change.mapRow) } : layer
    const { layers } = get()
    // Without a layer that follows, the old array is kept, so that subscribers to `layers` see no
    // change.
    set({ ...remapStagedEdits(get(), change), layers: layers.some(follows) ? layers.map(follow) : layers })
  },
  // `truncated` defaults to false, so that a complete reply clears the mark which an earlier one
  // left.
  setLayerTileGeoJSON: (id, geojson, truncated = false) =>
    changeLayer(id, (layer) => {
      // Groups that belong to a layer are keyed by its id, so this finds its edits directly;
      // without any, the map is empty.
      const staged = geometryEditsByRow(get().pendingGeometryEdits[id])
      const features = geojson.features.map((feature, position) => {
        // Uses the database key where there is one and the position otherwise. `??` lets a key of
        // 0 stand, where `||` would replace it with the position.
        const key = (layer.tileSource && featureKey(feature, layer.tileSource.pkColumn)) ?? position
        // Fetched features still hold the saved geometry, so a staged one is laid over it;
        // otherwise each fetch would undo on the map what the user has drawn.
        return { ...feature, id: key, geometry: staged.get(key)?.geometry ?? feature.geometry }
      })
      const geometryType = layerGeometryType(layer.geometryType, features)
      return withTileSource({ ...layer, geometryType, geojson: { ...geojson, features } }, { truncated })
    }),
  setLayerFullBbox: (id, fullBbox) => changeLayer(id, (layer) => withTileSource(layer, { fullBbox })),
  // The handle is stored before the version rises, because whoever reacts to the version must
  // already find the new handle.
  setLayerHandle(id, handle) {
    changeLayer(id, (layer) => withTileSource(layer, { handle }))
    get().bumpTileCacheVersion(id)
  },
  bumpTileCacheVersion(id) {
    // A layer without an entry counts as version 0, so its first bump gives 1.
    const versions = get().tileCacheVersion
    set({ tileCacheVersion: { ...versions, [id]: (versions[id] ?? 0) + 1 } })
  },
}

const stagingActions: StagingActions = {
  addPendingGeometryEdit: (meta, edit) => set(stageEdit(get(), meta, edit)),
  // An edit without a geometry shows the feature without one. The position finds the feature here,
  // while the staged edit is filed under its `rowId`.
  commitGeometryEdit: (meta, position, edit) =>
    set({
      ...stageEdit(get(), meta, edit),
      layers: changed(meta.layerId, (layer) => withGeometry(layer, position, edit.geometry ?? null)),
    }),
  // Takes a row back to an earlier state: `prevPending` is the edit staged then, or null if there
  // was none. Other rows' edits and `row-add` entries stay. The layer is looked up in the old
  // snapshot, because a group left without edits loses its meta too.
  restoreStagedEdit(key, rowId, prevPending, prevGeometry) {
    const state = get()
    const others = withoutGeometryEdit(state.pendingGeometryEdits[key] ?? [], rowId)
    set({
      ...withGroup(state, key, prevPending ? [...others, prevPending] : others),
      layers: changed(state.pendingEditMeta[key]?.layerId, (layer) => withGeometryById(layer, rowId, prevGeometry)),
    })
  },
  // Drops every edit of the row, `row-add` included, and leaves the layer's geometries alone.
  unstageRow(key, rowId) {
    const others = get().pendingGeometryEdits[key]?.filter((edit) => edit.rowId !== rowId)
    if (others) set(withGroup(get(), key, others))
  },
  clearPendingGeometryEdits(key) {
    // The check avoids new records, and so needless renders, when there is nothing to clear.
    if (key in get().pendingGeometryEdits) set(withGroup(get(), key, []))
  },
  discardPendingGeometryEdits(key) {
    const state = get()
    const edits = state.pendingGeometryEdits[key]
    if (!edits) return
    const layerId = state.pendingEditMeta[key]?.layerId
    set({ ...withGroup(state, key, []), layers: changed(layerId, (layer) => withoutEdits(layer, edits)) })
    // Comes after the `set`: a fetch lays staged geometries over its reply, so the edits must be
    // gone before a new one starts.
    if (layerId && getLayer(layerId)?.tileSource) state.bumpTileCacheVersion(layerId)
  },
}

/**
 * The actions are plain functions spread in once, and `set` accepts only data keys, so their
 * identities stay stable. Code outside React reaches them through `getState()`.
 */
export const useSpatialStore = create<SpatialState>(() => ({
  isOpen: false,
  layers: [],
  selectedLayerId: null,
  viewState: { longitude: 0, latitude: 20, zoom: 2 },
  viewBbox: null,
  availableObjects: [],
  addFeaturesDialogOpen: false,
  showLegend: false,
  showNorthArrow: false,
  legendSettings: DEFAULT_LEGEND_SETTINGS,
  northArrowSettings: DEFAULT_NORTH_ARROW_SETTINGS,
  pendingGeometryEdits: {},
  pendingEditMeta: {},
  tileCacheVersion: {},
  fitBoundsSignal: 0,
  fitTarget: null,
  fitTargetSignal: 0,
  ...viewActions,
  ...layerActions,
  ...featureActions,
  ...stagingActions,
}))

/** The ways into a row session: from a grid, from a click on a feature, and from the ribbon's Add Point(s). */
import type { GeometryFamily } from '@/core/geometry-family'
import type { DatasetRef } from '@/core/r/protocol'
import { inTurn } from '@/core/r/turns'
import { layerFamily } from '@/layers/families'
import { sameShape } from '@/layers/features'
import { featureFor, featureKey } from '@/layers/layers'
import { getLayer } from '@/layers/spatial-store'
import { geometryEditsByRow } from '@/layers/staged-edits'
import type { SpatialLayer } from '@/layers/types'
import { columnOf, type EditTarget, layerOf, spatialStore, stagedEditsOf } from './edited-layer'
import { loadDraftForRow } from './load-draft'
import type { EditedColumn, SessionStart } from './session'
import { appendRow, NO_DATABASE_ROWS } from './staging/added-rows'
import { checkDatasetEditable, checkEditable, checkLayerUnchanged, describeColumn } from './staging/checks'
import { markAnew } from './staging/row-marks'
import { refreshLayer } from './stale-layers'
import { editStore } from './store'
import type { FeatureHit } from './tools/tool'

/** A geometry column as its grid knows it; `dataset` when the grid shows a table of a project database. */
export type GridColumn = EditedColumn & { geometryType: GeometryFamily; dataset?: DatasetRef | null }

type GridRow = GridColumn & { row: number; totalRows: number; rowKey?: string | number | null }

const NO_ROW_KEY = 'Cannot stage edit: feature has no stable row id (try refreshing the layer)'

function openRow(start: SessionStart) {
  editStore().startEditing(start)
  markAnew(start)
}

function drawOnMap(start: SessionStart) {
  editStore().setEditMode(false)
  openRow(start)
  spatialStore().ensureOpen()
}

const geometryOn = (layer: SpatialLayer | null, rowId: number) => (layer && featureFor(layer, rowId)?.geometry) ?? null

type OpenedTarget = EditTarget & { projected: boolean }

async function databaseTarget(layer: SpatialLayer, dataset: DatasetRef, key: number | null): Promise<OpenedTarget> {
  if (key === null || !Number.isFinite(key)) throw new Error(NO_ROW_KEY)
  const { projected } = await checkDatasetEditable(columnOf(layer), dataset)
  return { ...columnOf(layer), projected, databaseRow: { layerId: layer.id, key } }
}

/** Only a layer can stage a database edit; the grid's variable is a lazy table that holds no rows. */
async function drawDatasetRow({ accessPath, geometryType, row, rowKey }: GridRow, dataset: DatasetRef) {
  const layer = spatialStore().layers.find(
    ({ tileSource }) => tileSource?.handle === dataset.handle && tileSource.name === dataset.name,
  )
  if (!layer) throw new Error(`To draw in ${accessPath}, send it to the spatial editor first.`)
  const key = Number(String(rowKey).trim() || Number.NaN)
  const target = await databaseTarget(layer, dataset, key)
  drawOnMap({ ...target, geometryType, currentRow: row, totalRows: row + 1, originalGeometry: geometryOn(layer, key) })
}

/** Opens the map to draw the geometry of `row`. A dataset's row is known by `rowKey`, its primary-key value. */
export async function startDrawGeometry(start: GridRow): Promise<void> {
  await inTurn(async () => {
    if (start.dataset) return drawDatasetRow(start, start.dataset)
    const { totalRows, projected } = await checkEditable(start)
    if (start.row >= totalRows) throw new Error(`${start.accessPath} has no row ${start.row + 1} any more.`)
    await checkLayerUnchanged(start)
    const originalGeometry = geometryOn(layerOf(start), start.row)
    drawOnMap({ ...start, projected, currentRow: start.row, totalRows, originalGeometry })
  })
}

/** Appends an empty row in R and opens the map to draw its geometry. */
export async function addFeatureAndDraw(column: GridColumn): Promise<void> {
  await inTurn(async () => {
    if (column.dataset) throw new Error(NO_DATABASE_ROWS)
    const { projected } = await describeColumn(column)
    const row = await appendRow(column)
    drawOnMap({ ...column, projected, currentRow: row, totalRows: row + 1, originalGeometry: null })
  })
}

/** Opens a session in which every click on the map appends a point to the layer's object. */
export async function startAddingPoints(layer: SpatialLayer): Promise<void> {
  const { isEditMode } = editStore()
  await inTurn(async () => {
    const column = columnOf(layer)
    const { totalRows } = await checkEditable(column)
    await checkLayerUnchanged(column)
    // The user may have left while R was busy, and would add a point with the next click.
    if (editStore().isEditMode !== isEditMode) return
    const originalGeometry = geometryOn(layerOf(column), 0)
    openRow({ ...column, geometryType: 'POINT', currentRow: 0, totalRows, originalGeometry, addsPoints: true })
    editStore().setActiveTool('add-point')
  })
}

type PickedRow = { target: OpenedTarget; rowId: number }

async function pickedDatabaseRow(layer: SpatialLayer, hit: FeatureHit): Promise<PickedRow | null> {
  const [feature, source] = [featureFor(layer, hit.featureId), layer.tileSource]
  if (!feature || !source) return null
  const target = await databaseTarget(layer, source, featureKey(feature, source.pkColumn))
  return { target, rowId: hit.featureId }
}

async function pickedMemoryRow(layer: SpatialLayer, hit: FeatureHit): Promise<PickedRow | null> {
  const target = columnOf(layer)
  const { projected } = await checkEditable(target)
  await checkLayerUnchanged(target)
  // When the object is on the map twice, its edits go to one of the layers, which need not be this one.
  await refreshLayer(layer.id)
  // The check may have brought R's rows in a new order; what was clicked is the shape.
  const features = getLayer(layer.id)?.geojson.features ?? []
  const stayed = sameShape(features[hit.featureId]?.geometry ?? null, hit.geometry)
  const rowId = stayed ? hit.featureId : features.findIndex((feature) => sameShape(feature.geometry, hit.geometry))
  return rowId < 0 ? null : { target: { ...target, projected }, rowId }
}

/** Opens the row of a clicked feature, with its vertices ready to be dragged. */
export async function editFeature(hit: FeatureHit): Promise<void> {
  await inTurn(async () => {
    const clicked = getLayer(hit.layerId)
    const picked = clicked && (await (clicked.tileSource ? pickedDatabaseRow : pickedMemoryRow)(clicked, hit))
    const layer = picked && layerOf(picked.target)
    if (!picked || !layer) return
    const { target, rowId } = picked
    const originalGeometry = geometryOn(layer, rowId) ?? hit.geometry
    const { draft, family } = await loadDraftForRow({
      layer,
      rowId,
      staged: geometryEditsByRow(stagedEditsOf(target)).get(rowId),
      fallbackGeometry: originalGeometry,
    })
    const geometryType = family ?? layerFamily(layer.geometryType)
    // The user may have moved on while R was busy.
    if (!geometryType || editStore().activeToolId !== 'select') return
    const currentRow = Math.max(
      0,
      layer.geojson.features.findIndex((feature) => feature.id === rowId),
    )
    const activePath = { part: Math.max(0, draft.parts.length - 1), ring: 0 }
    openRow({
      ...target,
      geometryType,
      currentRow,
      totalRows: currentRow + 1,
      originalGeometry,
      draft,
      activePath,
    })
    editStore().setActiveTool('edit-vertices')
  })
}

/*
 * Connects the rows of a grid with the map layer and the drawing session of the same object. One
 * path finds the layer, has it synced and fits the map to a box; the other builds a target from a
 * column and starts a drawing, asking for a geometry type where the column doesn't settle it. In
 * return, the row being drawn is scrolled into view. The stores are shared with the map, so the
 * handlers read datasets and layers when they run, not when the grid rendered.
 */
import { type MouseEvent, type RefObject, useEffect } from 'react'
import { type Column, GEOM_TYPES, getGeomType, isSfColumn, sfGeomTypeLabel } from '@/core/column-types'
import type { ContextMenuItem } from '@/core/components/ContextMenu'
import type { GeometryFamily } from '@/core/geometry-family'
import type { Bbox } from '@/core/r/protocol'
import { useSessionStore } from '@/core/stores/session'
import { sameObject } from '@/editing/session'
import { syncLayer } from '@/editing/stale-layers'
import { addFeatureAndDraw, type GridColumn, startDrawGeometry } from '@/editing/start-editing'
import { selectActiveSession, useGeometryEditStore } from '@/editing/store'
import { showsObject } from '@/layers/layers'
import { featuresBbox, layerExtentBbox } from '@/layers/positions'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { SpatialLayer } from '@/layers/types'
import type { GridHandle } from '../grid/Grid'
import type { Sheet } from '../grid/sheet'
import { ifAsSeen } from '../run-edit'
import type { ViewedObject } from '../viewed-object'
import { datasetOf } from './source'

/** `row` is the one that the items are about. */
export type OpenMenu = (event: MouseEvent, items: ContextMenuItem[], row?: number) => void
export type MapLinks = ReturnType<typeof useMapLinks>

/**
 * Serves both as the submenu of "Draw Geometry" and as a menu of its own for a new feature.
 */
const typeChoices = (choose: (type: GeometryFamily) => void) =>
  GEOM_TYPES.map((type) => ({ label: sfGeomTypeLabel(type), onClick: () => choose(type) }))

async function zoomTo(object: ViewedObject, boxOf: (layer: SpatialLayer) => Bbox | null) {
  const { layers, ensureOpen, fitMapToBbox } = useSpatialStore.getState()
  const id = layers.find((layer) => showsObject(layer, object))?.id
  // The console may have sorted the object since its features were read. Running code may take minutes to tell.
  if (id && !useSessionStore.getState().isExecuting) await syncLayer(id)
  // Looked up again by id, since `layers` was read before the wait and may hold the layer as it
  // was before syncing.
  const layer = getLayer(id)
  const box = layer && boxOf(layer)
  // Without a box the map isn't even opened.
  if (!box) return
  ensureOpen()
  fitMapToBbox(box)
}

/** What a grid does with the map: zooming to its rows, and drawing their geometries. */
export function useMapLinks(
  object: ViewedObject,
  sheet: Sheet,
  grid: RefObject<GridHandle | null>,
  openMenu: OpenMenu,
) {
  const { accessPath, envName } = object
  const hasLayer = useSpatialStore(({ layers }) => layers.some((layer) => showsObject(layer, object)))

  // Yields a plain number or null, so other changes in the session don't render the grid again.
  // Sessions on a database row are left out.
  const drawnRow = useGeometryEditStore((state) => {
    const session = selectActiveSession(state)
    return session && !session.databaseRow && sameObject(session, object) ? session.currentRow : null
  })
  // A new feature's row reaches the grid only after its drawing has begun.
  const isListed = drawnRow !== null && drawnRow < sheet.state.totalRows
  // With 10 rows listed, a new feature at position 10 isn't in the grid yet. `isListed` turns true
  // when the total reaches 11, and as a dependency it makes the effect run then.
  useEffect(() => {
    if (isListed) grid.current?.bringIntoView(drawnRow)
  }, [drawnRow, isListed, grid])

  // Asked for at each use, because the variable may have become a dataset, or ceased to be one,
  // since the last render.
  function shownDataset() {
    const dataset = datasetOf(object)
    return dataset && { ...dataset, storedAt: sheet.state.storedAt }
  }

  const target = ({ name, type }: Column, geometryType: GeometryFamily): GridColumn => ({
    accessPath,
    envName,
    columnName: name,
    colLib: isSfColumn(type) ? 'sf' : 'geos',
    geometryType,
    dataset: shownDataset(),
  })

  async function draw(row: number, column: Column, type: GeometryFamily) {
    // The count and the key are read before the check below can wait, so both describe the table
    // in which the row was picked.
    const { totalRows } = sheet.state
    const rowKey = sheet.row(row)?.key ?? null
    // A row without a key is known by its position alone.
    if (rowKey === null && !(await ifAsSeen(object, sheet, { rows: [row], reloads: false }, async () => true))) return
    // Reached with a key, or without one after the check has found the row still in its place.
    await startDrawGeometry({ ...target(column, type), row, totalRows, rowKey })
  }

  function openGeometryMenu(event: MouseEvent, row: number, column: Column) {
    const family = getGeomType(column.type)
    // A column with a known family draws at once; otherwise the item opens a submenu with the
    // types.
    const action = family
      ? { onClick: () => draw(row, column, family) }
      : { submenu: typeChoices((type) => draw(row, column, type)) }
    openMenu(event, [{ label: 'Draw Geometry', ...action }], row)
  }

  return {
    hasLayer,
    openGeometryMenu,
    // Feature 3 is taken for row 3, so the box is right only while the layer has the table's
    // order. That is why `zoomTo` syncs before it calls this.
    zoomToRows: (rows: readonly number[]) =>
      zoomTo(object, ({ geojson }) => featuresBbox(rows.map((row) => geojson.features[row]))),
    zoomToLayerExtent: () => zoomTo(object, layerExtentBbox),
    drawRow(event: MouseEvent, row: number, column: Column) {
      const family = getGeomType(column.type)
      if (family) void draw(row, column, family)
      else openGeometryMenu(event, row, column)
    },
    // The menu gets no row here, as the feature to be added has none yet.
    handleAddFeature(event: MouseEvent, column: Column) {
      const family = getGeomType(column.type)
      const add = (type: GeometryFamily) => void addFeatureAndDraw(target(column, type))
      if (family) add(family)
      else openMenu(event, typeChoices(add))
    },
  }
}

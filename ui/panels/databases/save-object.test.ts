/*
 * Saves a spatial R object over a table that is shown on the map while one of its rows has an
 * unsaved geometry edit. The steps build on each other: the first save creates the table, the
 * connection and the layer follow, and only then is the edit staged. The second save keeps the
 * shapes in their rows and must go through; the third swaps the rows and must be refused. Results
 * are read from R and from the shared stores.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV } from '@/core/r/code'
import { useDatabaseStore } from '@/core/stores/databases'
import { useSessionStore } from '@/core/stores/session'
import { useSpatialStore } from '@/layers/spatial-store'
import { sendToMap } from '@/map/send-to-map'
import { ok, r, startSessionServer } from '../../../tests/support/session-server'
import { handleSaveToDb } from './save-object'

test("an object replaces a table on the map only if the map's unsaved edits keep their rows", async () => {
  const server = await startSessionServer()
  const filePath = join(server.folder, 'wells.Tvik')
  // Answers a conflict with the same name, which is what permits the replacement. That second save
  // is queued and not awaited, so save() resolves before it has run and the checks below have to
  // poll.
  const save = () =>
    handleSaveToDb({ source: 'x', filePath, onConflict: (conflict) => void conflict.saveAs('wells') }, 'wells')
  const errors = () => useSessionStore.getState().consoleHistory.filter(({ type }) => type === 'error')
  const stored = () => r('cat(tvik_materialize(wells)$name)')
  await r('x <- sf::st_sf(name = c("a", "b"), geometry = sf::st_as_sfc(c("POINT(7 46)", "POINT(8 46)"), crs = 2056))')
  await ok(rClient.dbCreate(filePath))
  await save()

  const { handle = '' } = useDatabaseStore.getState().openDbs[filePath] ?? {}
  await ok(rClient.dbConnectObject(handle, 'wells', 'wells', 'connect'))
  const unknown = { spatialFormat: null, geometryColumn: null, pkColumn: null, crs: null }
  const tvikProxy = { handle, name: 'wells', kind: 'sf', geometryType: 'POINT', ...unknown }
  await sendToMap({ name: 'wells', class: 'tbl_dbi', tvikProxy }, GLOBAL_ENV)
  const [layerId = ''] = useSpatialStore.getState().layers.map(({ id }) => id)
  const layer = { source: 'database', layerId, accessPath: 'wells', envName: GLOBAL_ENV } as const
  const meta = { ...layer, columnName: 'geometry', colLib: 'sf' } as const
  // Row 2 holds POINT(8 46). The save compares it with the source's shape at index 1, as row ids
  // count from 1 and the index from 0.
  useSpatialStore.getState().addPendingGeometryEdit(meta, { rowId: 2, wkt: 'POINT(9 46)', originalGeometry: null })

  // Only the names change, so row 2 keeps its shape and the save may replace the table. The layer
  // was added after the first save, hence exactly one bump of its tile cache version.
  await r('x$name <- c("c", "d")')
  await save()
  await expect.poll(stored).toBe('c d')
  expect([errors(), useSpatialStore.getState().tileCacheVersion[layerId]]).toEqual([[], 1])
  // Reversing the rows puts POINT(7 46) in row 2, where the table stores POINT(8 46). The staged
  // edit would land on another shape, so the table must still read 'c d' and not 'd c'.
  await r('x <- x[2:1, ]')
  await save()
  await expect.poll(errors).toEqual([expect.objectContaining({ text: expect.stringContaining('unsaved edits') })])
  expect(await stored()).toBe('c d')
  await server.stop()
}, 120_000)

import type { Geometry } from 'geojson'
import { type GeometryFamily, geometryFamily } from '@/core/geometry-family'
import { rClient } from '@/core/r/client'
import { settled } from '@/core/r/run'
import type { PendingEdit, SpatialLayer } from '@/layers/types'
import type { GeometryDraft } from './geometry/draft'
import { geometryToDraft } from './geometry/draft-geojson'
import { parseWktToDraft } from './geometry/wkt-read'

type Row = { layer: SpatialLayer; rowId: number; staged: PendingEdit | undefined; fallbackGeometry: Geometry }

/** What is saved replaces the whole geometry, and the map's copy has no arcs and may be a little behind R's. */
async function exactWkt({ layer, rowId, staged }: Row): Promise<string | null | undefined> {
  if (staged) return staged.wktTrue ?? staged.wkt
  if (layer.tileSource) {
    const reply = await rClient.datasetRowWkt({ handle: layer.tileSource.handle, name: layer.tileSource.name }, rowId)
    return reply.success ? reply.wkt : null
  }
  const reply = await settled(rClient.spatialWkt(layer.name, layer.envName, rowId, layer.columnName || undefined))
  return reply.success ? reply.wkt : null
}

/** Never fails: what can't be fetched or read is edited as the map shows it. */
export async function loadDraftForRow(row: Row): Promise<{ draft: GeometryDraft; family: GeometryFamily | null }> {
  const { fallbackGeometry } = row
  const wkt = await exactWkt(row)
  const parsed = wkt ? parseWktToDraft(wkt) : null
  return parsed ?? { draft: geometryToDraft(fallbackGeometry), family: geometryFamily(fallbackGeometry.type) }
}

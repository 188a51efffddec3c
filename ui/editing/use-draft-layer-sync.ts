import type { MapRef } from '@vis.gl/react-maplibre'
import type { Geometry } from 'geojson'
import type { GeoJSONSource, MapLibreMap } from 'maplibre-gl'
import { type RefObject, useEffect } from 'react'
import { featureFor } from '@/layers/layers'
import { getLayer, useSpatialStore } from '@/layers/spatial-store'
import type { LayerFeatures } from '@/layers/types'
import { drawnAttributes } from '@/styling/drawn-columns'
import { replacedFeature } from './edited-layer'
import { arcPlaneOf } from './geometry/arcs'
import type { GeometryDraft } from './geometry/draft'
import { draftToGeoJSON } from './geometry/draft-geojson'
import { activeSession, useGeometryEditStore } from './store'

type Place = { layerId: string; featureId: number }
/** With the source and the features it was laid over: when either is replaced, the draft is gone from the screen. */
type Shown = Place & { draft: GeometryDraft; source: GeoJSONSource | undefined; features: LayerFeatures | undefined }

function storedFeature({ layerId, featureId }: Place) {
  const layer = getLayer(layerId)
  return layer && featureFor(layer, featureId)
}

function paint(map: MapLibreMap, place: Place, geometry: Geometry | null) {
  const { layerId, featureId: id } = place
  const properties = drawnAttributes(storedFeature(place)?.properties ?? {})
  const add = geometry ? [{ type: 'Feature' as const, id, geometry, properties }] : []
  void map.getSource<GeoJSONSource>(layerId)?.updateData({ remove: [id], add })
}

function showDraft(map: MapLibreMap, shown: Shown | null): Shown | null {
  const session = activeSession()
  const place = replacedFeature(session)
  const samePlace = shown?.layerId === place?.layerId && shown?.featureId === place?.featureId
  if (shown && !samePlace) paint(map, shown, storedFeature(shown)?.geometry ?? null)
  if (!session || !place) return null

  const { draft, geometryType } = session
  const [source, features] = [map.getSource<GeoJSONSource>(place.layerId), getLayer(place.layerId)?.geojson]
  const current = samePlace && shown?.draft === draft && shown.source === source && shown.features === features
  if (!current) paint(map, place, draftToGeoJSON(draft, geometryType, { lenient: true, plane: arcPlaneOf(session) }))
  return { ...place, draft, source, features }
}

/**
 * Shows the draft in place of the edited feature, by updating that one feature in the renderer, once per frame.
 * The spatial store never holds a draft: its features stay R's with the staged edits laid over, so a drawing that is
 * given up leaves nothing to put back, none gets into a saved project, and the snap index outlasts a drag.
 */
export function useDraftLayerSync(mapRef: RefObject<MapRef | null>): void {
  useEffect(() => {
    let shown: Shown | null = null
    let frame: number | null = null
    let watchedMap: MapLibreMap | undefined

    function sync() {
      frame = null
      const map = mapRef.current?.getMap()
      if (!map?.style) return
      // A new basemap rebuilds every source.
      if (map !== watchedMap) map.on('styledata', schedule)
      watchedMap = map
      shown = showDraft(map, shown)
    }
    function schedule() {
      if (shown || activeSession()) frame ??= requestAnimationFrame(sync)
    }

    const ends = [useGeometryEditStore.subscribe(schedule), useSpatialStore.subscribe(schedule)]
    schedule()
    return () => {
      for (const end of ends) end()
      watchedMap?.off('styledata', schedule)
      if (frame !== null) cancelAnimationFrame(frame)
    }
  }, [mapRef])
}

/*
 * Collects the staged geometries in the spatial store into one GeoJSON source and draws them with
 * layers coloured from the current theme's palette.
 */
import { Layer, Source } from '@vis.gl/react-maplibre'
import type { Feature, FeatureCollection } from 'geojson'
import { useMemo } from 'react'
import { useThemeStore } from '@/core/themes/store'
import { themeOf } from '@/core/themes/themes'
import { useSpatialStore } from '@/layers/spatial-store'
import { PENDING_SOURCE, pendingLayers } from './overlay-styles'

/** A dashed outline around what is staged on the map's layers but not saved yet. */
export function PendingEditsHighlight() {
  const staged = useSpatialStore((state) => state.pendingGeometryEdits)
  const metas = useSpatialStore((state) => state.pendingEditMeta)
  const palette = useThemeStore((state) => themeOf(state.current).palette)

  const data = useMemo((): FeatureCollection => {
    // Edits and their metadata share the same keys. A group whose metadata is missing or has no
    // layerId adds nothing, however many edits it holds.
    const edits = Object.entries(staged).flatMap(([key, group]) => (metas[key]?.layerId ? group : []))
    // An edit without a geometry has no outline to draw and is dropped.
    const features = edits.flatMap(({ geometry }): Feature[] =>
      geometry ? [{ type: 'Feature', properties: {}, geometry }] : [],
    )
    return { type: 'FeatureCollection', features }
  }, [staged, metas])

  if (data.features.length === 0) return null
  return (
    <Source id={PENDING_SOURCE} type="geojson" data={data}>
      {pendingLayers(palette).map((layer) => (
        <Layer key={layer.id} {...layer} />
      ))}
    </Source>
  )
}

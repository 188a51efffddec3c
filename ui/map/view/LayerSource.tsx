/*
 * Turns one layer into sources of the renderer and the style layers drawn from them. A raster
 * becomes a tile source, shown only while R is ready and connected; any other layer becomes a
 * GeoJSON source, with a second one for label points if its style reads from that. One list of
 * style elements serves both GeoJSON sources, and each takes out those that name it. The features
 * themselves bypass the source's data prop and are handed over by an effect.
 */
import { Layer, Source, useMap } from '@vis.gl/react-maplibre'
import type { GeoJSONSource, LayerSpecification } from 'maplibre-gl'
import { memo, useEffect, useLayoutEffect, useMemo } from 'react'
import { rClient } from '@/core/r/client'
import { useSessionStore } from '@/core/stores/session'
import type { RasterLayerInfo } from '@/layers/styles'
import { type Bbox, EMPTY_FEATURE_COLLECTION, type LayerFeatures, type SpatialLayer } from '@/layers/types'
import { rasterTileUrl } from '@/styling/raster-layers'
import { labelPoints } from './label-points'
import { labelSourceId, layerStyle, rasterLayerStyle } from './layer-style'
import { updatePointIcon } from './point-icons'
import { showFeatures } from './source-data'

type SourceProps = { id: string; geojson: LayerFeatures }

/** Rendered whenever its source is, so it also fills a source that was made anew with the style. */
function SourceData({ id, geojson }: SourceProps) {
  const map = useMap().current?.getMap()
  // Without a dependency list this runs after every render. If it waited for new features, a
  // source made anew would stay empty as long as the features are the same.
  useLayoutEffect(() => {
    const source = map?.getSource<GeoJSONSource>(id)
    if (source) showFeatures(source, geojson)
  })
  return null
}

/**
 * The data prop is one constant, so the wrapper sees no change in it and never overwrites what
 * SourceData has put in.
 */
function FeatureSource({ id, geojson, elements }: SourceProps & { elements: LayerSpecification[] }) {
  return (
    <Source id={id} type="geojson" data={EMPTY_FEATURE_COLLECTION} tolerance={0.5} buffer={64}>
      <SourceData id={id} geojson={geojson} />
      {elements.map(
        (element) => 'source' in element && element.source === id && <Layer key={element.id} {...element} />,
      )}
    </Source>
  )
}

function VectorSource({ layer }: { layer: SpatialLayer }) {
  const map = useMap().current?.getMap()
  const elements = useMemo(() => layerStyle(layer), [layer])
  const hasLabelPoints = elements.some((element) => 'source' in element && element.source === labelSourceId(layer.id))
  // Computed only if some element draws label points, and again only for new features: a change of
  // style alone keeps them.
  const points = useMemo(() => hasLabelPoints && labelPoints(layer.geojson), [hasLabelPoints, layer.geojson])
  useEffect(() => map && updatePointIcon(map, layer), [map, layer])
  return (
    <>
      <FeatureSource id={layer.id} geojson={layer.geojson} elements={elements} />
      {points && <FeatureSource id={labelSourceId(layer.id)} geojson={points} elements={elements} />}
    </>
  )
}

function RasterSource({ layer, raster }: { layer: SpatialLayer; raster: RasterLayerInfo }) {
  const isReady = useSessionStore((session) => session.rStatus === 'ready')
  if (!isReady || !rClient.isConnected) return null
  const tiles = rasterTileUrl(raster)
  const { maxzoom } = raster
  // A raster from 170 to 190 degrees gets bounds from -180 to 180, so its tiles are asked for on
  // both sides of the date line.
  const [, south, east, north] = raster.bounds
  // The renderer's bounds end at the date line.
  const bounds: Bbox = east > 180 ? [-180, south, 180, north] : raster.bounds
  // The address is the key, so a new address replaces the source as a whole.
  return (
    <Source key={tiles} id={layer.id} type="raster" tiles={[tiles]} tileSize={256} maxzoom={maxzoom} bounds={bounds}>
      <Layer {...rasterLayerStyle(layer)} />
    </Source>
  )
}

/** One layer of the store as a source of the renderer, with what is drawn from it. */
export const LayerSource = memo(function LayerSource({ layer }: { layer: SpatialLayer }) {
  return layer.raster ? <RasterSource layer={layer} raster={layer.raster} /> : <VectorSource layer={layer} />
})

import type { MapLibreMap, RequestTransformFunction } from 'maplibre-gl'
import { useEffect } from 'react'
import { useBasemapStore } from '@/core/themes/basemap-store'
import { useThemeStore } from '@/core/themes/store'
import { useApiKeysStore } from '@/styling/api-keys'
import { resolveMapboxUrl } from '@/styling/basemap-providers'
import { activeBasemapId, resolveBasemapStyle } from '@/styling/basemaps'
import { underOwnLayers } from './stacking'

export const transformRequest: RequestTransformFunction = (url) => ({
  url: resolveMapboxUrl(url, useApiKeysStore.getState().getKey('mapbox')),
})

/**
 * The map starts with the empty style and the basemap is slid beneath once it has arrived, so the user's own data
 * waits for no provider and needs no network.
 */
export function useBasemap(map: MapLibreMap | null): void {
  const overrideId = useBasemapStore((basemap) => basemap.overrideBasemapId)
  const themeId = useThemeStore((theme) => theme.current)
  const id = activeBasemapId(overrideId, themeId)
  const style = useApiKeysStore(({ keys }) => resolveBasemapStyle(id, keys))

  useEffect(() => void useApiKeysStore.getState().init(), [])
  useEffect(() => void map?.setStyle(style, { transformStyle: underOwnLayers }), [map, style])
}

import type { MapLibreMap } from 'maplibre-gl'
import { useEffect } from 'react'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useBasemapStore } from '@/core/themes/basemap-store'
import { useThemeStore } from '@/core/themes/store'
import { activeBasemapId, resolveBasemapStyle } from '@/styling/basemaps'
import { underOwnLayers } from './stacking'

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
  useEffect(() => {
    let isWanted = true
    // After quick changes the renderer loses track of its requests, and a slow older style would come out on top.
    map?.setStyle(style, {
      transformStyle: (shown, next) => (shown && !isWanted ? shown : underOwnLayers(shown, next)),
    })
    return () => {
      isWanted = false
    }
  }, [map, style])
}

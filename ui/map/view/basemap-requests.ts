import { addProtocol, type RequestTransformFunction } from 'maplibre-gl'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { resolveMapboxUrl } from '@/styling/basemap-providers'

const GLYPHS = 'glyphs'

// A font that the provider lacks is logged by the renderer itself, with the whole address and so with the key.
addProtocol(GLYPHS, async ({ url }, { signal }) => {
  const response = await fetch(url.slice(`${GLYPHS}://`.length), { signal })
  if (!response.ok) throw new Error(`The provider answered with status ${response.status}`)
  return { data: await response.arrayBuffer() }
})

export const transformRequest: RequestTransformFunction = (url, resourceType) => {
  const address = resolveMapboxUrl(url, useApiKeysStore.getState().getKey('mapbox'))
  return { url: resourceType === 'Glyphs' ? `${GLYPHS}://${address}` : address }
}

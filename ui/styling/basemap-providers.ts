/** Every address that basemaps are fetched from. */
export const PROVIDERS = {
  carto: 'https://basemaps.cartocdn.com/gl',
  openFreeMap: 'https://tiles.openfreemap.org',
  openStreetMap: 'https://tile.openstreetmap.org',
  openTopoMap: ['https://a.tile.opentopomap.org', 'https://b.tile.opentopomap.org', 'https://c.tile.opentopomap.org'],
  esri: 'https://server.arcgisonline.com/ArcGIS/rest/services',
  mapbox: 'https://api.mapbox.com',
  maptiler: 'https://api.maptiler.com',
  stadia: 'https://tiles.stadiamaps.com',
} as const

const MAPBOX_PATHS: readonly [address: RegExp, path: string][] = [
  // The renderer has put the pixel ratio and the file ending behind the style's name.
  [/^mapbox:\/\/sprites\/([^/]+\/[^/@.]+)(.*)$/, '/styles/v1/$1/sprite$2'],
  [/^mapbox:\/\/fonts\/(.*)$/, '/fonts/v1/$1'],
  [/^mapbox:\/\/styles\/(.*)$/, '/styles/v1/$1'],
  [/^mapbox:\/\/tiles\/(.*)$/, '/v4/$1'],
  [/^mapbox:\/\/(.*)$/, '/v4/$1.json?secure'],
]

/** Mapbox styles name their sources, sprites and glyphs as "mapbox://…", which the renderer doesn't know. */
export function resolveMapboxUrl(url: string, key: string): string {
  const [address = url] = url.split('?')
  const rule = MAPBOX_PATHS.find(([pattern]) => pattern.test(address))
  if (!rule) return url
  const path = address.replace(...rule)
  return `${PROVIDERS.mapbox}${path}${path.includes('?') ? '&' : '?'}access_token=${key}`
}

/** Keys travel in the query of an address, so no query may reach a log. */
export const withoutQueries = (text: string) => text.replace(/(:\/\/[^?\n]*)\?.*/g, '$1')

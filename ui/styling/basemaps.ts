/*
 * Holds the catalogue of basemaps and turns a choice into a style that the map can load. Small
 * builders make most definitions: free ones carry their style ready, keyed ones a function that
 * puts the key into an address. BASEMAPS_BY_ID indexes both kinds; activeBasemapId picks an id
 * from override and theme, and resolveBasemapStyle turns that id and the keys into a style. The
 * lists are built while the module loads, so the const helpers must stand above the lists that use
 * them.
 */
import type { StyleSpecification } from 'maplibre-gl'
import type { ThemeId } from '@/core/themes/themes'
import { PROVIDERS } from './basemap-providers'

/**
 * The same names serve as category, as prefix of the ids, as index into the stored keys and as
 * index into PROVIDERS, so a new provider needs an address there too.
 */
export type KeyedProvider = 'mapbox' | 'maptiler' | 'stadia'

/** The address of a style document, or a style made here. */
export type BasemapStyle = string | StyleSpecification

/**
 * The category tells the two variants apart: after a test for 'free' TypeScript allows "style",
 * and otherwise "apiKeyId" and "styleUrl". Ids must be unique across all lists.
 */
export type BasemapDefinition = {
  id: string
  name: string
  provider: string
  previewUrl: string | null
  /** A CSS background, shown behind the preview picture and when there is none. */
  previewBg: string
} & (
  | { category: 'free'; apiKeyId?: undefined; style: BasemapStyle }
  | { category: KeyedProvider; apiKeyId: KeyedProvider; styleUrl(key: string): string }
)

/**
 * A valid style without sources or layers, so the map has nothing to draw beneath the data.
 */
export const EMPTY_STYLE: StyleSpecification = { version: 8, sources: {}, layers: [] }

const gradient = (stops: string) => `linear-gradient(135deg, ${stops})`

/**
 * The const assertion keeps the category as the literal 'free'; widened to string, the result
 * would not fit BasemapDefinition. A missing preview address becomes null.
 */
function free(id: string, name: string, provider: string, stops: string, style: BasemapStyle, previewUrl?: string) {
  return {
    id,
    name,
    provider,
    category: 'free',
    style,
    previewUrl: previewUrl ?? null,
    previewBg: gradient(stops),
  } as const
}

/**
 * Wraps plain image tiles into a style with a single layer. The tile size has to be given, because
 * the renderer assumes 512 for raster sources and would draw these tiles too large.
 */
function rasterStyle(tiles: string[], attribution: string): StyleSpecification {
  return {
    version: 8,
    sources: { 'raster-source': { type: 'raster', tiles, tileSize: 256, attribution } },
    layers: [{ id: 'raster-layer', type: 'raster', source: 'raster-source' }],
  }
}

/**
 * Shared by the CARTO definitions and by the fallback in resolveBasemapStyle.
 */
const cartoStyle = (slug: string) => `${PROVIDERS.carto}/${slug}-gl-style/style.json`

const carto = (slug: string, name: string, stops: string) =>
  free(`carto-${slug}`, name, 'CARTO', stops, cartoStyle(slug), `${PROVIDERS.carto}/${slug}-gl-style/preview.png`)

/**
 * No preview address is passed, so these cards have just their gradient. The prefix keeps
 * "ofm-positron" apart from "carto-positron".
 */
const openFreeMap = (slug: string, name: string, stops: string) =>
  free(`ofm-${slug}`, name, 'OpenFreeMap', stops, `${PROVIDERS.openFreeMap}/styles/${slug}`)

/**
 * All servers go into the style, which lets the renderer spread its requests, while the preview
 * takes the first one. The braces are placeholders that the renderer fills in: zoom, column, row.
 */
function streets(id: string, name: string, servers: readonly string[], stops: string, attribution: string) {
  const tiles = servers.map((server) => `${server}/{z}/{x}/{y}.png`)
  return free(id, name, name, stops, rasterStyle(tiles, attribution), `${servers[0]}/2/2/1.png`)
}

/**
 * This service expects the row before the column, unlike the one in streets. The preview 2/1/2 is
 * therefore the same tile as 2/2/1 there, and swapping y and x would put tiles in the wrong
 * places.
 */
function esri(slug: string, name: string, service: string, stops: string, credits: string) {
  const tile = `${PROVIDERS.esri}/${service}/MapServer/tile`
  const style = rasterStyle([`${tile}/{z}/{y}/{x}`], `Tiles © Esri — ${credits}`)
  return free(`esri-${slug}`, name, 'ESRI', stops, style, `${tile}/2/1/2`)
}

const OSM_CREDIT = '© <a href="https://www.openstreetmap.org/copyright">OpenStreetMap</a> contributors'
const TOPO_CREDIT =
  `Map data: ${OSM_CREDIT}, <a href="https://www.earthdata.nasa.gov/data/instruments/srtm">SRTM</a>` +
  ' | Map style: © <a href="https://opentopomap.org">OpenTopoMap</a>'

export const CARTO_DEFS: readonly BasemapDefinition[] = [
  carto('dark-matter', 'Dark Matter', '#1a1a2e, #16213e, #0f3460'),
  carto('dark-matter-nolabels', 'Dark Matter — No Labels', '#1a1a2e, #0d0d1a'),
  carto('voyager', 'Voyager', '#e8f0f8, #c8dce8, #a8c0d0'),
  carto('voyager-nolabels', 'Voyager — No Labels', '#dce8f0, #b8ccdc'),
  carto('positron', 'Positron', '#f5f5f5, #e8e8e8, #d8d8d8'),
  carto('positron-nolabels', 'Positron — No Labels', '#f8f8f8, #ececec'),
]

export const OFM_DEFS: readonly BasemapDefinition[] = [
  openFreeMap('liberty', 'Liberty', '#e8f4ea, #b8d4b8 35%, #c8d8e8 70%, #d8c8a0'),
  openFreeMap('bright', 'Bright', '#f0f4f8, #c8d8e8, #a8d0c0'),
  openFreeMap('positron', 'Positron', '#f5f5f5, #e0e0e0'),
]

export const STREETS_DEFS: readonly BasemapDefinition[] = [
  streets('osm-standard', 'OpenStreetMap', [PROVIDERS.openStreetMap], '#f2efe9, #c8dea0, #a0c0d8', OSM_CREDIT),
  streets('osm-topo', 'OpenTopoMap', PROVIDERS.openTopoMap, '#e8f0e0, #c0d4a0, #a0b880', TOPO_CREDIT),
]

export const ESRI_DEFS: readonly BasemapDefinition[] = [
  esri(
    'satellite',
    'World Imagery',
    'World_Imagery',
    '#1a2a1a, #0a1a0a, #1a1a2a',
    'Source: Esri, i-cubed, USDA, USGS, AEX, GeoEye, Getmapping, Aerogrid, IGN, IGP, UPR-EGP, and the GIS User Community',
  ),
  esri(
    'streets',
    'World Street Map',
    'World_Street_Map',
    '#f0ece0, #d8d0c0, #c8c0a8',
    'Source: Esri, DeLorme, NAVTEQ, USGS, Intermap, iPC, NRCAN, Esri Japan, METI, Esri China (Hong Kong), ' +
      'Esri (Thailand), TomTom, 2012',
  ),
  esri(
    'topo',
    'World Topo Map',
    'World_Topo_Map',
    '#e8f0e0, #d0dcc0, #c0cca8',
    'Esri, DeLorme, NAVTEQ, TomTom, Intermap, iPC, USGS, FAO, NPS, NRCAN, GeoBase, Kadaster NL, Ordnance Survey, ' +
      'Esri Japan, METI, Esri China (Hong Kong), and the GIS User Community',
  ),
  esri(
    'gray',
    'World Light Gray',
    'Canvas/World_Light_Gray_Base',
    '#f0f0f0, #e0e0e0',
    'Esri, HERE, DeLorme, MapmyIndia, © OpenStreetMap contributors, and the GIS User Community',
  ),
]

/**
 * Written out in full, because free would wrap the background in a linear gradient and this one is
 * a chequerboard.
 */
export const NONE_DEF: BasemapDefinition = {
  id: 'none',
  name: 'No Basemap',
  provider: 'None',
  category: 'free',
  style: EMPTY_STYLE,
  previewUrl: null,
  previewBg: 'repeating-conic-gradient(#1a1a1a 0% 25%, #111 0% 50%) 0 0 / 16px 16px',
}

/**
 * The slug goes into the id and the style into the address. They may differ, as in "nav-day" and
 * "navigation-day-v1", so a newer style can be used without changing the id.
 */
type KeyedRow = [slug: string, name: string, style: string, stops: string]

/**
 * Builds one provider's definitions. The path function must end in the name of the query parameter
 * that takes the key, which differs by provider: access_token, key or api_key.
 */
function keyed(category: KeyedProvider, provider: string, path: (style: string) => string, rows: KeyedRow[]) {
  return rows.map(
    ([slug, name, style, stops]): BasemapDefinition => ({
      id: `${category}-${slug}`,
      name,
      provider,
      category,
      apiKeyId: category,
      // For MapTiler, the style "topo-v2" and the key K give the path
      // /maps/topo-v2/style.json?key=K. The address is made on demand, so the catalogue itself
      // holds no key.
      styleUrl: (key) => `${PROVIDERS[category]}${path(style)}=${key}`,
      previewUrl: null,
      previewBg: gradient(stops),
    }),
  )
}

/**
 * This yields an ordinary web address for the style document; the "mapbox:" addresses named inside
 * such a style are what resolveMapboxUrl translates.
 */
export const MAPBOX_DEFS = keyed('mapbox', 'Mapbox', (style) => `/styles/v1/mapbox/${style}?access_token`, [
  ['streets', 'Streets', 'streets-v12', '#f0ece0, #d8cdb8, #c0b898'],
  ['outdoors', 'Outdoors', 'outdoors-v12', '#e8f0e0, #c0d4b0, #a0b880'],
  ['light', 'Light', 'light-v11', '#f5f5f5, #e8e8e8'],
  ['dark', 'Dark', 'dark-v11', '#1a1a2e, #0d0d1a'],
  ['satellite', 'Satellite', 'satellite-v9', '#0a1a10, #0a1420'],
  ['satellite-streets', 'Satellite Streets', 'satellite-streets-v12', '#0a1a10, #1a2a20'],
  ['nav-day', 'Navigation Day', 'navigation-day-v1', '#e8f0f8, #c8d8e8'],
  ['nav-night', 'Navigation Night', 'navigation-night-v1', '#0d1b2a, #1b2838'],
])

export const MAPTILER_DEFS = keyed('maptiler', 'MapTiler', (style) => `/maps/${style}/style.json?key`, [
  ['streets', 'Streets', 'streets-v2', '#f0ece0, #d8cdb8'],
  ['satellite', 'Satellite', 'satellite', '#0a1a10, #0a1420'],
  ['outdoor', 'Outdoor', 'outdoor-v2', '#e0ecd8, #b8d0a8'],
  ['basic', 'Basic', 'basic-v2', '#f5f5f0, #e8e4d8'],
  ['dataviz', 'Dataviz', 'dataviz', '#1a1a2e, #2a2a3e'],
  ['topo', 'Topo', 'topo-v2', '#e8f0e0, #d0dcc8'],
  ['bright', 'Bright', 'bright-v2', '#e0f0f8, #b8d4e8'],
  ['dark', 'Dark Matter', 'darkmatter', '#1a1a2e, #0d0d1a'],
])

export const STADIA_DEFS = keyed('stadia', 'Stadia', (style) => `/styles/${style}.json?api_key`, [
  ['smooth', 'Alidade Smooth', 'alidade_smooth', '#f0f0ee, #e0e0d8'],
  ['smooth-dark', 'Alidade Smooth Dark', 'alidade_smooth_dark', '#1c1c1e, #121214'],
  ['satellite', 'Alidade Satellite', 'alidade_satellite', '#0a180e, #0a1020'],
  ['osm-bright', 'OSM Bright', 'osm_bright', '#f0ece0, #d8d0b8'],
  ['outdoors', 'Outdoors', 'outdoors', '#e4ecd8, #c0d0a8'],
  ['stamen-terrain', 'Stamen Terrain', 'stamen_terrain', '#dce8d0, #b8cca0'],
  ['stamen-toner', 'Stamen Toner', 'stamen_toner', '#ffffff, #e8e8e8, #ffffff'],
  ['stamen-watercolor', 'Stamen Watercolor', 'stamen_watercolor', '#e8d8c8, #c8b8a0, #a8c8b8'],
])

export const FREE_BASEMAPS = [...CARTO_DEFS, ...OFM_DEFS, ...STREETS_DEFS, ...ESRI_DEFS, NONE_DEF]
export const API_BASEMAPS = [...MAPBOX_DEFS, ...MAPTILER_DEFS, ...STADIA_DEFS]
/**
 * A repeated id would silently replace the earlier definition, as a Map keeps the last entry for a
 * key. There are 16 free and 24 keyed basemaps, so the size must be 40.
 */
export const BASEMAPS_BY_ID = new Map([...FREE_BASEMAPS, ...API_BASEMAPS].map((basemap) => [basemap.id, basemap]))

/**
 * The "satisfies" check makes the compiler reject a theme that is missing or misspelt, while the
 * wider declared type allows a lookup with any string and admits that it may find nothing.
 */
export const THEME_DEFAULT_BASEMAPS: Partial<Record<string, string>> = {
  dark: 'carto-dark-matter',
  bespin: 'carto-voyager',
  neonLights: 'carto-dark-matter-nolabels',
  forest: 'carto-voyager',
  midnightDream: 'carto-dark-matter',
  candyAddiction: 'carto-dark-matter',
  heaven: 'carto-positron',
  volcanic: 'carto-dark-matter-nolabels',
  arctic: 'carto-dark-matter',
  retroTerminal: 'carto-dark-matter-nolabels',
} satisfies Record<ThemeId, string>

/**
 * The override wins even if no basemap has that id; resolveBasemapStyle deals with that later.
 * Without one, "heaven" gives carto-positron and an unlisted theme gives carto-dark-matter.
 */
export function activeBasemapId(overrideId: string | null, themeId: string): string {
  return overrideId ?? THEME_DEFAULT_BASEMAPS[themeId] ?? 'carto-dark-matter'
}

/** An unknown id, and a basemap whose key is missing, give CARTO's Dark Matter. */
export function resolveBasemapStyle(id: string, keys: Record<string, string>): BasemapStyle {
  const basemap = BASEMAPS_BY_ID.get(id)
  // Free basemaps return before any key is looked up. What remains is a keyed basemap or
  // undefined, which is why apiKeyId can be read next.
  if (basemap?.category === 'free') return basemap.style
  const key = basemap && keys[basemap.apiKeyId]
  // The truthiness test treats an empty key like a missing one, so no address with a blank key is
  // ever built.
  return basemap && key ? basemap.styleUrl(key) : cartoStyle('dark-matter')
}

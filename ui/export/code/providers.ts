/** The map's basemaps as R's packages name them. Those that need a key, or have no tiles, get a free look-alike. */

type Provider = { maptiles: string | null; leaflet: string | null; label: string }

/**
 * The leaflet name falls back to the maptiles name, so two arguments do when both packages share
 * it: 'Esri.WorldImagery' alone fills both fields. A third argument is for basemaps that leaflet
 * knows by their own name while maptiles needs a substitute, as with the Stadia entries. Neither
 * parameter accepts null, which is why `none` is written out by hand.
 */
const provider = (label: string, maptiles: string, leaflet = maptiles): Provider => ({ maptiles, leaflet, label })

/**
 * It stands apart because it has two uses: as an entry of the table and as the answer for ids that
 * the table lacks.
 */
const DARK_MATTER = provider('CARTO Dark Matter', 'CartoDB.DarkMatter')

/**
 * The keys are basemap ids. A null name means there are no tiles to ask for in that package, and
 * `none` is the entry that has them. The names must match R's own lists to the letter: the last
 * test in scripts.test.ts compares each one with `maptiles::get_providers()` and
 * `leaflet::providers`, so a misspelt name fails there.
 */
export const BASEMAP_PROVIDERS: Record<string, Provider> = {
  'carto-dark-matter': DARK_MATTER,
  'carto-dark-matter-nolabels': provider('CARTO Dark Matter (No Labels)', 'CartoDB.DarkMatterNoLabels'),
  'carto-voyager': provider('CARTO Voyager', 'CartoDB.Voyager'),
  'carto-voyager-nolabels': provider('CARTO Voyager (No Labels)', 'CartoDB.VoyagerNoLabels'),
  'carto-positron': provider('CARTO Positron', 'CartoDB.Positron'),
  'carto-positron-nolabels': provider('CARTO Positron (No Labels)', 'CartoDB.PositronNoLabels'),
  'ofm-liberty': provider('OpenFreeMap Liberty (OSM fallback)', 'OpenStreetMap'),
  'ofm-bright': provider('OpenFreeMap Bright (OSM fallback)', 'OpenStreetMap'),
  'ofm-positron': provider('OpenFreeMap Positron (CARTO fallback)', 'CartoDB.Positron'),
  'osm-standard': provider('OpenStreetMap', 'OpenStreetMap'),
  'osm-topo': provider('OpenTopoMap', 'OpenTopoMap'),
  'esri-satellite': provider('ESRI World Imagery', 'Esri.WorldImagery'),
  'esri-streets': provider('ESRI World Street Map', 'Esri.WorldStreetMap'),
  'esri-topo': provider('ESRI World Topo Map', 'Esri.WorldTopoMap'),
  'esri-gray': provider('ESRI Light Gray Canvas', 'Esri.WorldGrayCanvas'),
  none: { maptiles: null, leaflet: null, label: 'No Basemap' },
  'mapbox-streets': provider('Mapbox Streets (OpenStreetMap fallback)', 'OpenStreetMap'),
  'mapbox-outdoors': provider('Mapbox Outdoors (OpenTopoMap fallback)', 'OpenTopoMap'),
  'mapbox-light': provider('Mapbox Light (CARTO Positron fallback)', 'CartoDB.Positron'),
  'mapbox-dark': provider('Mapbox Dark (CARTO Dark Matter fallback)', 'CartoDB.DarkMatter'),
  'mapbox-satellite': provider('Mapbox Satellite (ESRI fallback)', 'Esri.WorldImagery'),
  'mapbox-satellite-streets': provider('Mapbox Satellite Streets (ESRI fallback)', 'Esri.WorldImagery'),
  'mapbox-nav-day': provider('Mapbox Navigation Day (OSM fallback)', 'OpenStreetMap'),
  'mapbox-nav-night': provider('Mapbox Navigation Night (CARTO fallback)', 'CartoDB.DarkMatter'),
  'maptiler-streets': provider('MapTiler Streets (OSM fallback)', 'OpenStreetMap'),
  'maptiler-satellite': provider('MapTiler Satellite (ESRI fallback)', 'Esri.WorldImagery'),
  'maptiler-outdoor': provider('MapTiler Outdoor (OpenTopoMap fallback)', 'OpenTopoMap'),
  'maptiler-basic': provider('MapTiler Basic (CARTO fallback)', 'CartoDB.Positron'),
  'maptiler-dataviz': provider('MapTiler Dataviz (CARTO fallback)', 'CartoDB.DarkMatter'),
  'maptiler-topo': provider('MapTiler Topo (OpenTopoMap fallback)', 'OpenTopoMap'),
  'maptiler-bright': provider('MapTiler Bright (CARTO Voyager fallback)', 'CartoDB.Voyager'),
  'maptiler-dark': provider('MapTiler Dark Matter (CARTO fallback)', 'CartoDB.DarkMatter'),
  'stadia-smooth': provider('Stadia Alidade Smooth', 'CartoDB.Positron', 'Stadia.AlidadeSmooth'),
  'stadia-smooth-dark': provider('Stadia Alidade Smooth Dark', 'CartoDB.DarkMatter', 'Stadia.AlidadeSmoothDark'),
  'stadia-satellite': provider('Stadia Alidade Satellite', 'Esri.WorldImagery', 'Stadia.AlidadeSatellite'),
  'stadia-osm-bright': provider('Stadia OSM Bright', 'OpenStreetMap', 'Stadia.OSMBright'),
  'stadia-outdoors': provider('Stadia Outdoors', 'OpenTopoMap', 'Stadia.Outdoors'),
  'stadia-stamen-terrain': provider('Stamen Terrain', 'OpenTopoMap', 'Stadia.StamenTerrain'),
  'stadia-stamen-toner': provider('Stamen Toner', 'CartoDB.Positron', 'Stadia.StamenToner'),
  'stadia-stamen-watercolor': provider(
    'Stamen Watercolor (approximate fallback)',
    'CartoDB.Positron',
    'Stadia.StamenWatercolor',
  ),
}

/**
 * The `hasOwn` check keeps ids such as 'constructor' from finding what plain objects inherit. An
 * unknown id gets CARTO Dark Matter, whereas 'none' finds its own entry: an object is truthy even
 * with both names null, so it isn't replaced by the fallback.
 */
export const getProviderInfo = (basemapId: string) =>
  (Object.hasOwn(BASEMAP_PROVIDERS, basemapId) && BASEMAP_PROVIDERS[basemapId]) || DARK_MATTER

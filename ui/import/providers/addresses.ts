/** Every outside address that the providers know. The first server of a provider is chosen when its browser opens. */
import type { ApiServer } from '../web/contract'

/**
 * All three arguments are strings, so the compiler can't notice when two of them change places.
 * The address goes in without a closing slash, because code such as `listServices` appends
 * `/${folder}` to it.
 */
const server = (id: string, label: string, baseUrl: string): ApiServer => ({ id, label, baseUrl })

/**
 * A constant, like the next one, because both servers stand in two lists below. `erddap-grid`
 * starts with `COASTWATCH` and `erddap` with `NCEI`, so the two browsers open on different servers
 * although the lists share the same objects.
 */
const NCEI = server('ncei', 'NOAA NCEI', 'https://www.ncei.noaa.gov/erddap')
const COASTWATCH = server('coastwatch', 'NOAA CoastWatch West Coast', 'https://coastwatch.pfeg.noaa.gov/erddap')

/**
 * The `sdmx` list below holds this same object and `EUROSTAT` too, so a module that imports one of
 * them meets the very entry of the list, and its address is written in one place.
 */
export const ECB = server('ecb', 'European Central Bank', 'https://data-api.ecb.europa.eu/service')
export const EUROSTAT = server('estat', 'Eurostat', 'https://ec.europa.eu/eurostat/api/dissemination/sdmx/2.1')

/** The catalogue that all Socrata portals share. */
export const SOCRATA_DISCOVERY = 'https://api.us.socrata.com'

/**
 * Each key names the provider that takes the list, as `BUILTIN_SERVERS.ckan` does in the CKAN
 * provider. Without a type annotation TypeScript infers the exact keys, so a misspelt one fails to
 * compile where it is read. The order within a list is behaviour: with `canada` above `cnra`, the
 * CKAN browser would open on another portal.
 */
export const BUILTIN_SERVERS = {
  ckan: [
    server('cnra', 'California Natural Resources (CNRA)', 'https://data.cnra.ca.gov'),
    server('canada', 'Open Canada', 'https://open.canada.ca/data/en'),
  ],
  socrata: [
    server('nyc', 'NYC Open Data', 'https://data.cityofnewyork.us'),
    server('chicago', 'Chicago Data Portal', 'https://data.cityofchicago.org'),
    server('wa', 'Washington State', 'https://data.wa.gov'),
    server('cdc', 'CDC Data', 'https://data.cdc.gov'),
  ],
  esri: [
    server('sample6', 'ArcGIS Sample Server 6', 'https://sampleserver6.arcgisonline.com/arcgis/rest/services'),
    server(
      'livingatlas',
      'Esri Living Atlas (sampleserver5)',
      'https://sampleserver5.arcgisonline.com/arcgis/rest/services',
    ),
  ],
  ogcapi: [
    server('pygeoapi', 'pygeoapi demo', 'https://demo.pygeoapi.io/master'),
    server('ldproxy', 'ldproxy demo (vineyards)', 'https://demo.ldproxy.net/vineyards'),
  ],
  wfs: [server('mapserver', 'MapServer demo', 'https://demo.mapserver.org/cgi-bin/wfs')],
  macrostrat: [server('macrostrat', 'macrostrat.org', 'https://macrostrat.org/api/v2')],
  'esri-image': [
    server(
      'usgs3dep',
      'USGS National Map — Elevation (3DEP)',
      'https://elevation.nationalmap.gov/arcgis/rest/services',
    ),
    server('usdanaip', 'USDA NAIP Aerial Imagery', 'https://gis.apfo.usda.gov/arcgis/rest/services'),
  ],
  wcs: [
    server('emodnet', 'EMODnet Bathymetry', 'https://ows.emodnet-bathymetry.eu/wcs'),
    server('dlr-elevation', 'DLR EOC Elevation (SRTM X-SAR)', 'https://geoservice.dlr.de/eoc/elevation/wcs'),
  ],
  wms: [
    server('nasa-gibs', 'NASA GIBS (EPSG:4326, best)', 'https://gibs.earthdata.nasa.gov/wms/epsg4326/best/wms.cgi'),
    server('terrestris-osm', 'terrestris OSM / SRTM', 'https://ows.terrestris.de/osm/service'),
  ],
  stac: [
    server('earthsearch', 'Earth Search (Element 84)', 'https://earth-search.aws.element84.com/v1'),
    server('planetary', 'Microsoft Planetary Computer', 'https://planetarycomputer.microsoft.com/api/stac/v1'),
  ],
  'erddap-grid': [COASTWATCH, NCEI],
  erddap: [NCEI, server('ioos', 'IOOS Sensors', 'https://erddap.sensors.ioos.us/erddap'), COASTWATCH],
  sdmx: [ECB, server('oecd', 'OECD', 'https://sdmx.oecd.org/public/rest'), EUROSTAT],
  odata: [
    server('northwind', 'Northwind (demo)', 'https://services.odata.org/V4/Northwind/Northwind.svc'),
    server('trippin', 'TripPin (demo)', 'https://services.odata.org/TripPinRESTierService'),
  ],
}

/*
 * Describes the OpenStreetMap and ArcGIS sources. The map datasets build one pipeline, from area
 * to feature filter to download, and differ in the key and tag they filter by. The download is a
 * list of layers split by geometry, so each dataset also names the layer to open as its table.
 * ArcGIS returns its layer directly and needs only an address and an optional filter.
 */
import { rVector } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { type DataSource, dataset, optionalStr, required, select, shortCall, text, type Value } from './definition'

const OSMDATA = { name: 'osmdata' }
const ESRI2SF = { name: 'esri2sf' }

const ANY_ROAD = '(all)'
/**
 * The string is split at spaces, so no entry, the one for all roads included, may contain a space.
 */
const ROAD_TYPES = `${ANY_ROAD} motorway trunk primary secondary tertiary residential path footway cycleway`.split(' ')
const AMENITIES = 'restaurant school hospital park library cafe bank pharmacy fuel bus_station parking'.split(' ')

const area = (initial: string) => required(text('bbox', 'Bounding Box or Place Name', initial))

/** The package looks every text up as a place, so a box must reach it as numbers. */
function rArea(typed: string): string {
  // "-79.6, 43.6, -79.1, 43.9" gives four numeric pieces and is written as a vector; "Toronto,
  // Canada" gives two and stays a string. Without the trim, a leading space would add an empty
  // piece and a box would no longer count as four.
  const pieces = typed.trim().split(/[\s,]+/)
  // Signs and forms such as "43." or ".5" pass, exponents do not. Since the pieces go into the
  // script unquoted, this test is also what keeps other text from becoming code.
  const isBox = pieces.length === 4 && pieces.every((piece) => /^[-+]?(\d+\.?\d*|\.\d+)$/.test(piece))
  return isBox ? rVector(pieces) : rStr(typed)
}

/**
 * Without a tag the filter names only the key, which matches any feature that has it: "building"
 * alone finds buildings of every type.
 */
function osmCall(value: Value, key: string, tag?: string): string {
  const feature = shortCall('add_osm_feature', { key: rStr(key), value: optionalStr(tag) })
  return [`opq(bbox = ${rArea(value('bbox'))})`, feature, 'osmdata_sf()'].join(' |>\n  ')
}

export const GEOSPATIAL_SOURCES: readonly DataSource[] = [
  {
    id: 'osm',
    label: 'OpenStreetMap Overpass',
    category: 'Geospatial',
    description: 'Download any OpenStreetMap feature — roads, buildings, amenities, land use, and more',
    rPackage: 'osmdata',
    datasets: [
      dataset(OSMDATA, {
        id: 'osm_roads',
        label: 'Roads & Streets',
        description: 'Road network features for any bounding box or named area',
        params: [area('Toronto, Canada'), select('highway', 'Road Type', ROAD_TYPES, 'primary')],
        // "(all)" is the form's own word and no OpenStreetMap value, so it must be turned into a
        // missing tag.
        call: (value) => osmCall(value, 'highway', value('highway') === ANY_ROAD ? undefined : value('highway')),
        tablePart: () => '$osm_lines',
      }),
      dataset(OSMDATA, {
        id: 'osm_buildings',
        label: 'Buildings',
        description: 'Building footprints for any bounding box or named area',
        params: [area('Vancouver, Canada')],
        call: (value) => osmCall(value, 'building'),
        tablePart: () => '$osm_polygons',
      }),
      dataset(OSMDATA, {
        id: 'osm_pois',
        label: 'Points of Interest',
        description: 'Amenity features (restaurants, schools, hospitals, parks, etc.)',
        params: [area('Chicago, Illinois'), select('amenity', 'Amenity Type', AMENITIES, 'restaurant')],
        call: (value) => osmCall(value, 'amenity', value('amenity')),
        tablePart: () => '$osm_points',
      }),
      dataset(OSMDATA, {
        id: 'osm_water',
        label: 'Water Bodies',
        description: 'Rivers, lakes, coastlines, and other water features',
        params: [area('Minnesota'), select('waterType', 'Feature Type', ['water', 'waterway', 'coastline'], 'water')],
        // "waterway" is a key of its own in OpenStreetMap, whereas "water" and "coastline" are
        // values of the key "natural".
        call: (value) =>
          value('waterType') === 'waterway'
            ? osmCall(value, 'waterway')
            : osmCall(value, 'natural', value('waterType')),
        // Has to follow the same choice as the call: lakes are areas, while waterways and
        // coastlines are lines.
        tablePart: (value) => (value('waterType') === 'water' ? '$osm_polygons' : '$osm_lines'),
      }),
    ],
  },
  {
    id: 'arcgis',
    label: 'ArcGIS REST Services',
    category: 'Geospatial',
    description: 'Load a feature layer from any ArcGIS REST endpoint (ArcGIS Online, ArcGIS Server, etc.)',
    rPackage: 'esri2sf',
    datasets: [
      dataset(ESRI2SF, {
        id: 'arcgis_layer',
        label: 'Feature Layer',
        description: 'Specify a full ArcGIS REST FeatureServer or MapServer layer URL',
        params: [
          required(text('url', 'Layer URL', '', 'https://services.arcgis.com/.../FeatureServer/0')),
          text('where', 'WHERE clause (optional)', '', '1=1'),
        ],
        // An empty filter adds nothing, and the package's default applies. With "POP > 5" the call
        // ends in , where = "POP > 5".
        call: (value) => `esri2sf(${rStr(value('url'))}${value('where') && `, where = ${rStr(value('where'))}`})`,
      }),
    ],
  },
]

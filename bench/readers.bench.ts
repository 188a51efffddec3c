/** The readers of features against GDAL alone: 20,000 polygons, in pages of 1,000. */
import { join } from 'node:path'
import { test } from 'vitest'
import { scratchFolder } from '../tests/support/scratch'
import { serve } from '../tests/support/web-server'
import { rStr } from '../ui/core/r/code'
import { report } from './figure'
import { startServer } from './server'

const PAGES = 20
const PAGE_SIZE = 1000
const CORNERS = 24

/**
 * Parcels lie on a grid of 200 columns: id 201 gets column 1 and row 1. Each is a ring of radius 1
 * around its place, and dividing by 300 keeps all 20,000 within one degree of the origin.
 */
function parcel(id: number) {
  // One point more than there are corners closes the ring. The remainder turns corner 24 into
  // corner 0, so the last point equals the first exactly, which the rounding of a full turn would
  // not give.
  const ring = Array.from({ length: CORNERS + 1 }, (_, corner) => {
    const angle = (-2 * Math.PI * (corner % CORNERS)) / CORNERS
    return [(id % 200) + Math.cos(angle), Math.floor(id / 200) + Math.sin(angle)].map((unit) => unit / 300)
  })
  return { ring, values: { OBJECTID: id, NAME: `Parcel ${id}`, AREA: id / 7, SEEN: 1_600_000_000_000 + id } }
}

const parcels = (page: number) => Array.from({ length: PAGE_SIZE }, (_, row) => parcel(page * PAGE_SIZE + row))

const geoFeatures = (page: number) =>
  parcels(page).map(({ ring, values }) => ({
    type: 'Feature',
    properties: values,
    geometry: { type: 'Polygon', coordinates: [ring] },
  }))

const FIELDS = { OBJECTID: 'OID', NAME: 'String', AREA: 'Double', SEEN: 'Date' }

const FORMATS: Record<string, (page: number) => object> = {
  // A page links to the next by its offset: page 0 names ?resultOffset=1000, and the last, page
  // 19, has no link.
  geo: (page) => ({
    type: 'FeatureCollection',
    features: geoFeatures(page),
    links: page + 1 < PAGES ? [{ rel: 'next', href: `?resultOffset=${(page + 1) * PAGE_SIZE}` }] : [],
  }),
  esri: (page) => ({
    geometryType: 'esriGeometryPolygon',
    spatialReference: { wkid: 4326 },
    fields: Object.entries(FIELDS).map(([name, type]) => ({ name, type: `esriFieldType${type}` })),
    features: parcels(page).map(({ ring, values }) => ({ attributes: values, geometry: { rings: [ring] } })),
    exceededTransferLimit: page + 1 < PAGES,
  }),
}

test('readers of features', async () => {
  const files: Record<string, string> = {}
  for (const [format, write] of Object.entries(FORMATS)) {
    // Pages are turned to text before the server starts, so a request costs it little more than a
    // lookup.
    for (let page = 0; page < PAGES; page++) files[`${format}/${page}.json`] = JSON.stringify(write(page))
  }
  // A WFS sends all in one reply.
  const features = Array.from({ length: PAGES }, (_, page) => geoFeatures(page)).flat()
  files['whole/0.json'] = JSON.stringify({ type: 'FeatureCollection', features, numberMatched: features.length })
  const folder = scratchFolder(files)
  const origin = await serve((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', origin)
    // The offset picks the page: /geo?resultOffset=3000 gives geo/3.json. Without one,
    // Number(null) is 0 and the first page is sent, which is the only one that whole has.
    response.end(files[`${pathname.slice(1)}/${Number(searchParams.get('resultOffset')) / PAGE_SIZE}.json`])
  })
  const rows = PAGES * PAGE_SIZE
  const readers = [
    ['ArcGIS', 'esri', `tervik_read_arcgis("${origin}/esri", max_records = ${rows})`],
    ['OGC API', 'geo', `tervik_read_ogcapi("${origin}/geo", ${rows})`],
    ['STAC', 'geo', `tervik_read_stac("${origin}/geo", "{}", ${rows}, ${PAGE_SIZE})`],
    ['WFS', 'whole', `tervik_read_wfs("${origin}/whole")`],
  ] as const

  const server = await startServer()
  try {
    // Loading these takes time that would otherwise fall on the first reader timed.
    await server.run('invisible(lapply(c("sf", "httr2"), loadNamespace))')
    for (const [name, format, call] of readers) {
      const pages = `list.files(${rStr(join(folder, format))}, full.names = TRUE)`
      const bare = await server.timeInR(`lapply(${pages}, sf::st_read, quiet = TRUE)`, 3)
      // The count of rows is checked inside the timed code, so a reader that stops before 20,000
      // rows fails instead of looking quick.
      const whole = await server.timeInR(`stopifnot(nrow(${call}) == ${rows})`, 3)
      const detail = `${whole.toFixed(0)} ms against ${bare.toFixed(0)} ms`
      report({
        name: `20,000 polygons from ${name}, against st_read`,
        value: whole / bare,
        limit: 3,
        unit: 'times',
        detail,
      })
    }
  } finally {
    await server.stop()
  }
})

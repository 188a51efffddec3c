/** The real MapServer as the judge of WFS, WMS, WCS and OGC API. Each server lasts for one test. */
import { execFile } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { rStr } from '../../ui/core/r/code'
import { runR } from './r'
import { scratchFolder } from './scratch'
import { serve } from './web-server'

export type MapService = {
  /** The endpoint of WFS, WMS and WCS. */
  url: string
  /** The landing page of OGC API. */
  ogcApi: string
  /** The file that is served, for R to compare with. */
  file: string
  /** Path and query of every request so far. */
  requests: string[]
  /** While set, every connection is cut. */
  down: boolean
}

type MapOptions = {
  epsg?: number
  /** Entries of the map's metadata, such as `wfs_maxfeatures` or `oga_max_limit`. */
  metadata?: Record<string, string>
}

type CountyOptions = MapOptions & { change?: string; color?: number[] }

/** sf's counties of North Carolina as the layer "counties", red by default. `change` is R code that may alter `nc`. */
export function serveCounties({
  change = '',
  color = [255, 0, 0],
  ...options
}: CountyOptions = {}): Promise<MapService> {
  const { epsg = 4326 } = options
  return serveMap(options, 'counties.geojson', {
    write: `nc <- sf::st_transform(sf::st_read(system.file("shape/nc.shp", package = "sf"), quiet = TRUE), ${epsg})
      ${change}
      sf::st_write(nc, file, quiet = TRUE)
      cat(sf::st_bbox(nc))`,
    // From a GeoPackage MapServer ignores `offset`.
    body: (file) => `
      OUTPUTFORMAT NAME "geojson" DRIVER "OGR/GEOJSON" MIMETYPE "application/json; subtype=geojson"
        FORMATOPTION "STORAGE=stream" FORMATOPTION "FORM=SIMPLE" END
      LAYER NAME "counties" TYPE POLYGON STATUS ON CONNECTIONTYPE OGR CONNECTION "${file}" TEMPLATE "x"
        PROJECTION "init=epsg:${epsg}" END
        METADATA "ows_title" "Counties" "gml_include_items" "all" "gml_types" "auto" "gml_featureid" "FIPS" END
        CLASS STYLE COLOR ${color.join(' ')} END END
      END`,
  })
}

/** terra's elevation of Luxembourg as the coverage "elev", at most 1000 pixels a side for each request. */
export function serveElevation(options: MapOptions = {}): Promise<MapService> {
  const { epsg = 4326 } = options
  return serveMap(options, 'elev.tif', {
    write: `elev <- system.file("ex/elev.tif", package = "terra")
      if (${epsg} == 4326) stopifnot(file.copy(elev, file)) else sf::gdal_utils("warp", elev, file, c("-t_srs", "EPSG:${epsg}"))
      # A coverage has the extent of its file, whatever the map's.
      cat(-180, -90, 180, 90)`,
    body: (file) => `
      MAXSIZE 1000
      OUTPUTFORMAT NAME "tiff" DRIVER "GDAL/GTiff" MIMETYPE "image/tiff" IMAGEMODE INT16 EXTENSION "tif"
        FORMATOPTION "NULLVALUE=-32768" END
      LAYER NAME "elev" TYPE RASTER STATUS ON DATA "${file}"
        PROJECTION "init=epsg:${epsg}" END
        METADATA "ows_title" "Elevation" "wcs_rangeset_nullvalue" "-32768" END
      END`,
  })
}

/** `write` is R code that writes `file` and prints its extent; `body` is the map's own part of the map file. */
type Content = { write: string; body: (file: string) => string }

const written = new Map<string, { bytes: Buffer; extent: string }>()

/** R takes seconds to write a file, so the same code runs only once. Gives the extent. */
async function writeOnce(file: string, code: string): Promise<string> {
  const known = written.get(code)
  if (known) writeFileSync(file, known.bytes)
  const extent = known?.extent ?? (await runR(`file <- ${rStr(file)}\n${code}`))
  written.set(code, { bytes: readFileSync(file), extent })
  return extent
}

async function serveMap({ epsg = 4326, metadata }: MapOptions, name: string, content: Content): Promise<MapService> {
  const folder = scratchFolder()
  const file = join(folder, name)
  const mapFile = join(folder, 'test.map')
  const configFile = join(folder, 'mapserver.conf')
  const extent = await writeOnce(file, content.write)

  const origin = await serve((request, response) => {
    if (service.down) return void response.destroy()
    service.requests.push(request.url ?? '')
    const [, path = '', query = ''] = /^([^?]*)\??(.*)$/.exec(request.url ?? '') ?? []
    const route = path.startsWith('/test/ogcapi') ? { PATH_INFO: path } : { MS_MAPFILE: mapFile }
    runCgi({ ...route, REQUEST_METHOD: 'GET', QUERY_STRING: query, MAPSERVER_CONFIG_FILE: configFile }, response)
  })
  const service: MapService = { url: `${origin}/ows`, ogcApi: `${origin}/test/ogcapi`, file, requests: [], down: false }

  const entries = Object.entries({
    ows_title: 'Test map',
    ows_enable_request: '*',
    ows_onlineresource: `${service.url}?`,
    ows_srs: [...new Set([`EPSG:${epsg}`, 'EPSG:4326'])].join(' '),
    wfs_getfeature_formatlist: 'geojson',
    oga_onlineresource: service.ogcApi,
    ...metadata,
  })
  writeFileSync(configFile, `CONFIG ENV MS_MAP_PATTERN "." END MAPS test "${mapFile}" END END`)
  writeFileSync(
    mapFile,
    `MAP NAME "test" EXTENT ${extent} SIZE 400 300 PROJECTION "init=epsg:${epsg}" END
      WEB METADATA ${entries.map(([key, value]) => `"${key}" "${value}"`).join(' ')} END END
      ${content.body(file)}
    END`,
  )
  return service
}

/** mapserv prints headers, `Status` among them, a blank line and the body. */
function runCgi(env: NodeJS.ProcessEnv, response: ServerResponse): void {
  const options = { env: { ...process.env, ...env }, encoding: 'buffer', maxBuffer: 2 ** 28 } as const
  execFile('mapserv', options, (error, output) => {
    const gap = output.indexOf('\r\n\r\n')
    if (gap < 0) return void response.writeHead(500).end(`mapserv gave no reply: ${error?.message}`)
    const head = output.subarray(0, gap).toString()
    const header = (name: string) => new RegExp(`^${name}: *([^\r\n]*)`, 'im').exec(head)?.[1]
    response.writeHead(Number.parseInt(header('Status') ?? '200', 10), {
      'Content-Type': header('Content-Type') ?? 'text/plain',
    })
    response.end(output.subarray(gap + 4))
  })
}

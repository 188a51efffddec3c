/** Files from servers that name a local file, for GDAL to send along. Plain GDAL falls for each; the readers must not. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { rClient } from '@/core/r/client'
import { runR } from '../../../tests/support/r'
import { LIBRARIES, runReaders } from '../../../tests/support/readers'
import { scratchFolder } from '../../../tests/support/scratch'
import { ok, r, startSessionServer } from '../../../tests/support/session-server'
import { serve } from '../../../tests/support/web-server'
import { zip } from '../../../tests/support/zip'
import { buildManualCode } from '../connector/manual-code'
import { DEFAULT_QUERY } from '../web/query'
import { buildCkanResourceDownloadCode } from './ckan-code'
import { macrostratProvider } from './macrostrat'

const SECRET = 'X-Secret: 4711'

/** In a payload it stands for "bare" or "read", so that GDAL can't remember an address of the other one's. */
const WHO = 'WHO_'

const escaped = (text: string) => text.replaceAll('&', '&amp;')

/** Rasters whose metadata name a file, made by putting a domain into the name of a plain item. */
async function poisonedTiffs(folder: string, items: [file: string, key: string, domain: string, value: string][]) {
  const rows = items.map(([file, key, domain, value]) => {
    const wanted = `${key}" domain="${domain}`
    return `poison("${file}.tif", "${key.padEnd(wanted.length, '_')}", '${wanted}', "${value}")`
  })
  await runR(
    `poison <- function(file, plain, wanted, value) {
      elev <- system.file("ex/elev.tif", package = "terra")
      sf::gdal_utils("translate", elev, file, c("-mo", paste0(plain, "=", value), "-outsize", "300%", "300%"))
      bytes <- readBin(file, "raw", file.size(file))
      bytes[grepRaw(plain, bytes, fixed = TRUE) + seq_len(nchar(wanted)) - 1L] <- charToRaw(wanted)
      writeBin(bytes, file)
    }
    ${rows.join('\n')}`,
    { cwd: folder },
  )
  return Object.fromEntries(items.map(([file]) => [`${file}.tif`, readFileSync(join(folder, `${file}.tif`))]))
}

/** A GeoPackage whose one layer is a text file of this machine, read by SpatiaLite. SQL could send it on. */
async function poisonedGeoPackage(folder: string) {
  await runR(
    `table <- stats::setNames(data.frame(1), strrep("x", 200))
    sf::st_write(table, "a.gpkg", "a", quiet = TRUE, dataset_options = "ADD_GPKG_OGR_CONTENTS=NO")
    bytes <- readBin("a.gpkg", "raw", file.size("a.gpkg"))
    # In place of the statement that made the table.
    sql <- "CREATE VIRTUAL TABLE a USING VirtualText('${folder}/note', 'UTF-8', 0)--"
    bytes[grepRaw('CREATE TABLE "a', bytes) + seq_len(nchar(sql)) - 1L] <- charToRaw(sql)
    writeBin(bytes, "a.gpkg")`,
    { cwd: folder },
  )
  return readFileSync(join(folder, 'a.gpkg'))
}

const esriPoint = (wkt: string) =>
  JSON.stringify({
    geometryType: 'esriGeometryPoint',
    spatialReference: { wkt },
    fields: [{ name: 'a', type: 'esriFieldTypeInteger' }],
    features: [{ attributes: { a: 1 }, geometry: { x: 1, y: 2 } }],
  })

async function serveTraps() {
  const folder = scratchFolder({ secret: SECRET, note: '4711' })
  const sent: string[] = []
  const origin = await serve((request, response) => {
    const [, who = '', name = ''] = /^\/(\w+)\/([^?]*)/.exec(request.url ?? '') ?? []
    // Beside a raster GDAL looks for overviews, masks and metadata, all of which can name files.
    const isSideFile = who === 'read' && /\.tif\??\./.test(request.url ?? '')
    if (isSideFile || JSON.stringify([request.url, request.headers]).includes('4711'))
      sent.push(`${who} ${name.replace(/\..*/, '')}`)
    const isDescription = /request=DescribeCoverage/.test(request.url ?? '')
    // Newer terra looks here for a raster's labels, even beside an address with a query.
    const isLabels = /\.vat\.dbf$/.test(request.url ?? '')
    const found = files[isDescription ? 'coverage' : isLabels ? 'labels' : name]
    if (found === undefined) return void response.writeHead(404).end()
    const body = Buffer.from(Buffer.from(found).toString('latin1').replaceAll(WHO, who), 'latin1')
    const [, from, to] = /^bytes=(\d+)-(\d*)/.exec(request.headers.range ?? '') ?? []
    if (from === undefined) return void response.end(request.method === 'HEAD' ? '' : body)
    const part = body.subarray(Number(from), to ? Number(to) + 1 : undefined)
    const range = `bytes ${from}-${Number(from) + part.length - 1}/${body.length}`
    response.writeHead(206, { 'Content-Range': range }).end(part)
  })
  const trap = (name: string) => `/vsicurl?header_file=${join(folder, 'secret')}&url=${origin}/${WHO}/${name}`
  const vrt = (name: string) => `<VRTDataset rasterXSize="9" rasterYSize="9"><SRS>EPSG:4326</SRS>
    <GeoTransform>5,1,0,50,0,-1</GeoTransform><VRTRasterBand dataType="Byte" band="1"><SimpleSource>
    <SourceFilename>${escaped(trap(name))}</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>`
  const tableVrt = (name: string) => `<OGRVRTDataSource><OGRVRTLayer name="a">
    <SrcDataSource>${escaped(trap(name))}</SrcDataSource></OGRVRTLayer></OGRVRTDataSource>`
  const ogrVrt = tableVrt('table')
  const linked = `{"type":"FeatureCollection","crs":{"type":"link","properties":{"href":"${origin}/${WHO}/crs"}},
    "features":[{"type":"Feature","properties":{"a":1},"geometry":{"type":"Point","coordinates":[1,2]}}]}`
  const assets = ['vrt', 'overview.tif', 'parts.tif', 'beside.tif'].map((name) => `${origin}/read/${name}`)
  assets.push(trap('asset').replace(WHO, 'read'), trap('asset').replace('/vsicurl?', 'HTTP://x&').replace(WHO, 'read'))
  const extent = { xmin: 5, ymin: 49, xmax: 7, ymax: 50, spatialReference: { wkid: 4326 } }
  const tiffs = await poisonedTiffs(folder, [
    ['overview', 'OVERVIEW_FILE', 'OVERVIEWS', trap('overview')],
    ['parts', 'SUBDATASET_1_NAME', 'SUBDATASETS', trap('part')],
    ['beside', 'A', 'B', ''],
    ['lower', 'OVERVIEW_FILE', 'overviews', trap('lower')],
    ['titles', 'SUBDATASET_1_DESC', 'SUBDATASETS', 'x'],
  ])
  const files: Record<string, string | Buffer> = {
    ...tiffs,
    vrt: vrt('source'),
    // To GDAL it is a VRT all the same.
    jpeg: Buffer.from(`\xff\xd8\xff\xfeAA${vrt('picture')}\0`, 'latin1'),
    'beside.tif.ovr': vrt('ovr'),
    labels: tableVrt('labels'),
    table: ogrVrt,
    'table.geojson': ogrVrt,
    'table.zip': await zip({ 'a.shp': ogrVrt.replaceAll(WHO, 'read') }),
    'crs.json': linked,
    columns: linked,
    crs: trap('definition'),
    'arc.gml': `<f:FeatureCollection xmlns:f="http://ogr.maptools.org/" xmlns:gml="http://www.opengis.net/gml"><gml:featureMember>
      <f:a><f:g><gml:Curve srsName="${escaped(trap('arc'))}"><gml:segments><gml:ArcByCenterPoint><gml:pos>1 2</gml:pos>
      <gml:radius uom="m">3</gml:radius><gml:startAngle uom="deg">1</gml:startAngle><gml:endAngle uom="deg">9</gml:endAngle>
      </gml:ArcByCenterPoint></gml:segments></gml:Curve></f:g></f:a></gml:featureMember></f:FeatureCollection>`,
    // GDAL asks for the schema of what looks like a reply of a WFS.
    'wfs.gml': `<wfs:FeatureCollection xmlns:wfs="http://www.opengis.net/wfs" xmlns:f="http://f" xmlns:gml="http://www.opengis.net/gml"
      xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
      xsi:schemaLocation="http://f ${origin}/${WHO}/schema?SERVICE=WFS&amp;VERSION=1.1.0&amp;REQUEST=DescribeFeatureType&amp;TYPENAME=f:a">
      <gml:featureMember><f:a><f:b>1</f:b></f:a></gml:featureMember></wfs:FeatureCollection>`,
    schema: `<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema"><xs:include schemaLocation="${escaped(trap('include'))}"/></xs:schema>`,
    'sql.gpkg': await poisonedGeoPackage(folder),
    // The comment makes some versions of GDAL take another parser, which follows entities.
    'entity.gml': `<?xml version="1.0"?><!-- encoding="windows-1251" --><!DOCTYPE a SYSTEM "${origin}/${WHO}/dtd">
      <f:FeatureCollection xmlns:f="http://ogr.maptools.org/" xmlns:gml="http://www.opengis.net/gml"><gml:featureMember>
      <f:a><f:b>&e;</f:b></f:a></gml:featureMember></f:FeatureCollection>`,
    dtd: `<!ENTITY % note SYSTEM "file://${folder}/note">
      <!ENTITY % all "<!ENTITY e SYSTEM '${origin}/${WHO}/entity?%note;'>">%all;\n`,
    esri: esriPoint(trap('wkt')),
    named: esriPoint(
      `GEOGCS["${trap('name')}",DATUM["D",SPHEROID["S",6378137,298]],PRIMEM["P",0],UNIT["Degree",0.0174]]`,
    ),
    'image/exportImage': tiffs['parts.tif'] ?? '',
    image: JSON.stringify({ name: 'a', extent }),
    coverage:
      '<a srsName="EPSG:4326" axisLabels="x y"><lowerCorner>5 49</lowerCorner><upperCorner>7 50</upperCorner></a>',
    'info/a/index.json': JSON.stringify({
      table: {
        columnNames: ['Row Type', 'Variable Name', 'Attribute Name', 'Data Type', 'Value'],
        rows: [
          ['dimension', 'latitude', '', 'double', 'averageSpacing=1'],
          ['dimension', 'longitude', '', 'double', 'averageSpacing=1'],
          ['variable', 'v', '', 'int', ''],
        ],
      },
    }),
    'griddap/a.esriAscii': `ncols 9\nnrows 9\nxllcorner 0\nyllcorner 0\ncellsize 1\n${vrt('grid')}`,
    search: JSON.stringify({
      features: assets.map((href, id) => ({
        type: 'Feature',
        id,
        properties: {},
        geometry: null,
        assets: { a: { href } },
      })),
    }),
  }
  return { origin, trap, sent }
}

test.each(LIBRARIES)(
  'no reader sends a local file to a server, in %s packages',
  { timeout: 240_000 },
  async (_, env) => {
    const { origin, trap, sent } = await serveTraps()
    const [bare, read] = [`${origin}/bare`, `${origin}/read`]
    const { gdal, sql } = await runReaders(
      {
        vrt: `dim(terra::values(terra::rast("/vsicurl/${bare}/vrt")))`,
        jpeg: `download.file("${bare}/jpeg", file <- tempfile(), quiet = TRUE); dim(terra::values(terra::rast(file)))`,
        overview: `terra::describe("/vsicurl/${bare}/overview.tif")`,
        // Current terra crashes over it.
        parts: `parallel::mccollect(parallel::mcparallel(terra::rast("/vsicurl/${bare}/parts.tif"))); NULL`,
        beside: `terra::describe("/vsicurl/${bare}/beside.tif")`,
        labels: `dim(terra::rast("/vsicurl/${bare}/beside.tif?"))`,
        table: `dim(sf::st_read("${bare}/table", quiet = TRUE))`,
        crs: `dim(sf::st_read("${bare}/crs.json", quiet = TRUE))`,
        arc: `dim(sf::st_read("${bare}/arc.gml", quiet = TRUE))`,
        schema: `dim(sf::st_read("${bare}/wfs.gml", quiet = TRUE))`,
        sql: `toString(sf::st_read("${bare}/sql.gpkg", quiet = TRUE))`,
        entity: `dim(sf::st_read("${bare}/entity.gml", quiet = TRUE))`,
        gdal: 'sf::sf_extSoftVersion()[["GDAL"]]',
        wkt: `is.na(sf::st_crs("${trap('own').replace(WHO, 'bare')}"))`,
      },
      env(),
    )
    const fallenFor = ['definition', 'include', 'overview', 'ovr', 'own', 'part', 'picture', 'source', 'table']
    // Not every version, nor what it is built with, follows these.
    if (String(gdal.value).startsWith('3.6')) fallenFor.push('arc', 'entity', ...(env() ? ['labels'] : []))
    expect(sql.value).toContain('4711')
    expect(sent).toEqual(expect.arrayContaining(fallenFor.map((name) => `bare ${name}`)))

    const resource = (path: string) =>
      buildCkanResourceDownloadCode(
        { id: '', name: '', url: `${read}/${path}`, format: '', datastoreActive: false },
        'x',
      )
    const manual = { authHeader: '', queryRows: [], recordLimit: 0, varName: 'x' }
    const box = 'c(5, 49, 7, 50), size = 9'
    const codes = {
      wms: `x <- tervik_read_wms("${read}/vrt", "a", ${box})`,
      wmsJpeg: `x <- tervik_read_wms("${read}/jpeg", "a", ${box})`,
      wmsTiff: `x <- tervik_read_wms("${read}/overview.tif", "a", ${box})`,
      wcs: `x <- tervik_read_wcs("${read}/overview.tif", "a", ${box})`,
      esri: `x <- tervik_read_esri_image("${read}/image", ${box})`,
      erddap: `x <- tervik_read_erddap_grid("${read}", "a", "v", ${box})`,
      stac: `x <- tervik_read_stac_rasters("${read}/search", "{}", "a", 9)`,
      cog: buildManualCode({ ...manual, url: `${read}/vrt`, format: 'geotiff' }),
      cogLower: buildManualCode({ ...manual, url: `${read}/lower.tif`, format: 'geotiff' }),
      cogTitles: buildManualCode({ ...manual, url: `${read}/titles.tif`, format: 'geotiff' }),
      geojson: buildManualCode({ ...manual, url: `${read}/crs.json`, format: 'geojson' }),
      macrostrat: macrostratProvider.buildCode({ dataset: 'columns' }, DEFAULT_QUERY, 'x', {
        baseUrl: read,
        apiKeys: {},
      }),
      ckanVrt: resource('table.geojson'),
      ckanArc: resource('arc.gml'),
      ckanSchema: resource('wfs.gml'),
      ckanSql: resource('sql.gpkg'),
      ckanEntity: resource('entity.gml'),
      ckanZip: resource('table.zip'),
      ogcapi: `x <- tervik_read_ogcapi("${read}/crs.json")`,
      arcgis: `x <- tervik_read_arcgis("${read}/esri")`,
      arcgisNamed: `x <- tervik_read_arcgis("${read}/named")`,
    }
    const server = await startSessionServer({ ...env() })
    onTestFinished(server.stop)
    // With so little memory, a saved raster is read from its server again.
    await r('Sys.sleep <- function(time) NULL; terra::terraOptions(memmin = 1e-9, memmax = 1e-6)')
    const file = join(server.folder, 'a.Tvik')
    await ok(rClient.dbCreate(file))
    const { handle } = await ok(rClient.dbOpen(file))
    const loaded: string[] = []
    for (const [name, code] of Object.entries(codes)) {
      const { success } = await rClient.execute(code)
      if (!success) continue
      loaded.push(name)
      await r('if (inherits(x, "SpatRaster")) stopifnot(handle_raster_register(list(name = "x"))$status == 200L)')
      await r('if (inherits(x, "SpatRaster")) .unpack_raster(.pack_raster(x))')
      await ok(rClient.dbImportObject(handle, 'x', name))
    }
    expect(sent.filter((name) => name.startsWith('read'))).toEqual([])
    // What names a file only for its CRS or schema, or beside itself, is read without it.
    expect(loaded).toEqual([
      'stac',
      'geojson',
      'macrostrat',
      'ckanArc',
      'ckanSchema',
      'ckanEntity',
      'ogcapi',
      'arcgis',
      'arcgisNamed',
    ])
    await expect(ok(rClient.execute(codes.ckanSql))).rejects.toThrow('computed by SpatiaLite')
  },
)

/** The readers of rasters against MapServer. The providers of WMS and WCS read XML, and so are tested in the window. */
import { beforeAll, expect, test } from 'vitest'
import { serveCounties, serveElevation } from '../../../tests/support/mapserver'
import { currentPackages } from '../../../tests/support/r'
import { fetchDirectly, LIBRARIES, runReaders } from '../../../tests/support/readers'
import { serve } from '../../../tests/support/web-server'
import { esriImageProvider as images } from './esri-image'

/**
 * Four minutes, in milliseconds. These tests start R and servers, for which Vitest's default of
 * five seconds is too short.
 */
const SLOW = { timeout: 240_000 }

beforeAll(fetchDirectly)

test.each(LIBRARIES)(
  'a picture of any format keeps its colours and its way up, in %s packages',
  SLOW,
  async (_, env) => {
    // The width of 2050 is just above the 2048 px that one request may ask for, hence two tiles.
    // The height follows from the box: 2050 × 0.3° / 4° = 153.75, so 154 px.
    const { url } = await serveCounties()
    // Two flat chunks across the northern border: a county in the south of each, then clear ground in the north.
    const picture = (format: string) => `
    x <- tervik_read_wms("${url}", "counties", c(-81, 36.4, -77, 36.7), 2050, "${format}")
    cells <- as.matrix(terra::extract(x, cbind(c(-80.7, -77.7, -79), c(36.45, 36.45, 36.65))))
    list(terra::has.RGB(x), round(cells[1:2, ] / 255), unname(cells[3, ncol(cells)]))`
    // The same area in four formats: the palette picture has to come out as full colours too, and
    // JPEG has no band for transparency.
    const outcomes = await runReaders(
      {
        png: picture('image/png'),
        palette: picture('image/png; mode=8bit'),
        tiff: picture('image/tiff'),
        jpeg: picture('image/jpeg'),
      },
      env(),
    )
    // `red` is the colour expected at both county points, one value per band from 0 to 1, so its
    // length is also the number of bands in the last message. The final 0 is the last band at the
    // northern point: alpha with four bands, blue with three.
    const seen = (red: number[]) => ({
      value: [true, [red, red], 0],
      said: [
        '[WMS] GetMap tile 1/2...',
        '[WMS] GetMap tile 2/2...',
        `[WMS] Imported 2050 x 154 px (${red.length} bands) of rendered imagery from counties`,
      ],
    })
    const clear = seen([1, 0, 0, 1])
    expect(outcomes).toEqual({ png: clear, palette: clear, tiff: clear, jpeg: seen([1, 0, 0]) })
  },
)

test('coverages are split and joined in current packages, and every refusal says why', SLOW, async () => {
  const { url } = await serveElevation()
  // Passes requests on to the real server but refuses each GetCoverage, so the reader gets a true
  // description and fails only at the data. The refusal has status 200, so it has to be recognised
  // by its body.
  const greedy = await serve(async (request, response) => {
    const refusal = '<ows:ExceptionText>Trying to read too much data</ows:ExceptionText>'
    response.end(
      request.url?.includes('GetCoverage') ? refusal : await (await fetch(url + request.url?.slice(1))).text(),
    )
  })
  // The file has 95 × 90 cells, and a size of 1045 is 11 × 95, so each cell becomes 11 × 11 pixels
  // and the result 1045 × 990. As 11 is odd, the centre of an old cell lies in the middle of a
  // pixel, where its value must be found unchanged. The id `a&b` shows that a special character
  // reaches the server whole.
  const outcomes = await runReaders(
    {
      split: `x <- tervik_read_wcs("${url}", "elev", size = 1045)
        elev <- terra::rast(system.file("ex/elev.tif", package = "terra"))
        found <- terra::extract(x, terra::xyFromCell(elev, seq_len(terra::ncell(elev))))$elev
        list(dim(x), identical(as.integer(found), as.integer(terra::values(elev))))`,
      projected: `dim(tervik_read_wcs("${url}", "elev", c(4e6, 2.9e6, 4.2e6, 3.1e6), 3035, 95))`,
      outside: `tervik_read_wcs("${url}", "elev", c(10, 49, 11, 50))`,
      unknown: `tervik_read_wcs("${url}", "a&b")`,
      never: `tervik_read_wcs("${greedy}", "elev")`,
      reversed: `tervik_read_wms("${url}", "elev", c(7, 49, 6, 50))`,
      noBox: `tervik_read_wms("${url}", "elev", NULL)`,
      tooMany: `tervik_read_wms("${url}", "elev", c(0, 0, 1, 1), 20000)`,
    },
    currentPackages(),
  )
  // Compares only the members named here, as outcomes also hold what the reader said. The 100
  // requests are 10 × 10, since 20000 / 2048 is 9.8, rounded up.
  expect(outcomes).toMatchObject({
    split: { value: [[990, 1045, 1], true] },
    projected: { value: [90, 95, 1] },
    outside: { error: "The requested bbox does not intersect this coverage's extent." },
    unknown: { error: expect.stringMatching(/\(a&b\)/) },
    never: { error: 'GetCoverage failed: Trying to read too much data' },
    reversed: { error: 'bbox must be c(xmin, ymin, xmax, ymax) with xmax > xmin and ymax > ymin' },
    noBox: { error: 'bbox is required: c(xmin, ymin, xmax, ymax) in EPSG:4326' },
    tooMany: {
      error: expect.stringContaining('needs 100 GetMap requests (20000x20000 px against a 2048px per-request cap)'),
    },
  })
})

/** Lets MapServer cut the pictures, the second one only at the second try. */
async function serveImages(): Promise<string> {
  const wcs = await serveElevation()
  // Counts the exports of this server, so that exactly the second one fails and its repetition
  // succeeds. Each test case starts its own server and so its own count.
  let exports = 0
  // In metres of Web Mercator, so the provider has to convert it to degrees: 639,160 m is 5.74°
  // east.
  const extent = { xmin: 639_160, ymin: 6_350_125, xmax: 727_287, ymax: 6_479_535, spatialReference: { wkid: 102100 } }
  const origin = await serve((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', origin)
    const send = (reply: object) => void response.end(JSON.stringify(reply))
    if (pathname === '/') return send({ services: [{ name: 'Relief', type: 'ImageServer' }] })
    if (!pathname.endsWith('/exportImage')) {
      // The name has a slash, quotes and a line break, none of which may break the R code or the
      // layer's name. The small maximum of 50 × 45 px forces chunks on small pictures.
      return send({ name: 'Lux / "relief"\n1', pixelType: 'S16', maxImageWidth: 50, maxImageHeight: 45, extent })
    }
    const [west, south, east, north] = searchParams.get('bbox')?.split(',') ?? []
    const [width, height] = searchParams.get('size')?.split(',') ?? []
    // A box that starts east of 7° is refused at each try, which the `refused` case uses. The
    // counter goes up first, whichever condition decides.
    if (++exports === 2 || Number(west) > 7) return send({ error: { code: 500, message: 'Error exporting image' } })
    // Turns the box and size of an ArcGIS export into a WCS request, to which the client is then
    // redirected.
    const cut = `SUBSET=x(${west},${east})&SUBSET=y(${south},${north})&SCALESIZE=x(${width}),y(${height})`
    const coverage = 'service=WCS&version=2.0.1&request=GetCoverage&coverageId=elev&format=image/tiff'
    response.writeHead(302, { Location: `${wcs.url}?${coverage}&${cut}` }).end()
  })
  return origin
}

test.each(LIBRARIES)('an ArcGIS image comes in chunks and is joined, in %s packages', SLOW, async (_, env) => {
  const ctx = { baseUrl: await serveImages(), apiKeys: {} }
  expect(await images.listLevel('service', {}, ctx)).toEqual([{ value: 'Relief/ImageServer', label: 'Relief' }])
  const { imageExport, downloadCode } = await images.getMetadata({ service: 'Relief/ImageServer' }, ctx)
  // Two decimals are enough to tell a right conversion from a wrong one without depending on
  // rounding.
  expect(imageExport?.extent4326?.map((degrees) => degrees.toFixed(2))).toEqual(['5.74', '49.44', '6.53', '50.19'])
  // The cells are 1/120° wide, so the box of 0.75° × 0.7° holds 90 × 84 of them. At size 90 a
  // pixel is a cell, and the joined chunks can be compared with the cropped file exactly.
  const { joined, refused, tooMany } = await runReaders(
    {
      joined: `${downloadCode?.('x', { bbox: [5.75, 49.45, 6.5, 50.15], size: 90, maxTiles: 72 })}
        elev <- crop(rast(system.file("ex/elev.tif", package = "terra")), x)
        list(names(x), datatype(x), identical(as.numeric(values(x)), as.numeric(values(elev))))`,
      refused: `${downloadCode?.('x', { bbox: [8, 49, 9, 50], size: 10 })}`,
      tooMany: `${downloadCode?.('x', { bbox: [0, 0, 2, 1], size: 100_000 })}`,
    },
    env(),
  )
  expect(joined.value).toEqual(['Lux_relief_1', 'INT2S', true])
  expect(joined.said).toContain('[ArcGIS] tile 2 failed (exportImage failed: Error exporting image) — retrying...')
  expect(joined.said.at(-1)).toBe('[ArcGIS] Imported 90 x 84 px (1 band) from Lux / "relief"\n1')
  expect(refused.error).toBe('exportImage failed: Error exporting image')
  // 100,000 / 50 is 2000 columns, and 50,000 / 45 is 1111.1, so 1112 rows: 2,224,000 requests.
  expect(tooMany.error).toMatch(/^This export needs 2224000 exportImage requests \(100000x50000 px against a 50x45 per/)
})

// The chunks store whole numbers with a scale of 0.1, so 14.1 is kept as 141. Joining them as
// plain INT2S without the scale would lose the decimals.
test('chunks of scaled cells keep their decimals when they are joined', SLOW, async () => {
  const { joined } = await runReaders({
    joined: `elev <- terra::rast(system.file("ex/elev.tif", package = "terra")) / 10
      chunks <- lapply(list(c(5.7, 6.1), c(6.1, 6.6)), function(x) {
        chunk <- terra::crop(elev, terra::ext(x, c(49, 51)))
        terra::writeRaster(chunk, tempfile(fileext = ".tif"), datatype = "INT2S", scale = 0.1)
      })
      identical(terra::values(.reader_write(chunks)), terra::values(terra::merge(terra::sprc(chunks))))`,
  })
  expect(joined.value).toBe(true)
})

test('a refusal is told in the words of the server', SLOW, async () => {
  const report =
    '<ServiceExceptionReport><ServiceException>Layer "a" is &lt;gone&gt;</ServiceException></ServiceExceptionReport>'
  // By the first part of the path, what the server answers. `success` is a refusal with status
  // 200; `picture` and `nothing` have no readable text, so only their status can be told.
  const replies: Record<string, [status: number, body: string]> = {
    xml: [400, report],
    json: [400, '{"error":{"code":400,"message":"Invalid","details":["Size is too large"]}}'],
    success: [200, report],
    picture: [404, '\x89PNG\r\n\x1a\n\0\0\0\rIHDR'],
    nothing: [500, ''],
  }
  const url = await serve((request, response) => {
    // The ArcGIS reader asks for the metadata first. That has to succeed, or the test would never
    // reach the export whose refusal it is about.
    const isMetadata = request.url?.endsWith('?f=json')
    const [status = 200, body] = replies[request.url?.split('/')[1] ?? ''] ?? []
    response.writeHead(isMetadata ? 200 : status).end(isMetadata ? '{"name":"a"}' : body)
  })
  const area = 'c(5, 49, 7, 50), size = 9'
  const codes = Object.keys(replies).flatMap((reply) => [
    [`wms ${reply}`, `tervik_read_wms("${url}/${reply}/", "a", ${area})`],
    [`esri ${reply}`, `tervik_read_esri_image("${url}/${reply}/", ${area})`],
  ])
  const outcomes = await runReaders(Object.fromEntries(codes))
  // In the order of `replies`. For `json` the details win over the vaguer "Invalid".
  const reasons = [
    'Layer "a" is <gone>',
    'Size is too large',
    'Layer "a" is <gone>',
    ...[404, 500].map((status) => `the server sent no data (HTTP ${status})`),
  ]
  // Each reply was read by the WMS reader and then by the ArcGIS one, so each reason is expected
  // twice in a row.
  expect(Object.values(outcomes).map(({ error }) => error)).toEqual(
    reasons.flatMap((reason) => [`GetMap failed: ${reason}`, `exportImage failed: ${reason}`]),
  )
})

/*
 * Lists the coverages of an OGC WCS server and writes the R call that downloads one of them as
 * raster data. A single capabilities document serves both steps: it is turned into a map by
 * coverage id, the list shows its entries, and the chosen id is the key that getMetadata looks up.
 * No raster is fetched here; `call` only writes R text once the box and the size are known.
 */
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { Bbox } from '@/core/r/protocol'
import type { ApiProvider } from '../web/contract'
import { BUILTIN_SERVERS } from './addresses'
import { boxArgument, exportMetadata, ONE_REQUEST, SIZE_REMARK, withoutQuery } from './exports'
import { fetchText, ogcAddress, remembered, withParams } from './http'
import { childText, descText, elems, parseCorner, parseXml } from './xml'

type Coverage = { id: string; title: string; extent4326?: Bbox }

/**
 * Lower corner then upper corner gives west, south, east, north: "-10 40" and "5 55" become [-10,
 * 40, 5, 55]. A missing box or corner gives undefined, and the coverage is still offered.
 */
function extentOf(summary: Element): Bbox | undefined {
  const [box] = elems(summary, 'WGS84BoundingBox')
  const lower = box && parseCorner(descText(box, 'LowerCorner'))
  const upper = box && parseCorner(descText(box, 'UpperCorner'))
  return lower && upper && [...lower, ...upper]
}

const fetchCoverages = remembered(async (baseUrl) => {
  // No version is asked for, so the server answers in one of its own choice, and the ids below
  // have to be read in either form.
  const url = withParams(ogcAddress(baseUrl), { service: 'WCS', request: 'GetCapabilities' })
  const text = await fetchText(url, 'WCS server')
  const coverages = new Map<string, Coverage>()
  for (const summary of elems(parseXml(text, 'WCS GetCapabilities'), 'CoverageSummary')) {
    // Servers before version 2 call it an identifier.
    const id = childText(summary, 'CoverageId') ?? childText(summary, 'Identifier')
    // A summary without an id is skipped because nothing could request it; a repeated id replaces
    // the earlier entry.
    if (id) coverages.set(id, { id, title: childText(summary, 'Title') ?? id, extent4326: extentOf(summary) })
  }
  // Well-formed XML from some other service also ends here, with an error in place of an empty
  // list.
  if (coverages.size === 0) throw new Error('This WCS server offers no coverages (or is not a WCS endpoint).')
  return coverages
})

export const wcsProvider: ApiProvider = {
  id: 'wcs',
  label: 'OGC WCS',
  description:
    'OGC Web Coverage Service — downloads real raster data values (elevation, bathymetry, model grids) as a terra SpatRaster.',
  builtinServers: BUILTIN_SERVERS.wcs,
  cascade: [{ key: 'coverage', label: 'Coverage', placeholder: 'Select a coverage' }],
  ...withoutQuery('Coverages'),

  async listLevel(_level, _sel, { baseUrl }) {
    return [...(await fetchCoverages(baseUrl)).values()].map(({ id, title }) => ({ value: id, label: title }))
  },

  async getMetadata({ coverage: id = '' }, { baseUrl }) {
    const coverage = (await fetchCoverages(baseUrl)).get(id)
    // A missing selection arrives as "", which is never a key of the map, so it fails here as an
    // unknown id does.
    if (!coverage) throw new Error(`Coverage "${id}" not found in the server's capabilities.`)
    const { title, extent4326 } = coverage
    return exportMetadata({
      note: 'WCS coverage — imports real data values (not a rendered picture) as a terra SpatRaster via a single scaled GetCoverage request.',
      imageExport: { serviceUrl: baseUrl, name: title, bandCount: 1, extent4326, chunkPx: ONE_REQUEST },
      comments: [
        `OGC WCS coverage export — ${id}`,
        'Requests a GeoTIFF subset scaled to the chosen resolution (GetCoverage 2.0.1).',
      ],
      // The reference system is written only along with a box, since 4326 describes the box's
      // coordinates and not the coverage's own.
      call: ({ bbox, size }) =>
        tallCall(
          'tervik_read_wcs',
          `base_url    = ${rStr(ogcAddress(baseUrl))}`,
          `coverage_id = ${rStr(id)}`,
          boxArgument('bbox       ', bbox, 'coverage'),
          bbox ? 'bbox_sr     = 4326' : undefined,
          [`size        = ${size}L`, SIZE_REMARK],
        ),
    })
  },
}

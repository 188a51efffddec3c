/** The steps that both dialects write alike: fetching the basemap, and saving. */
import { rComment, rStr } from '@/core/r/code'
import { freeName, type ScriptLayer } from './layers'
import { type MapCodeParams, type MapExportOptions, mapBox } from './params'
import { getProviderInfo } from './providers'
import { boxLiteral, call, named } from './r-text'

/** The code that fetches a static map's tiles, and the variable that holds them. */
export function basemapFetch(params: MapCodeParams, [first]: readonly ScriptLayer[]) {
  const { maptiles, label } = getProviderInfo(params.basemapId)
  if (params.activeView || !maptiles || !first) return null
  const [box, variable] = [mapBox(params), freeName('bg', params)]
  const args = named({
    x: box ? boxLiteral(box) : first.data,
    provider: rStr(maptiles),
    zoom: String(params.tileZoom),
    // Tiles that end at 180° can't be projected back to degrees.
    project: box && box[2] > 180 - 360 / 2 ** params.tileZoom && 'FALSE',
    cachedir: 'tempdir()',
  })
  return { variable, code: `${rComment(`Fetch ${label} basemap tiles`)}\n${variable} <- ${call('get_tiles', args)}` }
}

/** R's devices put a page number in place of "%d". */
export const deviceFile = (path: string) => rStr(path.replace(/%(?=[^/\\]*$)/g, '%%'))

export const saveArguments = ({ path, width, height, units, dpi }: MapExportOptions) => ({
  width: String(width),
  height: String(height),
  units: rStr(units),
  dpi: String(dpi),
  // R's own PDF device stops at fonts such as Arial.
  device: /\.pdf$/i.test(path) && 'grDevices::cairo_pdf',
})

export const saveMessage = (path: string) => `cat("Saved to: ", ${rStr(path)}, "\\n", sep = "")`

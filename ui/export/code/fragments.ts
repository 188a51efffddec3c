/** The steps that both dialects write alike: fetching the basemap, and saving. */

import { lengthToPixels } from '@/core/export-units'
import { rComment, rStr } from '@/core/r/code'
import { freeName, type ScriptLayer } from './layers'
import { type MapCodeParams, type MapExportOptions, mapBox } from './params'
import { getProviderInfo } from './providers'
import { boxLiteral, call, named, written } from './r-text'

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

/** R crashes where the disk fills up under jpeg(), so there must be room first: noise takes a byte per pixel. */
function roomForJpg({ width, height, units, dpi }: MapExportOptions, path: string): string {
  const bytes = 2 * Math.ceil(lengthToPixels(width, units, dpi) * lengthToPixels(height, units, dpi))
  return `local({
  probe <- tempfile("tervik-", dirname(${path}))
  on.exit(unlink(probe))
  tryCatch(writeBin(raw(${bytes}), probe), warning = function(w) stop("Could not write ", ${path}, ": ", w$message))
})`
}

/** R's other devices pass over a full disk, and leave a picture without its end. */
function checkEnd(lastMark: string, path: string): string {
  const end = `utils::tail(readBin(${path}, "raw", file.size(${path})), 12)`
  return `if (length(grepRaw("${lastMark}", ${end})) == 0) stop("The disk is full: ", ${path})`
}

/** The call that saves the map, between what a full disk makes necessary. */
export function saving(save: string, options: MapExportOptions): string {
  const path = rStr(options.path)
  return written([
    /\.jpe?g$/i.test(options.path) && roomForJpg(options, path),
    save,
    /\.png$/i.test(options.path) && checkEnd('IEND', path),
    /\.pdf$/i.test(options.path) && checkEnd('%%EOF', path),
    `cat("Saved to: ", ${path}, "\\n", sep = "")`,
  ]).join('\n')
}

/** The steps that both dialects write alike: fetching the basemap, and saving. */
import { rComment, rStr } from '@/core/r/code'
import { freeName, type ScriptLayer } from './layers'
import { type MapCodeParams, type MapExportOptions, mapBox } from './params'
import { getProviderInfo } from './providers'
import { boxLiteral, call, indent, named, type Omitted, script } from './r-text'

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

/** On a static map of half the globe or more, no length is true everywhere, and the packages' bars are far off. */
export function trueScalebar(params: MapCodeParams, scalebar: string | Omitted): string | Omitted {
  const [west, south, east, north] = mapBox(params) ?? [0, 0, 0, 0]
  return scalebar && !params.activeView && (east - west > 180 || north - south > 90)
    ? '# No scale bar: the map shows too much of the globe'
    : scalebar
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

/** Shows the map, and saves it where the user asked for a file. Then no variable of the user's is replaced. */
export const mapScript = (paragraphs: readonly (string | Omitted)[], variable: string, saving: string | Omitted) =>
  saving
    ? `local({\n${indent(script([...paragraphs, `print(${variable})`, saving]))}\n})`
    : script([...paragraphs, variable])

export const saveMessage = (path: string) => `cat("Saved to: ", ${rStr(path)}, "\\n", sep = "")`

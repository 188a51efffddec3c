/** The file formats, each with the R call that reads it. The preview route reads them alike (`handle_data_preview`). */

import { basename, getExt } from '@/core/paths'
import { call, rBool, rStrings, rVector } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { DelimitedLayout } from '@/core/r/protocol'

export type LoadOptions = {
  delimiter: string
  hasHeader: boolean
  skipRows: number
  encoding: string
  /** Comma-separated. */
  naStrings: string
  sheet: string
  crsOverride: string
  /** The layer of a vector file, or the subdataset of a raster file. */
  layerName: string
  /** From the file's own list. Then an empty name is one, too. */
  isLayerChosen?: boolean
  /** Of a tabular file, as the server found it. It goes before the form's own settings. */
  layout?: DelimitedLayout
}

/** `textColumns` are to be read as they are written, whatever they look like. */
type Reader = (path: string, options: LoadOptions, textColumns: readonly string[]) => string

/** Decides which settings a format has. */
export type FormatClass = 'tabular' | 'spreadsheet' | 'spatial' | 'raster' | 'plain'

type Format = { label: string; extensions: string; kind: FormatClass; read: Reader }

/** The most rows a sheet can have. By default a column that is empty for the first thousand turns logical. */
const SHEET_ROWS = 1_048_576

export const naList = (naStrings: string) => naStrings.split(',').map((piece) => piece.trim())

const optional = (name: string, text: string) => text !== '' && `${name} = ${rStr(text)}`

function delimited(fn: string, { hasSep = true } = {}): Reader {
  return (path, { delimiter, hasHeader, skipRows, encoding, naStrings, layout = {} }, textColumns) => {
    const asText = Object.fromEntries(textColumns.map((name) => [name, 'character']))
    const classes = Object.entries({ ...layout.col_classes, ...asText })
    // `fileEncoding` would end this one at its first undefined byte. R converts "latin1" lines by its code page.
    const isWindows = encoding === 'windows-1252'
    return call(
      fn,
      isWindows ? `text = enc2utf8(readLines(${path}, encoding = "latin1"))` : path,
      `header = ${rBool(layout.header ?? hasHeader)}`,
      `skip = ${layout.skip ?? skipRows}`,
      hasSep && `sep = ${rStr(layout.sep ?? delimiter)}`,
      layout.quote !== undefined && `quote = ${rStr(layout.quote)}`,
      // `encoding` only marks the text; `fileEncoding` converts it.
      !isWindows && `${encoding === 'UTF-8' ? 'encoding' : 'fileEncoding'} = ${rStr(encoding)}`,
      `na.strings = ${rStrings(naList(naStrings))}`,
      layout.blank_lines_skip !== undefined && `blank.lines.skip = ${rBool(layout.blank_lines_skip)}`,
      layout.col_names && `col.names = ${rStrings(layout.col_names)}`,
      classes.length > 0 && `colClasses = ${rVector(classes.map(([name, type]) => `${rStr(name)} = ${rStr(type)}`))}`,
      'stringsAsFactors = FALSE',
    )
  }
}

function workbook(fn: string): Reader {
  return (path, { sheet, skipRows, hasHeader }) =>
    call(
      fn,
      path,
      optional('sheet', sheet),
      `skip = ${skipRows}`,
      `col_names = ${rBool(hasHeader)}`,
      `guess_max = ${SHEET_ROWS}`,
    )
}

function plain(label: string, extensions: string, fn: string): Format {
  return { label, extensions, kind: 'plain', read: (path) => call(fn, path) }
}

function spatial(label: string, extensions: string): Format {
  const read: Reader = (path, { layerName, isLayerChosen }) =>
    call(
      'sf::st_read',
      path,
      isLayerChosen ? `layer = ${rStr(layerName)}` : optional('layer', layerName.trim()),
      'quiet = TRUE',
    )
  return { label, extensions, kind: 'spatial', read }
}

/** In the order of the dialog's list. */
export const FORMATS = {
  csv: { label: 'CSV', extensions: 'csv', kind: 'tabular', read: delimited('read.csv') },
  tsv: { label: 'TSV', extensions: 'tsv tab', kind: 'tabular', read: delimited('read.delim', { hasSep: false }) },
  txt: { label: 'Text', extensions: 'txt', kind: 'tabular', read: delimited('read.delim') },
  excel: { label: 'Excel', extensions: 'xlsx xls', kind: 'spreadsheet', read: workbook('readxl::read_excel') },
  ods: { label: 'ODS', extensions: 'ods', kind: 'spreadsheet', read: workbook('readODS::read_ods') },
  json_tabular: {
    label: 'JSON',
    extensions: 'json',
    kind: 'plain',
    read: (path) => `as.data.frame(jsonlite::fromJSON(${path}, bigint_as_char = TRUE))`,
  },
  parquet: plain('Parquet', 'parquet', 'arrow::read_parquet'),
  feather: plain('Feather', 'feather', 'arrow::read_feather'),
  sas: plain('SAS', 'sas7bdat', 'haven::read_sas'),
  spss: plain('SPSS', 'sav', 'haven::read_spss'),
  stata: plain('Stata', 'dta', 'haven::read_stata'),
  geojson: spatial('GeoJSON', 'geojson'),
  shapefile: spatial('Shapefile', 'shp'),
  kml: spatial('KML', 'kml kmz'),
  spatial: spatial('Spatial', 'gpkg gml dxf gpx fgb'),
  raster: {
    label: 'Raster (GeoTIFF, …)',
    extensions: 'tif tiff img vrt asc nc jp2 grd hgt dem',
    kind: 'raster',
    read: (path, { layerName }) => call('terra::rast', path, optional('subds', layerName.trim())),
  },
} satisfies Record<string, Format>

export type LoadFormat = keyof typeof FORMATS

export const isLoadFormat = (key: string): key is LoadFormat => Object.hasOwn(FORMATS, key)
export const LOAD_FORMATS = Object.keys(FORMATS).filter(isLoadFormat)

const extensionsOf = (format: LoadFormat) => FORMATS[format].extensions.split(' ')

/** The files for which the database panel offers "Load file…". */
export const LOAD_DATA_EXTS = new Set(LOAD_FORMATS.filter((format) => format !== 'raster').flatMap(extensionsOf))

export function detectFormat(path: string): LoadFormat {
  return LOAD_FORMATS.find((format) => extensionsOf(format).includes(getExt(path))) ?? 'csv'
}

export function varNameFromPath(path: string): string {
  return basename(path)
    .replace(/\.[^.]+$/, '')
    .replace(/[^\w.]/gu, '_')
    .replace(/^[\d_]/, 'data_$&')
}

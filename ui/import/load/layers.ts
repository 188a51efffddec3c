/** The layers of a vector file. Left to itself, R reads the first one, whatever the others hold. */
import { rClient } from '@/core/r/client'
import type { FileLayer } from '@/core/r/protocol'
import { FORMATS, type LoadFormat, type LoadOptions } from './formats'

type FileLayers = { names: string[]; filled: FileLayer[] }

async function layersOf(filePath: string, format: LoadFormat): Promise<FileLayers> {
  const reply = FORMATS[format].kind === 'spatial' && (await rClient.dataLayers(filePath))
  // What R can't open, it will say when it reads the file.
  return reply && 'names' in reply ? reply : { names: [], filled: [] }
}

/** Those that hold something, where the file has several. */
export async function layersToChoose(filePath: string, format: LoadFormat): Promise<FileLayer[]> {
  if (format === 'geojson' || format === 'shapefile') return []
  const { names, filled } = await layersOf(filePath, format)
  return names.length > 1 ? filled : []
}

/** R's error; where the named layer isn't in the file, the names of those that are. */
export async function withLayerNames(error: string, filePath: string, format: LoadFormat, { layerName }: LoadOptions) {
  const name = layerName.trim()
  const { names } = name === '' ? { names: [] } : await layersOf(filePath, format)
  // GDAL takes them in any case of letters.
  const isThere = names.some((known) => known.toLowerCase() === name.toLowerCase())
  if (names.length === 0 || isThere) return error
  return `There is no layer "${name}" in this file. It has: ${names.join(', ')}.`
}

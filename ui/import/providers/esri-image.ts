import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { Bbox } from '@/core/r/protocol'
import { member, numberAt } from '@/core/records'
import type { ApiProvider } from '../web/contract'
import { BUILTIN_SERVERS } from './addresses'
import { ask, listServices } from './arcgis-api'
import { asBox, boxArgument, CHUNK_PX, exportMetadata, SIZE_REMARK, withoutQuery } from './exports'
import { textAt } from './replies'

const MERCATOR_RADIUS = 6_378_137

const longitude = (x: number) => (x / MERCATOR_RADIUS) * (180 / Math.PI)
const latitude = (y: number) => Math.atan(Math.sinh(y / MERCATOR_RADIUS)) * (180 / Math.PI)

/** Nothing in any system but degrees and Web Mercator: the reader then takes the extent in the service's own. */
function extentInDegrees(extent: unknown): Bbox | undefined {
  const box = asBox(...['xmin', 'ymin', 'xmax', 'ymax'].map((edge) => numberAt(extent, edge)))
  const code = numberAt(extent, 'spatialReference', 'latestWkid') ?? numberAt(extent, 'spatialReference', 'wkid')
  if (!box || code === 4326) return box
  if (code !== 3857 && code !== 102100) return undefined
  return [longitude(box[0]), latitude(box[1]), longitude(box[2]), latitude(box[3])]
}

export const esriImageProvider: ApiProvider = {
  id: 'esri-image',
  label: 'Esri Image Services',
  description:
    'ArcGIS ImageServer raster imagery (elevation, aerial photography). Exports your chosen extent + resolution as a terra SpatRaster.',
  builtinServers: BUILTIN_SERVERS['esri-image'],
  cascade: [{ key: 'service', label: 'Image service', placeholder: 'Select an image service' }],
  ...withoutQuery('Imagery services'),

  async listLevel(_level, _sel, { baseUrl }) {
    const services = await listServices(baseUrl, ['ImageServer'])
    if (services.length === 0) throw new Error('This server publishes no ImageServer services.')
    return services.map(({ name }) => ({ value: `${name}/ImageServer`, label: name }))
  },

  async getMetadata({ service = '' }, { baseUrl }) {
    const serviceUrl = `${baseUrl}/${service}`
    const description = await ask(serviceUrl)
    const name = textAt(description, 'name') || service.replace(/\/ImageServer$/, '')
    const bandCount = numberAt(description, 'bandCount') ?? 1
    const pixelType = textAt(description, 'pixelType') || undefined
    const extent4326 = extentInDegrees(member(description, 'fullExtent') ?? member(description, 'extent'))
    const content = `${bandCount} band${bandCount === 1 ? '' : 's'}${pixelType ? `, ${pixelType}` : ''}`
    return exportMetadata({
      note: `Raster imagery service (${content}) — imports as a terra SpatRaster via tiled exportImage requests.`,
      imageExport: { serviceUrl, name, pixelType, bandCount, extent4326, chunkPx: CHUNK_PX },
      comments: [
        `Esri ImageServer raster export — ${name}`,
        "Tiles /exportImage requests to the server's size caps and mosaics them.",
      ],
      call: ({ bbox, size, maxTiles }) =>
        tallCall(
          'tervik_read_esri_image',
          `service_url = ${rStr(serviceUrl)}`,
          boxArgument('bbox       ', bbox, 'service'),
          bbox ? 'bbox_sr     = 4326' : undefined,
          [`size        = ${size}L`, SIZE_REMARK],
          maxTiles ? [`max_tiles   = ${maxTiles}L`, 'this export spans many exportImage requests'] : undefined,
        ),
    })
  },
}

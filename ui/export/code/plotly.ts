/** What becomes of the layers in plotly, which knows one scale for fill, one for colour, and one raster. */
import { rComment } from '@/core/r/code'
import { type Aesthetic, aestheticOf, needsScale } from './ggplot-layers'
import { isRaster, type ScriptLayer } from './layers'
import { written } from './r-text'

const listed = (layers: readonly ScriptLayer[]) => layers.map(({ name }) => name).join(', ')

/** plotly stops at polygons beside multipolygons. */
const inOneType = (layer: ScriptLayer) =>
  isRaster(layer) || !layer.hasSinglesAndMultis ? layer : { ...layer, data: `sf::st_cast(${layer.data})` }

/** The layers that plotly can show, the top raster and the top bound ones as they are, and comments on what is lost. */
export function forPlotly(layers: readonly ScriptLayer[]): { layers: ScriptLayer[]; notes: string[] } {
  const raster = layers.findLast(needsScale)
  const bound = layers.flatMap((layer) => (!isRaster(layer) && layer.binding ? layer : []))
  const topBound = (aesthetic: Aesthetic) => bound.findLast((layer) => aestheticOf(layer) === aesthetic)
  const owners = [raster ?? topBound('fill'), topBound('color')]

  const [lost, shown] = [
    layers.filter((layer) => isRaster(layer) && layer !== raster),
    layers.filter((layer) => !isRaster(layer) || layer === raster),
  ]
  const plain: ScriptLayer[] = bound.filter((layer) => !owners.includes(layer))
  const isRaised = raster?.raster.symbology.mode === 'singleband' && shown[0] !== raster
  return {
    layers: shown.map((layer) => inOneType(plain.includes(layer) ? { ...layer, binding: undefined } : layer)),
    notes: written([
      'Note: basemap tiles are not rendered in the interactive plotly view',
      lost.length > 0 && `Nor are these rasters: ${listed(lost)}`,
      isRaised && `${raster.name} lies beneath the other layers`,
      plain.length > 0 && `In one colour, not by column: ${listed(plain)}`,
    ]).map(rComment),
  }
}

/*
 * Draws the images for point shapes other than the circle and gives them to the renderer under the
 * layer's icon id. The resolver makes an image when it is first asked for; updatePointIcon redraws
 * only one that exists already, since a later request draws from the symbology of that moment.
 */
import type { MapLibreMap } from 'maplibre-gl'
import { useSpatialStore } from '@/layers/spatial-store'
import type { LayerSymbology } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { drawnSymbology } from '@/styling/drawn-colors'
import { shapePath } from '@/styling/point-shapes'
import { pointIconId } from './layer-style'

const SIZE = 64

function generatePointIcon(sym: LayerSymbology): ImageData {
  const context = new OffscreenCanvas(SIZE, SIZE).getContext('2d', { willReadFrequently: true })
  if (!context) return new ImageData(SIZE, SIZE)
  const outline = new Path2D(shapePath(sym.pointShape, SIZE / 2, SIZE / 2, 8 + sym.pointSize))
  context.fillStyle = sym.fillColor
  context.fill(outline)
  if (sym.borderWidth > 0) {
    context.strokeStyle = sym.borderColor
    // A stroke is centred on the outline, so half of it falls inside: border 2 is stroked 4 wide
    // to show 2 outside.
    context.lineWidth = Math.max(1, 2 * sym.borderWidth)
    context.stroke(outline)
  }
  return context.getImageData(0, 0, SIZE, SIZE)
}

/** Images are made when the renderer asks for them: that covers loading, and a style that was built anew. */
export function providePointIcons(map: MapLibreMap): void {
  map.setMissingStyleImageResolver((imageId) => {
    const layer = useSpatialStore.getState().layers.find(({ id }) => pointIconId(id) === imageId)
    if (layer && !map.hasImage(imageId)) map.addImage(imageId, generatePointIcon(drawnSymbology(layer)))
  })
}

export function updatePointIcon(map: MapLibreMap, layer: SpatialLayer): void {
  const imageId = pointIconId(layer.id)
  if (!map.hasImage(imageId)) return
  // An updated image must keep its dimensions, which the fixed SIZE ensures.
  map.updateImage(imageId, generatePointIcon(drawnSymbology(layer)))
  map.triggerRepaint()
}

/**
 * Layers as ggplot2 components. A plot has one scale for fill and one for colour, so a layer that needs its own
 * closes the one in use and opens the next with ggnewscale.
 */
import { rName, rStr } from '@/core/r/code'
import type { ColorBinding } from '@/layers/styles'
import {
  fontface,
  isRaster,
  isStroke,
  POINT_SHAPE_PCH,
  type ScriptLayer,
  type ScriptRaster,
  type ScriptVector,
} from './layers'
import type { MapCodeParams } from './params'
import { call, GAP, type Link, named, type Omitted, rNum, written } from './r-text'
import { categoryColors, rasterBandName, rasterLimits, rasterRampVector } from './rasters'

export type Aesthetic = 'fill' | 'color'

/** What is mapped through the scale in use: a column, or the names of layers that have one colour each. */
type Scale = { binding?: ColorBinding; fixed: ScriptVector[] }

export const aestheticOf = (layer: ScriptVector): Aesthetic => (isStroke(layer) ? 'color' : 'fill')

const newScale = (aesthetic: Aesthetic) => `ggnewscale::new_scale_${aesthetic}()`

export const needsScale = (layer: ScriptLayer): layer is ScriptRaster =>
  isRaster(layer) && layer.raster.symbology.mode !== 'rgb'

function manualScale(aesthetic: Aesthetic, { fixed }: Scale, title: string) {
  const colors = fixed.map(({ name, sym }) => `${rStr(name)} = ${rStr(sym.fillColor)}`)
  const args = [`values = ${call('c', colors)}`, title && `name = ${rStr(title)}`]
  return fixed.length > 0 && call(`scale_${aesthetic}_manual`, args)
}

function rasterScale({ raster, name }: ScriptRaster) {
  if (raster.symbology.mode === 'categorical') {
    const values = categoryColors(raster)
    return values && `scale_fill_manual(values = ${values}, na.value = NA, na.translate = FALSE, name = ${rStr(name)})`
  }
  const limits = rasterLimits(raster)
  const cut = limits ? `, limits = ${limits}, oob = scales::squish` : ''
  return `scale_fill_gradientn(colours = ${rasterRampVector(raster)}${cut}, na.value = NA, name = ${rStr(rasterBandName(raster))})`
}

const hidesLegend = ({ isListed }: ScriptLayer) => !isListed && 'show.legend = FALSE'

function vectorGeom(layer: ScriptVector, color: string): string {
  const { data, family, sym, opacity } = layer
  const [border, alpha] = [rStr(sym.borderColor), rNum(opacity)]
  const styles = {
    polygon: { color: border, linewidth: rNum(sym.borderWidth), alpha: rNum(sym.fillOpacity) },
    line: { linewidth: rNum(sym.lineWidth), linetype: rStr(sym.lineDash), alpha },
    point: {
      color: !isStroke(layer) && border,
      size: rNum(sym.pointSize / 3),
      shape: String(POINT_SHAPE_PCH[sym.pointShape]),
      alpha,
    },
  }
  const args = named({ data, ...styles[family] }).toSpliced(1, 0, color)
  return call('geom_sf', [...args, hidesLegend(layer)])
}

function labelGeom({ data, labels }: ScriptVector) {
  if (!labels) return null
  const face = rStr(fontface(labels.bold, labels.italic))
  const args = named({ data, color: rStr(labels.color), size: rNum(labels.fontSize / 4), fontface: face })
  return call('geom_sf_text', args.toSpliced(1, 0, `aes(label = ${labels.text})`))
}

/** `as.numeric` takes the units off a column, which ggplot2 has no scale for. */
const boundValue = ({ column, type }: ColorBinding) =>
  type === 'numeric' ? `as.numeric(${rName(column)})` : rName(column)

/** The components of all layers, and the manual scales that are left to follow the plot. */
export function layerComponents(layers: readonly ScriptLayer[], { activeView, annotations }: MapCodeParams) {
  const title = annotations.ggplotLegendTitle.trim()
  const users = (aesthetic: Aesthetic) =>
    layers.flatMap((layer) => (!isRaster(layer) && aestheticOf(layer) === aesthetic ? layer : []))
  // plotly's one scale for fill serves the raster, and the other layers take their fixed colour.
  const rasterOwnsFill = activeView && layers.some(needsScale)
  const separateFills = !rasterOwnsFill && (layers.filter(needsScale).length > 1 || users('fill').length > 0)
  const scales: Record<Aesthetic, Scale> = { fill: { fixed: [] }, color: { fixed: [] } }

  function rasterLinks(layer: ScriptRaster): (Link | Omitted)[] {
    const args = named({ data: layer.data, alpha: rNum(layer.opacity) })
    if (!needsScale(layer)) return [call('geom_spatraster_rgb', args)]
    const beneath = scales.fill
    scales.fill = { fixed: [] }
    return [
      // Left without a name, a closed scale's legend reads "fill_ggnewscale_1".
      manualScale('fill', beneath, title || 'fill'),
      (beneath.binding || beneath.fixed.length > 0) && newScale('fill'),
      // plotly draws cell by cell; at ten times as many, the browser hangs.
      call('geom_spatraster', [...args, activeView && 'maxcell = 50000', hidesLegend(layer)]),
      rasterScale(layer),
      separateFills && newScale('fill'),
    ]
  }

  function vectorLinks(layer: ScriptVector): (Link | Omitted)[] {
    const aesthetic = aestheticOf(layer)
    const [scale, { binding }] = [scales[aesthetic], layer]
    if (binding) {
      const opening = scale.binding && newScale(aesthetic)
      scale.binding = binding
      const geom = vectorGeom(layer, `aes(${aesthetic} = ${boundValue(binding)})`)
      return [opening, geom, `labs(${aesthetic} = ${rStr(title || binding.column)})`]
    }
    if (users(aesthetic).some((user) => user.binding) || (aesthetic === 'fill' && rasterOwnsFill))
      return [vectorGeom(layer, `${aesthetic} = ${rStr(layer.sym.fillColor)}`)]
    scale.fixed.push(layer)
    return [vectorGeom(layer, `aes(${aesthetic} = ${rStr(layer.name)})`)]
  }

  const links = written(
    layers.flatMap((layer): (Link | Omitted)[] =>
      isRaster(layer) ? rasterLinks(layer) : [...vectorLinks(layer), labelGeom(layer), GAP],
    ),
  )
  return {
    links,
    opensScales: links.includes(newScale('fill')) || links.includes(newScale('color')),
    manualScales: written([manualScale('fill', scales.fill, title), manualScale('color', scales.color, title)]),
  }
}

/*
 * Turns a layer's symbology and label settings into style layers for the renderer, ordered from
 * the lowest up. For vector layers, layerStyle settles the colours and packs them into a Look,
 * from which the builder for polygons, lines or points makes its elements; a layer of several
 * families goes through mixedElements, which adds a geometry filter to each. Builders put false
 * where an element isn't wanted, and layerStyle drops those at the end. An element's id is the
 * layer's id plus a suffix that the stacking order also lists, so a new suffix needs its place
 * there.
 */
import type {
  FilterSpecification,
  LayerSpecification,
  RasterLayerSpecification,
  SymbolLayerSpecification,
} from 'maplibre-gl'
import { type DrawnFamily, drawnFamilies, drawnFamily } from '@/layers/families'
import type { ColorBinding, LabelSettings, LayerSymbology, LineDash } from '@/layers/styles'
import type { LayerFeature, SpatialLayer } from '@/layers/types'
import { drawnLabels, drawnSymbology } from '@/styling/drawn-colors'
import { parseFieldTemplate, resolveFont } from '@/styling/labels'
import type { MapColor } from '@/styling/symbology'
import { buildColorExpression } from '@/styling/symbology'

/** Dash and gap, in line widths. */
const DASH_ARRAYS: Partial<Record<LineDash, number[]>> = { dashed: [6, 3], dotted: [1.5, 3] }

/**
 * The symbol element asks for its image by this id, and the icon code finds the layer by building
 * the same id, so both must take it from here.
 */
export const pointIconId = (layerId: string) => `icon-${layerId}`

/** The labels of polygons are drawn from a source of their own, with one point for each. */
export const labelSourceId = (layerId: string) => `${layerId}-label-points`

const resolveColor = (binding: ColorBinding | undefined, fixed: string, features: readonly LayerFeature[]) =>
  binding ? buildColorExpression(binding, features, fixed) : fixed

/** What the elements of one layer are built from. */
type Look = { layer: SpatialLayer; sym: LayerSymbology; fill: MapColor; border: MapColor; halo: MapColor }

/**
 * False holds the place of an element that the settings switch off.
 */
type Elements = (LayerSpecification | false)[]

const named = (layer: SpatialLayer, suffix: string) => ({ id: `${layer.id}-${suffix}`, source: layer.id })

function haloLine({ layer, sym, halo }: Look, coreWidth: number): LayerSpecification | false {
  // The strength counts on both sides: a core of 3 with strength 2 gives a line of 7, which shows
  // 2 beyond each edge.
  const width = coreWidth + 2 * sym.haloStrength
  const paint = { 'line-color': halo, 'line-width': width, 'line-blur': 4, 'line-opacity': 0.5 }
  return sym.haloStrength > 0 && { ...named(layer, 'halo-line'), type: 'line', paint }
}

/**
 * The caller decides the width: an outline passes the border's own, a line passes its core plus a
 * border on both sides.
 */
function borderLine({ layer, border }: Look, width: number): LayerSpecification {
  const paint = { 'line-color': border, 'line-width': width, 'line-opacity': layer.opacity }
  return { ...named(layer, 'border-line'), type: 'line', paint }
}

/**
 * The fill has an opacity of its own, while the outline takes the layer's. The border is built
 * even at width 0, unlike that of a line.
 */
function polygonElements(look: Look): Elements {
  const { layer, sym, fill } = look
  return [
    { ...named(layer, 'fill'), type: 'fill', paint: { 'fill-color': fill, 'fill-opacity': sym.fillOpacity } },
    haloLine(look, sym.borderWidth),
    borderLine(look, sym.borderWidth),
  ]
}

function lineElements(look: Look): Elements {
  const { layer, sym, fill } = look
  // A style without an entry gives undefined, and the dash property is then left out of the paint
  // altogether.
  const dashes = DASH_ARRAYS[sym.lineDash]
  const paint = { 'line-color': fill, 'line-width': sym.lineWidth, 'line-opacity': layer.opacity }
  // The border is a wider line beneath the core: width 3 with border 1 gives 5. Only the core is
  // dashed; halo and border run on through the gaps.
  return [
    haloLine(look, sym.lineWidth),
    sym.borderWidth > 0 && borderLine(look, sym.lineWidth + 2 * sym.borderWidth),
    { ...named(layer, 'fill-line'), type: 'line', paint: dashes ? { ...paint, 'line-dasharray': dashes } : paint },
  ]
}

/**
 * Either the circle or the symbol is built, never both. A circle gets its colours and border as
 * paint, whereas a symbol has them drawn into its image. The icon is scaled by size over 16, so
 * size 16 gives 1, and size 1 would give 0.0625 but is held at 0.1.
 */
function pointElements({ layer, sym, fill, border, halo }: Look): Elements {
  return [
    sym.haloStrength > 0 && {
      ...named(layer, 'halo-circle'),
      type: 'circle',
      paint: {
        'circle-radius': sym.pointSize + sym.haloStrength,
        'circle-color': halo,
        'circle-blur': 0.8,
        'circle-opacity': 0.55,
      },
    },
    sym.pointShape === 'circle' && {
      ...named(layer, 'circle'),
      type: 'circle',
      paint: {
        'circle-radius': sym.pointSize,
        'circle-color': fill,
        'circle-opacity': layer.opacity,
        'circle-stroke-color': border,
        'circle-stroke-width': sym.borderWidth,
      },
    },
    sym.pointShape !== 'circle' && {
      ...named(layer, 'symbol'),
      type: 'symbol',
      layout: {
        'icon-image': pointIconId(layer.id),
        'icon-size': Math.max(0.1, sym.pointSize / 16),
        'icon-allow-overlap': true,
        'icon-ignore-placement': true,
      },
    },
  ]
}

function labelElement(layer: SpatialLayer, labels: LabelSettings, family: DrawnFamily): SymbolLayerSpecification {
  // A label that follows a line is centred on it without an offset, so the anchor and offsets of
  // the settings count only for points and polygons.
  const alongLine = family === 'line'
  return {
    id: `${layer.id}-labels`,
    source: family === 'polygon' ? labelSourceId(layer.id) : layer.id,
    type: 'symbol',
    minzoom: labels.minZoom,
    layout: {
      'text-field': parseFieldTemplate(labels.field),
      'text-font': resolveFont(labels.fontFamily, labels.bold, labels.italic),
      'text-size': labels.fontSize,
      'text-anchor': alongLine ? 'center' : labels.anchor,
      'text-offset': alongLine ? [0, 0] : [labels.offsetX, labels.offsetY],
      'text-max-width': labels.maxWidth,
      'text-letter-spacing': labels.letterSpacing,
      'text-transform': labels.textTransform,
      // The renderer's own "cooperative" prints such labels over one another; ours move closer but keep apart.
      'text-overlap': labels.overlapStrategy === 'always' ? 'always' : 'never',
      'text-padding': labels.overlapStrategy === 'cooperative' ? 0 : 4,
      'text-optional': true,
      'symbol-placement': alongLine ? 'line' : 'point',
      ...(alongLine && { 'symbol-spacing': labels.symbolSpacing }),
    },
    paint: {
      'text-color': labels.color,
      'text-opacity': labels.opacity,
      'text-halo-color': labels.haloColor,
      'text-halo-width': labels.haloWidth,
      'text-halo-blur': labels.haloBlur,
    },
  }
}

/**
 * Typed as a full record, so a new family doesn't compile until it has a builder.
 */
const ELEMENTS: Record<DrawnFamily, (look: Look) => Elements> = {
  polygon: polygonElements,
  line: lineElements,
  point: pointElements,
}

const GEOMETRY_TYPES = { polygon: 'Polygon', line: 'LineString', point: 'Point' }

/** Unfiltered, the renderer would fill a line and join the points of a multipoint. */
function mixedElements(look: Look, families: readonly DrawnFamily[]): Elements {
  // Beside polygons the border is theirs, and so is the one halo that lines and outlines share.
  const hasPolygons = families.includes('polygon')
  // At zero width and strength the line builder leaves out border and halo. Otherwise their ids
  // would appear twice in the style, once from the polygons and once from the lines.
  const bareLines = { ...look, sym: { ...look.sym, borderWidth: 0, haloStrength: 0 } }
  return families.flatMap((family) =>
    ELEMENTS[family](family === 'line' && hasPolygons ? bareLines : look).map((element) => {
      if (!element) return false
      // The shared halo has to let lines through as well as polygons; every other element keeps to
      // its own family.
      const kinds = element.id.endsWith('-halo-line') ? ['Polygon', 'LineString'] : [GEOMETRY_TYPES[family]]
      // Both the single and the multi name are listed, as in Polygon and MultiPolygon, so that
      // multi-part features pass the filter too.
      const names = kinds.flatMap((kind) => [kind, `Multi${kind}`])
      const filter: FilterSpecification = ['in', ['geometry-type'], ['literal', names]]
      return { ...element, filter }
    }),
  )
}

/** The renderer's layers for one vector layer, the lowest first. */
export function layerStyle(layer: SpatialLayer): LayerSpecification[] {
  const family = drawnFamily(layer.geometryType)
  const sym = drawnSymbology(layer)
  const labels = drawnLabels(layer)
  const { features } = layer.geojson
  const look = {
    layer,
    sym,
    fill: resolveColor(sym.fillColorBinding, sym.fillColor, features),
    border: resolveColor(sym.borderColorBinding, sym.borderColor, features),
    halo: resolveColor(sym.haloColorBinding, sym.haloColor, features),
  }
  const families = drawnFamilies(layer.geometryType)
  const elements = families.length > 1 ? mixedElements(look, families) : ELEMENTS[family](look)
  // Labels are pushed last and so lie on top. In a mixed layer they follow the one family that
  // drawnFamily names, and carry no geometry filter.
  if (labels?.enabled && labels.field.trim()) elements.push(labelElement(layer, labels, family))
  return elements.filter((element) => element !== false)
}

/**
 * Anything but bilinear, a layer without raster settings included, is drawn with nearest, which
 * keeps the edges of cells sharp. With no fade, tiles appear at once.
 */
export function rasterLayerStyle(layer: SpatialLayer): RasterLayerSpecification {
  return {
    ...named(layer, 'raster'),
    type: 'raster',
    paint: {
      'raster-opacity': layer.opacity,
      'raster-resampling': layer.raster?.symbology.resampling === 'bilinear' ? 'linear' : 'nearest',
      'raster-fade-duration': 0,
    },
  }
}

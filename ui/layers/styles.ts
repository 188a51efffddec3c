/** How a layer is drawn: the records that it stores. What they come to on the map is worked out in `styling`. */
import type { Bbox, RasterInfo, RasterSymbology } from '@/core/r/protocol'

export type PointShape = 'circle' | 'square' | 'triangle' | 'cross' | 'diamond'

export type ColumnType = 'numeric' | 'categorical'

/** A colour driven by an attribute. `type` is fixed when the binding is made and says which table `scale` names. */
export type ColorBinding = { column: string; type: ColumnType; scale: string }

export type LineDash = 'solid' | 'dashed' | 'dotted'

export type LayerSymbology = {
  fillColor: string
  fillOpacity: number
  borderColor: string
  borderWidth: number
  haloColor: string
  haloStrength: number
  pointSize: number
  pointShape: PointShape
  lineWidth: number
  lineDash: LineDash
  fillColorBinding?: ColorBinding
  borderColorBinding?: ColorBinding
  haloColorBinding?: ColorBinding
}

export type LabelAnchor = 'center' | 'top' | 'bottom' | 'left' | 'right' | `${'top' | 'bottom'}-${'left' | 'right'}`

export type LabelSettings = {
  enabled: boolean
  /** Text with column names in braces: "City: {NAME}". */
  field: string
  fontSize: number
  fontFamily: string
  bold: boolean
  italic: boolean
  color: string
  opacity: number
  haloColor: string
  haloWidth: number
  haloBlur: number
  anchor: LabelAnchor
  /** In ems, like `offsetY`, `letterSpacing` and `maxWidth`. */
  offsetX: number
  offsetY: number
  overlapStrategy: 'never' | 'cooperative' | 'always'
  textTransform: 'none' | 'uppercase' | 'lowercase'
  letterSpacing: number
  maxWidth: number
  /** Pixels between repeated labels along a line. */
  symbolSpacing: number
  minZoom: number
}

export type RasterMeta = Omit<RasterInfo, 'resolution' | 'extent4326'>

export type RasterLayerInfo = {
  /** The server's id. Unlike the map layer's id it changes with every fresh registration. */
  layerId: string
  /** Rises with every restyle; tiles of one version never change. */
  version: number
  bounds: Bbox
  maxzoom: number
  meta: RasterMeta
  symbology: RasterSymbology
  /** The values that the stretch resolved to, one per selected band. */
  stretchRange: { lo: number[]; hi: number[] }
}

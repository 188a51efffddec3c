/** What a code export dialog remembers, and how its entries follow one another. */
import { clamp } from '@/core/clamp'
import type { ExportUnit } from '@/core/export-units'
import type { PlotFormat } from '@/core/r/protocol'
import type { SpatialState } from '@/layers/spatial-store'
import { DEFAULT_MAP_ANNOTATIONS, type MapAnnotations, seededAnnotations } from './annotations'
import { type AspectSettings, heightFor, INITIAL_ASPECT, type Sides, targetSides } from './aspect-ratio'
import { convertUnit, toPx } from './image/size'

export type FileSettings = {
  format: PlotFormat
  width: number
  height: number
  units: ExportUnit
  dpi: number
  customDpi: string
  fileName: string
  directory: string
}

export type CodeSettings = {
  activeView: boolean
  exportOpen: boolean
  annotations: MapAnnotations
  aspect: AspectSettings
  file: FileSettings
}

const INITIAL_WIDTH = 1200

export const INITIAL_SETTINGS: CodeSettings = {
  activeView: false,
  exportOpen: false,
  annotations: DEFAULT_MAP_ANNOTATIONS,
  aspect: INITIAL_ASPECT,
  file: {
    format: 'png',
    width: INITIAL_WIDTH,
    height: 900,
    units: 'px',
    dpi: 150,
    customDpi: '',
    fileName: 'map.png',
    directory: '',
  },
}

/** Tile zoom, legend, arrow and a height in pixels are taken from the map anew; all else stays as the user left it. */
export function atOpening(settings: CodeSettings, map: SpatialState, editor: Sides | null): CodeSettings {
  const { annotations, aspect, file } = settings
  return {
    ...settings,
    annotations: { ...annotations, ...seededAnnotations(map) },
    aspect: { ...aspect, tileZoom: clamp(Math.round(map.viewState.zoom), 1, 18) },
    file: editor && file.units === 'px' ? { ...file, height: heightFor(INITIAL_WIDTH, editor, 'px') } : file,
  }
}

/** Another preset or orientation gives the file its height, unless the ratio is the user's own. */
export function withAspect(
  settings: CodeSettings,
  change: Partial<AspectSettings>,
  editor: Sides | null,
): CodeSettings {
  const { aspect: before, file } = settings
  const aspect = { ...before, ...change }
  const isReshaped = aspect.arPreset !== before.arPreset || aspect.arOrientation !== before.arOrientation
  const sides = isReshaped && aspect.arPreset !== 'custom' && targetSides(aspect, editor)
  return { ...settings, aspect, file: sides ? { ...file, height: heightFor(file.width, sides, file.units) } : file }
}

export function withSide(file: FileSettings, side: 'width' | 'height', typed: number): FileSettings {
  const length = file.units === 'px' ? Math.trunc(typed) : typed
  return { ...file, [side]: length > 0 ? length : 1 }
}

export function withUnits(file: FileSettings, units: ExportUnit): FileSettings {
  const convert = (length: number) =>
    units === 'px' ? toPx(length, file.units, file.dpi) : convertUnit(length, file.units, units, file.dpi)
  return { ...file, units, width: convert(file.width), height: convert(file.height) }
}

export function withFormat(file: FileSettings, format: PlotFormat): FileSettings {
  return format === file.format
    ? file
    : { ...file, format, fileName: `${file.fileName.replace(/\.[^.]+$/, '')}.${format}` }
}

/** R tells the format by the ending, and stops at "report" or "Figure 1.2". */
export const renderedName = ({ fileName, format }: FileSettings) =>
  /\.[a-z]{3,4}$/i.test(fileName) ? fileName : `${fileName}.${format}`

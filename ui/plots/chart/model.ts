/** A chart as the builder holds it. It is never saved. */
import { type ChartAes, DEFAULT_AES } from './aesthetics'
import type { GeomType } from './geoms'

/** The settings of all geoms, so that a layer keeps them when its geom changes. */
export type GeomCustomize = {
  alphaFixed: number
  position: 'stack' | 'dodge' | 'fill' | 'identity'
  pointSize: number
  jitter: boolean
  linewidth: number
  linetype: 'solid' | 'dashed' | 'dotted' | 'dotdash' | 'longdash' | 'twodash'
  bins: number
  smoothMethod: 'auto' | 'lm' | 'loess' | 'gam'
  smoothSe: boolean
  /** Empty for none, and the mere beginning of a colour while it is typed. */
  colorFixed: string
  fillFixed: string
}

export type ChartLayer = { id: string; geomType: GeomType; customize: GeomCustomize; visible: boolean }

export type ChartLabels = Record<
  'title' | 'subtitle' | 'caption' | 'xLabel' | 'yLabel' | 'colourLabel' | 'fillLabel',
  string
>

export type Angle = 0 | 45 | 90

export type ChartTheme = {
  /** The theme function with its package; empty for the look that ggplot2 has by itself. */
  base: string
  legendPosition: 'right' | 'left' | 'top' | 'bottom' | 'none'
  xAngle: Angle
  yAngle: Angle
  baseFontSize: number
  panelGrid: 'both' | 'major' | 'none'
}

export type ChartState = {
  dataset: string
  layers: readonly ChartLayer[]
  aes: ChartAes
  labels: ChartLabels
  theme: ChartTheme
}

export const MAX_LAYERS = 4

const DEFAULT_CUSTOMIZE: Readonly<GeomCustomize> = {
  alphaFixed: 1,
  position: 'stack',
  pointSize: 2,
  jitter: false,
  linewidth: 0.8,
  linetype: 'solid',
  bins: 30,
  smoothMethod: 'auto',
  smoothSe: true,
  colorFixed: '',
  fillFixed: '',
}

const DEFAULT_LABELS: Readonly<ChartLabels> = {
  title: '',
  subtitle: '',
  caption: '',
  xLabel: '',
  yLabel: '',
  colourLabel: '',
  fillLabel: '',
}

const DEFAULT_THEME: Readonly<ChartTheme> = {
  base: 'ggplot2::theme_minimal',
  legendPosition: 'right',
  xAngle: 0,
  yAngle: 0,
  baseFontSize: 11,
  panelGrid: 'both',
}

let layersMade = 0

const generateId = () => `layer_${Date.now()}_${++layersMade}`

export function newLayer(geomType: GeomType = 'point'): ChartLayer {
  return { id: generateId(), geomType, customize: { ...DEFAULT_CUSTOMIZE }, visible: true }
}

export function makeDefaultState(): ChartState {
  return {
    dataset: '',
    layers: [newLayer()],
    aes: { ...DEFAULT_AES },
    labels: { ...DEFAULT_LABELS },
    theme: { ...DEFAULT_THEME },
  }
}

/** Another dataset has other columns. Picking the same one again, as Tab does on its way through, loses nothing. */
export function withDataset(chart: ChartState, dataset: string): ChartState {
  return dataset === chart.dataset ? chart : { ...chart, dataset, aes: { ...DEFAULT_AES } }
}

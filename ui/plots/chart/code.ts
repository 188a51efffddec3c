/** A chart as ggplot2 code. */
import { isCompleteColor } from '@/core/controls/colors'
import { rName, rStr } from '@/core/r/code'
import { type ChartAes, MAPPED_SLOTS } from './aesthetics'
import type { GeomType } from './geoms'
import type { ChartLabels, ChartState, ChartTheme, GeomCustomize } from './model'

/** Arguments in order, as R code. False and empty ones are left out. */
type Args = Record<string, string | number | false>

function written(args: Args): string[] {
  return Object.entries(args).flatMap(([name, value]) => (value === false || value === '' ? [] : `${name} = ${value}`))
}

const call = (name: string, args: readonly string[], separator = ', ') => `ggplot2::${name}(${args.join(separator)})`
const unless = (value: string, usual: string) => value !== usual && rStr(value)
const colour = (text: string) => isCompleteColor(text) && rStr(text)

/** A fixed value would wipe out a mapping, so it is written only while its slot is empty. */
function geomParamsForLayer(geom: GeomType, settings: GeomCustomize, aes: ChartAes): string[] {
  const fixed: Args = {
    alpha: !aes.alpha && settings.alphaFixed !== 1 && settings.alphaFixed,
    colour: !aes.colour && colour(settings.colorFixed),
    fill: !aes.fill && colour(settings.fillFixed),
  }
  // Written at their defaults too, which aren't ggplot2's. A line takes a mapped size as its width.
  const size = !aes.size && settings.pointSize
  const linewidth = !aes.size && settings.linewidth
  const position = unless(settings.position, 'stack')

  const argsOf: Record<GeomType, Args> = {
    point: { ...fixed, size, position: settings.jitter && 'ggplot2::position_jitter(width = 0.2, height = 0)' },
    line: { ...fixed, linewidth, linetype: unless(settings.linetype, 'solid') },
    bar: { stat: '"count"', ...fixed, position },
    col: { ...fixed, position },
    histogram: { bins: settings.bins, ...fixed, position },
    boxplot: fixed,
    density: fixed,
    violin: fixed,
    area: { ...fixed, linewidth },
    smooth: { ...fixed, linewidth, method: unless(settings.smoothMethod, 'auto'), se: !settings.smoothSe && 'FALSE' },
  }
  return written(argsOf[geom])
}

function labelsLine({ title, subtitle, caption, xLabel, yLabel, colourLabel, fillLabel }: ChartLabels): string {
  const texts = { title, subtitle, caption, x: xLabel, y: yLabel, colour: colourLabel, fill: fillLabel }
  const args = Object.entries(texts).flatMap(([name, text]) => (text ? `${name} = ${rStr(text)}` : []))
  return args.length > 0 ? call('labs', args) : ''
}

function facetsLine({ facetRow, facetCol }: ChartAes): string {
  const side = (column: string) => (column ? rName(column) : '.')
  return facetRow || facetCol ? call('facet_grid', [`${side(facetRow)} ~ ${side(facetCol)}`]) : ''
}

const GGPLOT_FONT_SIZE = 11

/** Other packages' themes have their own ideas of font size, legend and grid, so nothing goes without saying there. */
const isForeign = (base: string) => base !== '' && !base.startsWith('ggplot2::')

function baseThemeLine({ base, baseFontSize }: ChartTheme): string {
  if (baseFontSize === GGPLOT_FONT_SIZE && !isForeign(base)) return base && `${base}()`
  const argument = base.startsWith('cowplot::') ? 'font_size' : 'base_size'
  return `${base || 'ggplot2::theme_gray'}(${argument} = ${baseFontSize})`
}

function blankedGrid({ base, panelGrid }: ChartTheme): string[] {
  if (panelGrid === 'both') return []
  if (panelGrid === 'major') return ['panel.grid.minor']
  // Lines that a theme sets one by one don't follow `panel.grid`.
  if (isForeign(base)) return ['major.x', 'major.y', 'minor.x', 'minor.y'].map((lines) => `panel.grid.${lines}`)
  return ['panel.grid']
}

function themeSettingsLine(theme: ChartTheme): string {
  const turned = (angle: number) => angle !== 0 && `ggplot2::element_text(angle = ${angle}, hjust = 1)`
  const settings = [
    ...written({
      'legend.position': (theme.legendPosition !== 'right' || isForeign(theme.base)) && rStr(theme.legendPosition),
      'axis.text.x': turned(theme.xAngle),
      'axis.text.y': turned(theme.yAngle),
    }),
    ...blankedGrid(theme).map((element) => `${element} = ggplot2::element_blank()`),
  ]
  return settings.length > 0 ? call('theme', settings, ',\n    ') : ''
}

/** `dataset` is R code here. Empty when there is nothing to draw. */
export function buildGgplotCode({ dataset, layers, aes, labels, theme }: ChartState): string {
  const shown = layers.filter(({ visible }) => visible)
  if (dataset === '' || shown.length === 0) return ''
  const mappings = MAPPED_SLOTS.filter((slot) => aes[slot]).map((slot) => `${slot} = ${rName(aes[slot])}`)
  const lines = [
    call('ggplot', [dataset, call('aes', mappings)]),
    ...shown.map(({ geomType, customize }) => call(`geom_${geomType}`, geomParamsForLayer(geomType, customize, aes))),
    labelsLine(labels),
    facetsLine(aes),
    baseThemeLine(theme),
    themeSettingsLine(theme),
  ]
  return lines.filter(Boolean).join(' +\n  ')
}

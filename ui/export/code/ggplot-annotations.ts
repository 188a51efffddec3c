/** What stands around the layers of a ggplot2 map. */
import type { Corner } from '@/core/controls/corner'
import { rStr } from '@/core/r/code'
import type { NorthArrowStyle } from '@/layers/decorations'
import { type Align, hasLayoutChanges, type MapAnnotations, shownText, type TextRole } from '../annotations'
import { call, named, rNum } from './r-text'

const HJUST: Record<Align, number> = { left: 0, center: 0.5, right: 1 }

/**
 * The codes that ggspatial takes for a corner. The Record type makes a new Corner fail to compile
 * until it has one.
 */
const LOCATIONS: Record<Corner, string> = {
  'top-left': 'tl',
  'top-right': 'tr',
  'bottom-left': 'bl',
  'bottom-right': 'br',
}

/**
 * These are R calls and go into the script unquoted, unlike the locations. Five styles share three
 * ggspatial functions.
 */
const ARROW_STYLES: Record<NorthArrowStyle, string> = {
  split: 'north_arrow_fancy_orienteering()',
  compass: 'north_arrow_fancy_orienteering()',
  open: 'north_arrow_orienteering()',
  simple: 'north_arrow_minimal()',
  dot: 'north_arrow_minimal()',
}

/**
 * Gives false when the arrow is switched off, which the caller's list of components leaves out.
 */
export function northArrow(a: MapAnnotations) {
  const size = `unit(${rNum(a.northArrowExportSize)}, "cm")`
  const args = named({
    location: rStr(LOCATIONS[a.northArrowExportPos]),
    style: ARROW_STYLES[a.northArrowExportStyle],
    height: size,
    width: size,
  })
  return a.showNorthArrowExport && call('annotation_north_arrow', args)
}

export function scalebar(a: MapAnnotations) {
  const args = named({
    location: rStr(LOCATIONS[a.scalebarGgplotPos]),
    style: rStr(a.scalebarGgplotStyle),
    unit_category: rStr(a.scalebarGgplotUnits),
    width_hint: rNum(a.scalebarGgplotWidthHint),
    text_cex: rNum(a.scalebarGgplotTextCex),
  })
  return a.showScalebarGgplot && call('annotation_scale', args)
}

/**
 * A role without text drops out of the arguments, and with none left there is no `labs` call at
 * all.
 */
export function titles(a: MapAnnotations) {
  const text = (role: TextRole) => shownText(a, role) && rStr(shownText(a, role))
  const args = named({ title: text('title'), subtitle: text('subtitle'), caption: text('caption') })
  return args.length > 0 && call('labs', args)
}

/**
 * An opaque colour stays a plain string; an alpha of 0.5 on "#ffffff" gives
 * `scales::alpha("#ffffff", 0.5)`.
 */
const withAlpha = (color: string, alpha: number) =>
  alpha < 1 ? `scales::alpha(${rStr(color)}, ${rNum(alpha)})` : rStr(color)

/**
 * The keys are put together from the role, so 'title' reads titleSize, titleFace, titleAlign and
 * titleColor. A role without text yields no entry.
 */
function textStyle(a: MapAnnotations, role: TextRole) {
  const [size, face, hjust, color] = [a[`${role}Size`], a[`${role}Face`], HJUST[a[`${role}Align`]], a[`${role}Color`]]
  return (
    shownText(a, role) && `element_text(size = ${size}, face = ${rStr(face)}, hjust = ${hjust}, color = ${rStr(color)})`
  )
}

/**
 * Empty unless the layout was changed, so that the chosen ggplot2 theme keeps its own ground and
 * font.
 */
function pageEntries(a: MapAnnotations): string[] {
  const ground = `element_rect(fill = ${rStr(a.bgColor)}, color = NA)`
  const text = `element_text(family = ${rStr(a.fontFamily)}, size = ${a.baseFontSize})`
  return hasLayoutChanges(a) ? named({ 'plot.background': ground, 'panel.background': ground, text }) : []
}

/**
 * The position 'right' is ggplot2's default and is not written. With 'none' the position is the
 * only entry, as there is no legend left to style.
 */
function legendEntries(a: MapAnnotations) {
  const position = a.ggplotLegendPos !== 'right' && `legend.position = ${rStr(a.ggplotLegendPos)}`
  if (a.ggplotLegendPos === 'none') return [position]
  const text = (part: 'Title' | 'Text') =>
    `element_text(size = ${a[`ggplotLegend${part}Size`]}, colour = ${rStr(a[`ggplotLegend${part}Color`])})`
  const fill = withAlpha(a.ggplotLegendBgColor, a.ggplotLegendBgAlpha)
  return [
    position,
    a.ggplotLegendDir === 'horizontal' && 'legend.direction = "horizontal"',
    ...named({ 'legend.title': text('Title'), 'legend.text': text('Text') }),
    `legend.background = element_rect(fill = ${fill}, color = ${a.ggplotLegendFrame ? rStr(a.panelBorderColor) : 'NA'})`,
  ]
}

/**
 * Has to be added after the complete `theme_*()` of the plot, which would otherwise replace these
 * settings.
 */
export function theme(a: MapAnnotations): string {
  const border = `element_rect(color = ${rStr(a.panelBorderColor)}, linewidth = ${rNum(a.panelBorderLwd)}, fill = NA)`
  const gridColor = withAlpha(a.graticulesGgplotColor, a.graticulesGgplotAlpha)
  return call('theme', [
    ...named({
      'plot.title': textStyle(a, 'title'),
      'plot.subtitle': textStyle(a, 'subtitle'),
      'plot.caption': textStyle(a, 'caption'),
    }),
    ...pageEntries(a),
    ...legendEntries(a),
    a.showPanelBorder && `panel.border = ${border}`,
    a.showGraticulesGgplot &&
      `panel.grid.major = element_line(color = ${gridColor}, linewidth = ${rNum(a.graticulesGgplotLwd)})`,
  ])
}

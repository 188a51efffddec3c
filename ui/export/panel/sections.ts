/** The sections of the annotations panel, top to bottom, with their rows in each dialect. */
import {
  ALIGNS,
  COMPASS_TYPES,
  FONT_FACES,
  GGPLOT_LEGEND_POSITIONS,
  GGPLOT_THEMES,
  SHOWS_TEXT,
  type TextRole,
} from '../annotations'
import type { Dialect } from '../code/params'
import {
  buttons,
  color,
  corner,
  FRAME_SIDES,
  fontFamily,
  margins,
  number,
  outerBackground,
  placement,
  type Row,
  rows,
  rule,
  text,
  toggle,
  when,
  words,
} from './rows'

/**
 * Serves the opacities and also the rounding of the frame. A change here reaches them all, in both
 * dialects.
 */
const FRACTION = { min: 0, max: 1, step: 0.05 }
/**
 * The tmap compass uses this range without a unit, while the ggplot north arrow spreads it and
 * adds "cm".
 */
const SYMBOL_SIZE = { min: 0.5, max: 5, step: 0.1 }
const LINE_WIDTH = { min: 0.1, max: 5, step: 0.1, unit: 'pt' }
/**
 * Unlike `points`, this neither asks for whole numbers nor gives a fallback.
 */
const LEGEND_POINTS = { min: 6, max: 24, unit: 'pt' }
/**
 * The graticules' two line counts share this rule: whole numbers from 2 to 20, with 5 as the
 * fallback.
 */
const LINE_COUNT = { min: 2, max: 20, whole: true, fallback: 5 }

/**
 * For sizes that carry no unit, such as the tmap text sizes. Only the limits differ from row to
 * row; the step stays 0.05.
 */
const relative = (min: number, max: number) => ({ min, max, step: 0.05 })
/**
 * The first argument is the fallback, not the lower limit, which is fixed at 6. `points(16, 72)`
 * allows 6 to 72 and falls back to 16.
 */
const points = (fallback: number, max: number) => ({ min: 6, max, whole: true, fallback, unit: 'pt' })

/**
 * Builds the rows of one text for both dialects. The field names are put together from the role,
 * so "title" binds `titleText`, `titleSize`, `titleFace` and so on; a new role needs the whole set
 * of fields under that pattern.
 */
function textRows(role: TextRole, placeholder: string, size: ReturnType<typeof points>) {
  // The extra rows go inside the toggle, after the common ones, so they disappear with the rest
  // when the text is switched off.
  const section = (...more: Row[]) =>
    toggle(
      `Show ${role}`,
      SHOWS_TEXT[role],
      text(placeholder, `${role}Text`),
      number('Size', `${role}Size`, size),
      buttons('Style', `${role}Face`, FONT_FACES),
      color('Color', `${role}Color`),
      buttons('Align', `${role}Align`, ALIGNS),
      ...more,
    )
  // Both dialects bind the same common fields, so a text typed under one is there under the other.
  // Frame and Justify exist for tmap alone.
  return {
    tmap: section(buttons('Frame', `${role}Position`, FRAME_SIDES), buttons('Justify', `${role}Just`, ALIGNS)),
    ggplot: section(),
  }
}

/**
 * One row value placed in both dialects' Layout sections. That works because a row holds no state
 * of its own and reads everything from the form it is called with, so both show and change the
 * same fields.
 */
const PAGE = rows(color('Background', 'bgColor'), fontFamily, number('Base size', 'baseFontSize', points(12, 24)))

/**
 * The array order is the order on screen. A section may lack a dialect, as "Theme & Frame" has no
 * tmap rows, so a reader of this list must cope with an undefined row. Legend, arrow, scale bar
 * and graticules bind separate fields for each dialect, and a change under one does not carry over
 * to the other. The tmap legend hangs on a boolean, whereas the ggplot legend has none: its
 * position "none" hides the other rows, and the position row stays outside the `when` so that the
 * legend can be brought back.
 */
export const SECTIONS: ({ title: string } & Partial<Record<Dialect, Row>>)[] = [
  { title: 'Title', ...textRows('title', 'Map Title', points(16, 72)) },
  { title: 'Subtitle', ...textRows('subtitle', 'Map subtitle', points(12, 48)) },
  { title: 'Caption / Source', ...textRows('caption', 'Source: ', points(9, 24)) },
  {
    title: 'Legend',
    tmap: toggle(
      'Show legend',
      'showLegendExport',
      placement('legendExport'),
      buttons('Orient.', 'legendExportOrientation', words('portrait', 'landscape')),
      text('Legend title', 'legendExportTitle'),
      number('Title size', 'legendExportTitleSize', relative(0.5, 3)),
      color('Title color', 'legendExportTitleColor'),
      buttons('Title style', 'legendExportTitleFace', FONT_FACES),
      number('Text size', 'legendExportTextSize', relative(0.5, 2)),
      color('Text color', 'legendExportTextColor'),
      color('Background', 'legendExportBgColor'),
      number('BG opacity', 'legendExportBgAlpha', FRACTION),
      toggle('Legend frame', 'legendExportFrame'),
    ),
    ggplot: rows(
      buttons('Position', 'ggplotLegendPos', words(...GGPLOT_LEGEND_POSITIONS)),
      when(
        (a) => a.ggplotLegendPos !== 'none',
        buttons('Direction', 'ggplotLegendDir', words('vertical', 'horizontal')),
        text('Legend title (default: column name)', 'ggplotLegendTitle'),
        number('Title size', 'ggplotLegendTitleSize', LEGEND_POINTS),
        color('Title color', 'ggplotLegendTitleColor'),
        number('Text size', 'ggplotLegendTextSize', LEGEND_POINTS),
        color('Text color', 'ggplotLegendTextColor'),
        color('Background', 'ggplotLegendBgColor'),
        number('BG opacity', 'ggplotLegendBgAlpha', FRACTION),
        toggle('Legend frame', 'ggplotLegendFrame'),
      ),
    ),
  },
  {
    title: 'North Arrow',
    tmap: toggle(
      'Show compass',
      'showCompassExport',
      buttons(
        '',
        'compassExportType',
        COMPASS_TYPES.map((value) => ({ value, label: value })),
      ),
      placement('compassExport'),
      number('Size', 'compassExportSize', SYMBOL_SIZE),
      toggle(
        'Show N label',
        'compassExportShowLabels',
        number('Label size', 'compassExportTextSize', relative(0.5, 2)),
      ),
      color('Dark color', 'compassExportColorDark'),
      color('Light color', 'compassExportColorLight'),
    ),
    ggplot: toggle(
      'Show north arrow',
      'showNorthArrowExport',
      buttons('Style', 'northArrowExportStyle', [
        { value: 'split', label: 'Fancy' },
        { value: 'open', label: 'Open' },
        { value: 'simple', label: 'Minimal' },
      ]),
      corner('northArrowExportPos'),
      number('Size', 'northArrowExportSize', { ...SYMBOL_SIZE, unit: 'cm' }),
    ),
  },
  {
    title: 'Scale Bar',
    tmap: toggle(
      'Show scale bar',
      'showScalebar',
      placement('scalebar'),
      text('auto, e.g. 0,50,100', 'scalebarBreaks', 'Breaks'),
      number('Text size', 'scalebarTextSize', relative(0.4, 2)),
      color('Dark color', 'scalebarColorDark'),
      color('Light color', 'scalebarColorLight'),
      number('Line width', 'scalebarLwd', { min: 0.5, max: 5, step: 0.5, unit: 'pt' }),
    ),
    ggplot: toggle(
      'Show scale bar',
      'showScalebarGgplot',
      corner('scalebarGgplotPos'),
      buttons('Style', 'scalebarGgplotStyle', words('ticks', 'bar')),
      buttons('Units', 'scalebarGgplotUnits', words('metric', 'imperial')),
      number('Width hint', 'scalebarGgplotWidthHint', relative(0.1, 0.5)),
      number('Text size', 'scalebarGgplotTextCex', relative(0.3, 2)),
    ),
  },
  {
    title: 'Graticules',
    tmap: toggle(
      'Show graticules',
      'showGraticules',
      number('Lines X', 'graticulesNX', LINE_COUNT),
      number('Lines Y', 'graticulesNY', LINE_COUNT),
      toggle('Cardinal labels', 'graticulesLabels'),
      color('Color', 'graticulesColor'),
      number('Alpha', 'graticulesAlpha', FRACTION),
      number('Line width', 'graticulesLwd', LINE_WIDTH),
    ),
    ggplot: toggle(
      'Show graticules',
      'showGraticulesGgplot',
      color('Color', 'graticulesGgplotColor'),
      number('Alpha', 'graticulesGgplotAlpha', FRACTION),
      number('Line width', 'graticulesGgplotLwd', LINE_WIDTH),
    ),
  },
  {
    title: 'Theme & Frame',
    ggplot: rows(
      buttons('Base theme', 'ggplotTheme', words(...GGPLOT_THEMES)),
      toggle(
        'Panel border',
        'showPanelBorder',
        color('Border color', 'panelBorderColor'),
        number('Border width', 'panelBorderLwd', LINE_WIDTH),
      ),
    ),
  },
  {
    title: 'Layout',
    tmap: rows(
      PAGE,
      toggle(
        'Show map frame',
        'showFrame',
        color('Frame color', 'frameColor'),
        number('Frame width', 'frameLwd', { min: 0.5, max: 10, step: 0.5, fallback: 1, unit: 'pt' }),
      ),
      rule,
      margins('Outer margins', 'outer'),
      margins('Inner margins', 'inner'),
      rule,
      outerBackground,
      number('Frame round', 'frameR', FRACTION),
    ),
    ggplot: PAGE,
  },
]

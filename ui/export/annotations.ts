/** All that an exported R map carries besides its layers. It holds values as they are set; the generators convert them. */
import type { Corner } from '@/core/controls/corner'
import type { NorthArrowStyle } from '@/layers/decorations'
import type { SpatialState } from '@/layers/spatial-store'

/**
 * `value` is what the settings hold and `label` what the user reads. The field `fontFamily` is a
 * plain string, so the compiler doesn't check that its default stands in this list.
 */
export const FONT_FAMILIES = [
  { value: 'sans', label: 'Sans (default)' },
  { value: 'serif', label: 'Serif' },
  { value: 'mono', label: 'Monospace' },
  { value: 'Helvetica', label: 'Helvetica' },
  { value: 'Arial', label: 'Arial' },
  { value: 'Times New Roman', label: 'Times New Roman' },
  { value: 'Courier', label: 'Courier' },
  { value: 'Palatino', label: 'Palatino' },
] as const

/**
 * The values are R's own names for the faces. They also make up the type `FontFace`, so a change
 * here reaches each field declared with it.
 */
export const FONT_FACES = [
  { value: 'plain', label: 'Normal' },
  { value: 'bold', label: 'Bold' },
  { value: 'italic', label: 'Italic' },
  { value: 'bold.italic', label: 'B+I' },
] as const

export const ALIGNS = [
  { value: 'left', label: 'L' },
  { value: 'center', label: 'C' },
  { value: 'right', label: 'R' },
] as const

/**
 * These lists are constants so that their members can serve as types too: the defaults below take
 * their choices from them, and a value that isn't listed fails to compile.
 */
export const COMPASS_TYPES = ['arrow', '4star', '8star', 'radar', 'rose'] as const
export const GGPLOT_THEMES = ['void', 'minimal', 'classic', 'bw', 'gray', 'linedraw', 'light', 'dark'] as const
export const GGPLOT_LEGEND_POSITIONS = ['right', 'left', 'top', 'bottom', 'none'] as const

export type FontFace = (typeof FONT_FACES)[number]['value']
export type Align = (typeof ALIGNS)[number]['value']
/**
 * The four sides come on top of the corners. Fields of the plain type `Corner`, such as those for
 * ggplot's arrow and scale bar, can't take a side.
 */
export type Position = Corner | 'top' | 'bottom' | 'left' | 'right'
/** Along the side that an item stands at; it has no effect in a corner. */
export type Justification = Align | 'top' | 'bottom'

/**
 * Each role is also the start of field names: `title` leads to `titleText`, `titleSize` and so on.
 * `shownText` builds such a name, so a new role needs its fields in `TEXTS` and an entry in
 * `SHOWS_TEXT`.
 */
export type TextRole = 'title' | 'subtitle' | 'caption'
/** What tmap can place at eight positions, inside or outside the frame. */
export type PlacedItem = 'legendExport' | 'compassExport' | 'scalebar'
/**
 * These begin the names of the margin fields, as in `outerMarginTop` and `innerMarginTop`.
 */
export type MarginKind = 'outer' | 'inner'

/**
 * Switches are named the other way round from the other text fields, `showTitle` against
 * `titleText`, so they are looked up here. `as const` keeps the exact names, by which the compiler
 * knows that the field is a boolean.
 */
export const SHOWS_TEXT = { title: 'showTitle', subtitle: 'showSubtitle', caption: 'showCaption' } as const

/** A default that is one of several choices. */
const oneOf = <Choice>(value: Choice) => value

/**
 * Each text is off at first, so `shownText` gives an empty string until the user switches one on.
 * `oneOf` keeps the choices open: without it `titleFace` would have the type string and accept
 * anything.
 */
const TEXTS = {
  showTitle: false,
  titleText: 'Map Title',
  titleSize: 16,
  titleFace: oneOf<FontFace>('bold'),
  titleColor: '#000000',
  titleAlign: oneOf<Align>('center'),
  showSubtitle: false,
  subtitleText: '',
  subtitleSize: 12,
  subtitleFace: oneOf<FontFace>('plain'),
  subtitleColor: '#555555',
  subtitleAlign: oneOf<Align>('center'),
  showCaption: false,
  captionText: 'Source: ',
  captionSize: 9,
  captionFace: oneOf<FontFace>('plain'),
  captionColor: '#777777',
  captionAlign: oneOf<Align>('left'),
  titleJust: oneOf<Align>('center'),
  subtitleJust: oneOf<Align>('center'),
  captionJust: oneOf<Align>('left'),
  titlePosition: oneOf<'inside' | 'outside'>('outside'),
  subtitlePosition: oneOf<'inside' | 'outside'>('outside'),
  captionPosition: oneOf<'inside' | 'outside'>('inside'),
}

/** Layout code is written only when one of these has changed. Margins are in per cent. */
const PAGE = {
  bgColor: '#ffffff',
  showFrame: false,
  frameColor: '#000000',
  frameLwd: 1,
  fontFamily: 'sans',
  baseFontSize: 12,
  outerMarginTop: 0,
  outerMarginRight: 0,
  outerMarginBottom: 0,
  outerMarginLeft: 0,
  innerMarginTop: 0,
  innerMarginRight: 0,
  innerMarginBottom: 0,
  innerMarginLeft: 0,
  outerBgColor: '',
  frameR: 0,
}

/**
 * The three placed items follow one naming pattern: the item's name plus `Position`, `PositionIn`
 * and `Justification`. Code that builds field names from a `PlacedItem` needs all three for each
 * item. `PositionIn` tells whether the item stands inside the frame.
 */
const TMAP = {
  showLegendExport: false,
  legendExportPosition: oneOf<Position>('bottom-right'),
  legendExportPositionIn: true,
  legendExportJustification: oneOf<Justification>('center'),
  legendExportOrientation: oneOf<'portrait' | 'landscape'>('portrait'),
  legendExportTitle: '',
  legendExportTitleSize: 1,
  legendExportTitleColor: '#000000',
  legendExportTitleFace: oneOf<FontFace>('plain'),
  legendExportTextSize: 0.8,
  legendExportTextColor: '#000000',
  legendExportBgColor: '#ffffff',
  legendExportBgAlpha: 0.7,
  legendExportFrame: false,

  showCompassExport: false,
  compassExportType: oneOf<(typeof COMPASS_TYPES)[number]>('arrow'),
  compassExportPosition: oneOf<Position>('top-right'),
  compassExportPositionIn: true,
  compassExportJustification: oneOf<Justification>('center'),
  compassExportSize: 1,
  compassExportShowLabels: true,
  compassExportTextSize: 0.8,
  compassExportColorDark: '#000000',
  compassExportColorLight: '#ffffff',

  showScalebar: false,
  scalebarPosition: oneOf<Position>('bottom-left'),
  scalebarPositionIn: true,
  scalebarJustification: oneOf<Justification>('center'),
  scalebarBreaks: '',
  scalebarTextSize: 0.7,
  scalebarColorDark: '#000000',
  scalebarColorLight: '#ffffff',
  scalebarLwd: 1,

  showGraticules: false,
  graticulesNX: 5,
  graticulesNY: 5,
  graticulesLabels: true,
  graticulesLwd: 0.5,
  graticulesColor: '#888888',
  graticulesAlpha: 0.4,
}

/**
 * Where tmap has a field for the same thing, the name here differs, as `showScalebarGgplot` does
 * from `showScalebar`. Both dialects thus keep their own values in the one flat object.
 */
const GGPLOT = {
  ggplotTheme: oneOf<(typeof GGPLOT_THEMES)[number]>('void'),
  ggplotLegendPos: oneOf<(typeof GGPLOT_LEGEND_POSITIONS)[number]>('right'),
  ggplotLegendDir: oneOf<'vertical' | 'horizontal'>('vertical'),
  ggplotLegendTitle: '',
  ggplotLegendTitleSize: 11,
  ggplotLegendTitleColor: '#000000',
  ggplotLegendTextSize: 9,
  ggplotLegendTextColor: '#000000',
  ggplotLegendBgColor: '#ffffff',
  ggplotLegendBgAlpha: 1,
  ggplotLegendFrame: false,

  showNorthArrowExport: false,
  northArrowExportStyle: oneOf<NorthArrowStyle>('split'),
  northArrowExportPos: oneOf<Corner>('top-right'),
  northArrowExportSize: 1.5,

  showScalebarGgplot: false,
  scalebarGgplotPos: oneOf<Corner>('bottom-left'),
  scalebarGgplotStyle: oneOf<'ticks' | 'bar'>('ticks'),
  scalebarGgplotUnits: oneOf<'metric' | 'imperial'>('metric'),
  scalebarGgplotWidthHint: 0.25,
  scalebarGgplotTextCex: 0.7,

  showGraticulesGgplot: false,
  graticulesGgplotColor: '#888888',
  graticulesGgplotAlpha: 0.5,
  graticulesGgplotLwd: 0.3,

  showPanelBorder: false,
  panelBorderColor: '#000000',
  panelBorderLwd: 0.5,
}

/**
 * The groups share no field name, so their order doesn't matter. A name used twice would silently
 * take the value of the later group.
 */
export const DEFAULT_MAP_ANNOTATIONS = { ...TEXTS, ...PAGE, ...TMAP, ...GGPLOT }

/**
 * Derived from the defaults: a field added to a group above is part of the type at once, and its
 * default decides what it may hold.
 */
export type MapAnnotations = typeof DEFAULT_MAP_ANNOTATIONS

/**
 * Compares values and doesn't record edits: a `baseFontSize` of 14 counts as a change, and setting
 * it back to 12 undoes that.
 */
export function hasLayoutChanges(annotations: MapAnnotations): boolean {
  // `Object.entries` gives field names as plain strings, which the exact type wouldn't accept as
  // keys.
  const values: Record<string, unknown> = annotations
  // Strict comparison suits these fields because they are all strings, numbers and booleans. An
  // object or array in `PAGE` would count as changed as soon as it was copied. Colours are
  // compared as text, so "#FFFFFF" differs from the default "#ffffff".
  return Object.entries(PAGE).some(([field, unchanged]) => values[field] !== unchanged)
}

/** The text as it is written; empty when it is switched off or blank. */
export const shownText = (annotations: MapAnnotations, role: TextRole) =>
  annotations[SHOWS_TEXT[role]] ? annotations[`${role}Text`].trim() : ''

/**
 * Only the compass style has a star as its counterpart; every other style becomes the plain arrow.
 */
const northArrowStyleToTmap = (style: NorthArrowStyle) => (style === 'compass' ? '4star' : 'arrow')

/**
 * Just the four parts that are read, so a caller can pass the whole spatial state or a small
 * object.
 */
type Decorations = Pick<SpatialState, 'showLegend' | 'legendSettings' | 'showNorthArrow' | 'northArrowSettings'>

/** The fields that follow the map's own legend and north arrow. */
export function seededAnnotations(map: Decorations): Partial<MapAnnotations> {
  // The result is partial and is meant to be spread over existing annotations, where it replaces
  // the fields it names. The legend feeds only tmap's fields, while the arrow feeds tmap's compass
  // and ggplot's arrow alike. Text sizes are divided by 12, so 12 becomes 1 and 9 becomes 0.75; an
  // arrow size of 15 becomes 1.5. The legend's background is no setting of the map's here: it
  // returns to fixed values.
  const { legendSettings: legend, northArrowSettings: arrow } = map
  return {
    showLegendExport: map.showLegend,
    legendExportPosition: legend.position,
    legendExportTitle: legend.title,
    legendExportTitleSize: legend.titleSize / 12,
    legendExportTextSize: legend.itemFontSize / 12,
    legendExportFrame: legend.showBorder,
    legendExportBgColor: '#ffffff',
    legendExportBgAlpha: 0.7,
    showCompassExport: map.showNorthArrow,
    compassExportPosition: arrow.position,
    compassExportSize: arrow.size / 10,
    compassExportType: northArrowStyleToTmap(arrow.style),
    compassExportColorDark: arrow.secondaryColor,
    compassExportColorLight: arrow.primaryColor,
    compassExportShowLabels: arrow.showLabel,
    compassExportTextSize: arrow.labelSize / 12,
    showNorthArrowExport: map.showNorthArrow,
    northArrowExportStyle: arrow.style,
    northArrowExportPos: arrow.position,
    northArrowExportSize: arrow.size / 10,
  }
}

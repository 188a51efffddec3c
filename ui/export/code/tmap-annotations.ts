/** What stands around the layers of a tmap map. */
import { rBool, rStrings, rVector } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import {
  hasLayoutChanges,
  type Justification,
  type MapAnnotations,
  type MarginKind,
  type PlacedItem,
  type Position,
  shownText,
  type TextRole,
} from '../annotations'
import { call, named, type Omitted, rNum } from './r-text'

/**
 * The justification counts only along an edge. 'left' with 'top', inside, gives `tm_pos_in("left",
 * "center", pos.v="top")`; a corner is read from the start and end of its name and ignores it.
 */
function tmapPos(position: Position, inside: boolean, justification: Justification): string {
  const place = (h: string, v: string, more = '') => `tm_pos_${inside ? 'in' : 'out'}(${rStr(h)}, ${rStr(v)}${more})`
  const along = rStr(justification)
  if (position === 'left' || position === 'right') return place(position, 'center', `, pos.v=${along}`)
  if (position === 'top' || position === 'bottom') {
    // Inside, the first argument is pos.h itself.
    return inside ? place(justification, position) : place('center', position, `, pos.h=${along}`)
  }
  return place(position.endsWith('left') ? 'left' : 'right', position.startsWith('top') ? 'top' : 'bottom')
}

/**
 * The three keys are built from the item's name: 'scalebar' reads `scalebarPosition`,
 * `scalebarPositionIn` and `scalebarJustification`. A new kind of placed item needs all three
 * fields.
 */
const positionOf = (a: MapAnnotations, item: PlacedItem) =>
  tmapPos(a[`${item}Position`], a[`${item}PositionIn`], a[`${item}Justification`])

/**
 * The result is an object and not a finished call, because callers change it: `emitLegend` adds
 * `fill_alpha`, and `fixedLegends` takes out keys before it spreads the rest. A blank title gives
 * way to `defaultTitle`; with neither, the title stays falsy and does not become a quoted empty
 * string.
 */
export function legendArguments(a: MapAnnotations, defaultTitle?: string | Omitted) {
  const title = a.legendExportTitle.trim() || defaultTitle
  return {
    title: title && rStr(title),
    'title.size': rNum(a.legendExportTitleSize),
    'title.color': rStr(a.legendExportTitleColor),
    'title.fontface': rStr(a.legendExportTitleFace),
    'text.size': rNum(a.legendExportTextSize),
    'text.color': rStr(a.legendExportTextColor),
    orientation: rStr(a.legendExportOrientation),
    position: positionOf(a, 'legendExport'),
    frame: rBool(a.legendExportFrame),
    'bg.color': rStr(a.legendExportBgColor),
    'bg.alpha': rNum(a.legendExportBgAlpha),
  }
}

export function graticules(a: MapAnnotations) {
  const args = named({
    'n.x': String(a.graticulesNX),
    'n.y': String(a.graticulesNY),
    'labels.cardinal': rBool(a.graticulesLabels),
    col: rStr(a.graticulesColor),
    lwd: rNum(a.graticulesLwd),
    alpha: rNum(a.graticulesAlpha),
  })
  // Switched off, this yields false in place of a component, which the list of links in `mapChain`
  // takes as an omitted entry. The compass and the scale bar do the same.
  return a.showGraticules && call('tm_graticules', args)
}

export function compass(a: MapAnnotations) {
  const args = named({
    type: rStr(a.compassExportType),
    position: positionOf(a, 'compassExport'),
    size: rNum(a.compassExportSize),
    'show.labels': a.compassExportShowLabels ? '1' : '0',
    'text.size': rNum(a.compassExportTextSize),
    'color.dark': rStr(a.compassExportColorDark),
    'color.light': rStr(a.compassExportColorLight),
  })
  return a.showCompassExport && call('tm_compass', args)
}

export function scalebar(a: MapAnnotations) {
  // Blank entries must go before the conversion, since `Number('')` is 0 and a trailing comma
  // would add a break at zero. "0, 50,,100" becomes 0, 50 and 100.
  const entries = a.scalebarBreaks.split(',').filter((entry) => entry.trim() !== '')
  // Text that is no number turns into NaN and drops out here. When nothing is left, `breaks` is
  // false and no empty vector is written.
  const breaks = entries.map(Number).filter(Number.isFinite)
  const args = named({
    breaks: breaks.length > 0 && rVector(breaks.map((distance) => rNum(distance))),
    position: positionOf(a, 'scalebar'),
    'text.size': rNum(a.scalebarTextSize),
    'color.dark': rStr(a.scalebarColorDark),
    'color.light': rStr(a.scalebarColorLight),
    lwd: rNum(a.scalebarLwd),
  })
  return a.showScalebar && call('tm_scalebar', args)
}

/**
 * The role settles the component and the edge: a caption becomes `tm_credits` at the bottom,
 * without a font face, and the others become `tm_title` at the top. Sizes are divided by 12, so 18
 * is written as 1.5. Empty content leaves out the whole component.
 */
export function text(a: MapAnnotations, role: TextRole) {
  const [content, align, isCaption] = [shownText(a, role), rStr(a[`${role}Align`]), role === 'caption']
  const edge = isCaption ? 'bottom' : 'top'
  const args = named({
    size: rNum(a[`${role}Size`] / 12),
    fontface: !isCaption && rStr(a[`${role}Face`]),
    col: rStr(a[`${role}Color`]),
    just: rStrings([a[`${role}Just`], edge]),
    position:
      a[`${role}Position`] === 'inside'
        ? `tm_pos_in(${align}, ${rStr(edge)})`
        : // A cell beside the centre one would take its width from the map.
          `tm_pos_out("center", ${rStr(edge)}, pos.h = ${align}, align.h = ${align})`,
  })
  return content && call(isCaption ? 'tm_credits' : 'tm_title', [rStr(content), ...args])
}

/** In per cent. The labels of graticules stand in the margin at the bottom and the left; without one tmap stops. */
const LABEL_MARGIN = 2

function margins(a: MapAnnotations, kind: MarginKind) {
  // The order is the one R uses for margins: bottom, left, top, right. `holdsLabels` depends on
  // it, since an index below 2 means bottom or left.
  const sides = (['Bottom', 'Left', 'Top', 'Right'] as const).map((side) => a[`${kind}Margin${side}`])
  const holdsLabels = (i: number) => kind === 'outer' && a.showGraticules && i < 2
  // Per cent become fractions, and a zero side that holds labels gets `LABEL_MARGIN`. With
  // graticules shown, outer margins of 0, 0, 5 and 0 give 0.02, 0.02, 0.05 and 0.
  const fractions = sides.map((side, i) => rNum((side === 0 && holdsLabels(i) ? LABEL_MARGIN : side) / 100))
  // The test looks at the sides as entered, not at the raised fractions, so four zeros leave the
  // argument out even when graticules are shown.
  return sides.some((side) => side !== 0) && rVector(fractions)
}

/**
 * Unchanged settings give the short call, which still has to turn the frame off. Otherwise the
 * frame's colour, width and radius are written only while the frame is shown, the radius only
 * above 0. A base font size of 12 makes the scale 1, and 18 makes it 1.5.
 */
export function layout(a: MapAnnotations): string {
  if (!hasLayoutChanges(a)) return 'tm_layout(frame = FALSE)'
  const args = named({
    'bg.color': rStr(a.bgColor),
    frame: rBool(a.showFrame),
    'frame.color': a.showFrame && rStr(a.frameColor),
    'frame.lwd': a.showFrame && rNum(a.frameLwd),
    'frame.r': a.showFrame && a.frameR > 0 && rNum(a.frameR),
    'outer.margins': margins(a, 'outer'),
    'inner.margins': margins(a, 'inner'),
    'outer.bg.color': a.outerBgColor.trim() && rStr(a.outerBgColor),
    'text.fontfamily': rStr(a.fontFamily),
    scale: rNum(a.baseFontSize / 12),
  })
  return call('tm_layout', args)
}

import type { ExpressionSpecification } from 'maplibre-gl'
import type { LabelAnchor, LabelSettings } from '@/layers/styles'
import { columnValue } from './drawn-columns'

/** The part of a label that is placed at its feature's point, row by row. */
export const ANCHOR_GRID: readonly { anchor: LabelAnchor; title: string }[] = [
  { anchor: 'top-left', title: 'Top Left' },
  { anchor: 'top', title: 'Top' },
  { anchor: 'top-right', title: 'Top Right' },
  { anchor: 'left', title: 'Left' },
  { anchor: 'center', title: 'Center' },
  { anchor: 'right', title: 'Right' },
  { anchor: 'bottom-left', title: 'Bottom Left' },
  { anchor: 'bottom', title: 'Bottom' },
  { anchor: 'bottom-right', title: 'Bottom Right' },
]

export const DEFAULT_LABEL_SETTINGS: LabelSettings = {
  enabled: false,
  field: '',
  fontSize: 12,
  fontFamily: 'Open Sans',
  bold: false,
  italic: false,
  color: '#ffffff',
  opacity: 1,
  haloColor: '#000000',
  haloWidth: 1.5,
  haloBlur: 0.5,
  anchor: 'top',
  offsetX: 0,
  offsetY: 0.5,
  overlapStrategy: 'cooperative',
  textTransform: 'none',
  letterSpacing: 0,
  maxWidth: 10,
  symbolSpacing: 250,
  minZoom: 0,
}

export type TemplatePiece = { column: string } | { text: string }

export const templatePieces = (template: string) =>
  template.split(/\{([^}]+)\}/).flatMap((piece, i): TemplatePiece[] => {
    if (i % 2 === 1) return [{ column: piece }]
    return piece === '' ? [] : [{ text: piece }]
  })

/** The label text of a template. Always an expression: in a plain string the renderer would expand braces itself. */
export function parseFieldTemplate(template: string): ExpressionSpecification {
  if (template.trim() === '') return ['literal', '']
  const pieces = templatePieces(template).map(
    (piece): ExpressionSpecification =>
      'column' in piece ? ['to-string', columnValue(piece.column)] : ['literal', piece.text],
  )
  return pieces.length === 1 && pieces[0] ? pieces[0] : ['concat', ...pieces]
}

/** Font faces as the basemap providers name them, the preferred one first. */
export function resolveFont(family: string, bold: boolean, italic: boolean): string[] {
  const weight = bold ? 'Bold' : 'Regular'
  if (italic) return [`Klokantech Noto Sans ${bold ? 'Bold Italic' : 'Italic'}`, `Arial Unicode MS ${weight}`]
  if (family === 'Arial Unicode MS') return [`Arial Unicode MS ${weight}`]
  return [`${family === 'Noto Sans' ? 'Klokantech Noto Sans' : 'Open Sans'} ${weight}`, 'Arial Unicode MS Regular']
}

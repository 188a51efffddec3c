/*
 * Turns a theme palette into MapLibre layer specifications for two sources: the geometry being
 * drawn and the edits that are pending. The drawing layers share one source and pick their
 * features by the `kind` property, so a feature whose kind is in no filter stays invisible.
 * Colours are fixed when the functions run, so another theme or a change of `editingVertices`
 * needs the layers built again. MapLibre paints a list of layers from first to last, which makes
 * the array order the stacking order.
 */
import type {
  CircleLayerSpecification,
  FilterSpecification,
  LayerSpecification,
  LineLayerSpecification,
} from 'maplibre-gl'
import type { ThemePalette } from '@/core/themes/definition'
import type { OverlayKind } from './overlay-features'
import { MIDPOINT_HANDLE, VERTEX_HANDLE } from './tools/handles'

export const DRAWING_SOURCE = 'drawing-draft'
export const PENDING_SOURCE = 'pending-edits-highlight'

const WHITE = '#ffffff'
/**
 * Used as a fill it leaves only the outline, so the vertex or map under a ring stays visible.
 */
const CLEAR = 'rgba(0,0,0,0)'
const SNAP_COLOR = '#f0c040'

/**
 * Dash lengths are multiples of the line width: [4, 3] at width 1.5 gives dashes of 6 px and gaps
 * of 4.5 px. Without `dashes` the spread adds no key, and the line is solid.
 */
const stroke = (color: string, width: number, dashes?: number[], opacity = 1): LineLayerSpecification['paint'] => ({
  'line-color': color,
  'line-width': width,
  'line-opacity': opacity,
  ...(dashes && { 'line-dasharray': dashes }),
})

/**
 * The outline lies outside the radius, so radius 9 with width 2.5 reaches 11.5 px from the centre.
 */
const disc = (radius: number, fill: string, outline: string, width: number): CircleLayerSpecification['paint'] => ({
  'circle-radius': radius,
  'circle-color': fill,
  'circle-stroke-color': outline,
  'circle-stroke-width': width,
})

/** The drawing overlay, first lowest. */
export function drawingLayers(
  { accent, success, muted }: ThemePalette,
  editingVertices: boolean,
): LayerSpecification[] {
  const of = (id: string, ...kinds: OverlayKind[]) => {
    // `literal` keeps MapLibre from reading the array of kinds as an expression with the first
    // kind as its operator.
    const filter: FilterSpecification = ['in', ['get', 'kind'], ['literal', kinds]]
    return { id, source: DRAWING_SOURCE, filter }
  }
  const tint = (opacity: number) => ({ 'fill-color': accent, 'fill-opacity': opacity })
  const midpoint = disc(MIDPOINT_HANDLE.radius, 'rgba(255,255,255,0.55)', accent, MIDPOINT_HANDLE.outline)
  const vertex = disc(editingVertices ? VERTEX_HANDLE.radius : 5, WHITE, accent, VERTEX_HANDLE.outline)
  // Vertices come after midpoints and draft lines to stay visible on top of them, and the
  // selection ring follows the vertex it surrounds. The snap indicator is last, so nothing in this
  // list covers it.
  return [
    { ...of('drawing-completed-ring', 'completed-ring'), type: 'line', paint: stroke(muted, 1.5, [4, 3]) },
    { ...of('drawing-draft-line', 'draft-line'), type: 'line', paint: stroke(accent, 2, [4, 2]) },
    { ...of('drawing-draft-polygon-fill', 'draft-polygon'), type: 'fill', paint: tint(0.15) },
    { ...of('drawing-draft-polygon-line', 'draft-polygon'), type: 'line', paint: stroke(accent, 2, [4, 2]) },
    { ...of('drawing-ghost-fill', 'ghost-polygon'), type: 'fill', paint: tint(0.1) },
    {
      ...of('drawing-ghost-line', 'ghost-polygon', 'ghost-line'),
      type: 'line',
      paint: stroke(accent, 1.5, [3, 2], 0.8),
    },
    { ...of('drawing-rubber-band', 'rubber-band'), type: 'line', paint: stroke(accent, 1.5, [2, 2], 0.7) },
    { ...of('drawing-midpoints', 'midpoint-handle'), type: 'circle', paint: midpoint },
    { ...of('drawing-vertices', 'vertex'), type: 'circle', paint: vertex },
    { ...of('drawing-selected-vertex', 'selected-vertex'), type: 'circle', paint: disc(9, CLEAR, accent, 2.5) },
    { ...of('drawing-close-vertex', 'close-vertex'), type: 'circle', paint: disc(6, success, WHITE, 2) },
    { ...of('drawing-committed-point', 'committed-point'), type: 'circle', paint: disc(5, accent, WHITE, 2) },
    { ...of('drawing-committed-line', 'committed-line'), type: 'line', paint: stroke(accent, 2) },
    { ...of('drawing-committed-polygon-fill', 'committed-polygon'), type: 'fill', paint: tint(0.2) },
    { ...of('drawing-committed-polygon-line', 'committed-polygon'), type: 'line', paint: stroke(accent, 2) },
    { ...of('snap-indicator', 'snap-indicator'), type: 'circle', paint: disc(8, CLEAR, SNAP_COLOR, 2.5) },
  ]
}

/**
 * The circle layer needs its filter because MapLibre would otherwise put a circle on every vertex
 * of lines and polygons too.
 */
export function pendingLayers({ success }: ThemePalette): LayerSpecification[] {
  return [
    { id: 'pending-edits-outline', source: PENDING_SOURCE, type: 'line', paint: stroke(success, 2.5, [2, 2], 0.9) },
    {
      id: 'pending-edits-points',
      source: PENDING_SOURCE,
      type: 'circle',
      filter: ['in', ['geometry-type'], ['literal', ['Point', 'MultiPoint']]],
      paint: { ...disc(9, CLEAR, success, 2), 'circle-stroke-opacity': 0.9 },
    },
  ]
}

/*
 * Holds the labels, keys and icons of the drawing tools and curve types, and decides which tools a
 * geometry family is offered. The menus draw their entries from these tables and pass the `id` or
 * `mode` back to the store, so those values must match the store's types.
 */
import {
  Circle,
  FlipHorizontal2,
  LineSquiggle,
  type LucideIcon,
  MapPin,
  Maximize,
  Minus,
  MousePointer2,
  Move,
  Pencil,
  PenTool,
  Radius,
  Route,
  Spline,
  Square,
  Waypoints,
} from 'lucide-react'
import type { GeometryFamily } from '@/core/geometry-family'
import { isPointFamily, isPolygonFamily } from '../geometry/draft'
import type { CurveType, ToolId } from '../store'

export type ToolDef = { id: ToolId; label: string; key: string; hint?: string; icon: LucideIcon }

const FLIP_HINT = 'Tab flips direction'

/**
 * The `Record` type demands an entry for each `ToolId`. An entry's `id` must equal its key,
 * because the menu activates the tool by `id`.
 */
export const TOOL_DEFS: Record<ToolId, ToolDef> = {
  select: { id: 'select', label: 'Select', key: 'S', icon: MousePointer2 },
  draw: { id: 'draw', label: 'Draw', key: 'D', icon: Pencil },
  rectangle: { id: 'rectangle', label: 'Rectangle', key: 'R', icon: Square },
  circle: { id: 'circle', label: 'Circle', key: 'C', icon: Circle },
  freehand: { id: 'freehand', label: 'Freehand', key: 'F', icon: LineSquiggle },
  trace: { id: 'trace', label: 'Trace', key: 'T', hint: FLIP_HINT, icon: Route },
  'offset-trace': { id: 'offset-trace', label: 'Offset', key: 'O', hint: FLIP_HINT, icon: FlipHorizontal2 },
  'edit-vertices': { id: 'edit-vertices', label: 'Edit Vertices', key: 'E', icon: Move },
  'move-feature': { id: 'move-feature', label: 'Move Feature', key: 'M', icon: Maximize },
  'add-point': { id: 'add-point', label: 'Add Point(s)', key: 'P', icon: MapPin },
}

/**
 * Trace becomes "Trace (T · Tab flips direction)", and Draw, which has no hint, "Draw (D)".
 */
export const toolTitle = ({ label, key, hint }: ToolDef) => `${label} (${hint ? `${key} · ${hint}` : key})`

type CurveDef = { mode: CurveType; label: string; shortLabel: string; icon: LucideIcon }

/**
 * The tuple type guarantees at least one entry, so index 0 can be read without a check for
 * undefined.
 */
export const CURVE_DEFS: [CurveDef, ...CurveDef[]] = [
  { mode: 'none', label: 'Straight Line', shortLabel: 'Straight', icon: Minus },
  { mode: 'arc', label: 'Arc Segment', shortLabel: 'Arc', icon: Spline },
  { mode: 'endpoint-arc', label: 'Endpoint Arc', shortLabel: 'Endpt Arc', icon: Radius },
  { mode: 'tangent', label: 'Tangent Curve', shortLabel: 'Tangent', icon: Waypoints },
  { mode: 'bezier', label: 'Bézier Curve', shortLabel: 'Bézier', icon: PenTool },
]

/**
 * The groups come back in menu order, empty where nothing is offered. POINT gets just `add-point`,
 * plus `select` in edit mode. Other point families get `draw` and both Modify tools; lines add
 * `freehand`, `trace` and `offset-trace`, and polygons also `rectangle` and `circle`.
 */
export function toolsForGeometry(family: GeometryFamily, isEditMode: boolean) {
  const tools = (offered: boolean, ...ids: ToolId[]) => (offered ? ids.map((id) => TOOL_DEFS[id]) : [])
  const isPoint = family === 'POINT'
  return {
    select: tools(isEditMode, 'select'),
    create: [
      TOOL_DEFS[isPoint ? 'add-point' : 'draw'],
      ...tools(isPolygonFamily(family), 'rectangle', 'circle'),
      ...tools(!isPointFamily(family), 'freehand', 'trace', 'offset-trace'),
    ],
    modify: tools(!isPoint, 'edit-vertices', 'move-feature'),
  }
}

/*
 * Draws the icon for a stored object from its kind. Spatial layers get a small SVG of their
 * geometry type, R objects stored as rds get an icon by class, and the remaining kinds map to
 * library icons. Everything drawn fills its parent, so the wrapping span alone sets the size.
 */
import {
  Boxes,
  FileQuestionMark,
  Grid2x2,
  Grid3x3,
  Image,
  type LucideIcon,
  Package,
  Sheet,
  SquareFunction,
  Table,
  Table2,
  Variable,
} from 'lucide-react'
import type { ReactElement } from 'react'
import { cn } from '@/core/components/cn'
import { VIEWABLE_VECTOR_CLASSES } from '../environment/classes'

const SF_COLOR = '#7CC4FF'
const GEOS_COLOR = '#FFA94D'
const IMAGE_COLOR = '#A78BFA'

/**
 * "as const" keeps "round" a literal type, which the SVG attributes require when this is spread
 * into an element.
 */
const LINE = { fill: 'none', strokeWidth: 2, strokeLinecap: 'round', strokeLinejoin: 'round' } as const

/**
 * The glyphs name no colour: they inherit fill and stroke from the svg in geomGlyph, which lets sf
 * and geos share them. Points switch the stroke off, as it would make the dots larger than their
 * radius.
 */
const PointGlyph = <circle cx={8} cy={8} r={3.5} stroke="none" />
const MultiPointGlyph = (
  <g stroke="none">
    <circle cx={4} cy={5} r={2} />
    <circle cx={12} cy={6} r={2} />
    <circle cx={7} cy={12} r={2} />
  </g>
)
const LineGlyph = <polyline points="2,12 6,4 10,10 14,3" {...LINE} />
const MultiLineGlyph = (
  <g {...LINE}>
    <polyline points="2,5 6,2 9,6" />
    <polyline points="6,14 10,9 14,12" />
  </g>
)
const PolygonGlyph = <polygon points="8,2 14,6 12,13 4,13 2,6" fillOpacity={0.55} strokeWidth={1.5} />
const MultiPolygonGlyph = (
  <g fillOpacity={0.55} strokeWidth={1.4}>
    <polygon points="2,4 7,2 8,8 3,9" />
    <polygon points="8,7 14,6 13,13 7,14" />
  </g>
)

/**
 * Keys are in upper case, as geomGlyph looks them up. POLYGON has no entry because the fallback
 * there is the polygon glyph.
 */
const GEOMETRY_GLYPHS: Record<string, ReactElement> = {
  POINT: PointGlyph,
  MULTIPOINT: MultiPointGlyph,
  LINESTRING: LineGlyph,
  MULTILINESTRING: MultiLineGlyph,
  MULTIPOLYGON: MultiPolygonGlyph,
  GEOMETRYCOLLECTION: MultiPolygonGlyph,
}

const KIND_ICONS: Record<string, LucideIcon> = { 'data.frame': Table, tibble: Table2, 'data.table': Sheet }

const icon = (Icon: LucideIcon, color = 'text-muted') => <Icon className={cn('size-full', color)} />

/** A layer of mixed types shows the first. */
function geomGlyph(geometryType: string | null, color: string) {
  // "Point, Polygon" becomes "POINT". A missing type finds no entry and ends up as a polygon.
  const first = geometryType?.split(',')[0]?.trim().toUpperCase() ?? ''
  return (
    <svg aria-hidden="true" viewBox="0 0 16 16" className="size-full" fill={color} stroke={color}>
      {GEOMETRY_GLYPHS[first] ?? PolygonGlyph}
    </svg>
  )
}

function rdsGlyph(rClass: string | null) {
  // Lower case makes the class comparisons below indifferent to case.
  const cls = rClass?.toLowerCase() ?? ''
  if (cls === 'function') return icon(SquareFunction, 'text-accent')
  if (cls === 'list' || cls === 'environment') return icon(Boxes)
  if (cls === 'matrix' || cls === 'array') return icon(Grid2x2)
  return icon(VIEWABLE_VECTOR_CLASSES.includes(cls) ? Variable : Package)
}

/**
 * The geometry type matters only for sf and geos, the R class only for rds. Both may be null.
 */
type Kind = { kind: string; geometryType: string | null; rClass: string | null }

function getObjectIcon({ kind, geometryType, rClass }: Kind) {
  if (kind === 'sf' || kind === 'geos') return geomGlyph(geometryType, kind === 'sf' ? SF_COLOR : GEOS_COLOR)
  if (kind === 'rds') return rdsGlyph(rClass)
  if (kind === 'raster') return icon(Grid3x3, 'text-success')
  if (kind === 'image') return <Image className="size-full" color={IMAGE_COLOR} />
  return icon(KIND_ICONS[kind] ?? FileQuestionMark)
}

/** The glyph of a stored object's kind. `size` is in pixels at a UI scale of 100 %. */
export function ObjectIcon({ size = 14, ...kind }: Kind & { size?: number }) {
  // Sizes are given in rem so that they follow the root font size: 14 becomes 14 / 16 = 0.875rem.
  // The span does not shrink in a tight row.
  return (
    <span className="flex flex-none" style={{ width: `${size / 16}rem`, height: `${size / 16}rem` }}>
      {getObjectIcon(kind)}
    </span>
  )
}

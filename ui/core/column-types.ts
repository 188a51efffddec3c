import { type GeometryFamily, geometryFamily } from './geometry-family'
import type { ColumnInfo } from './r/protocol'

/** `storage` is what the column holds under its class; known for tables in R's memory only. */
export type Column = ColumnInfo & { storage?: string }

/** What the type drop-down of a column offers. */
export const COLUMN_TYPES = ['character', 'numeric', 'integer', 'logical', 'factor', 'Date'] as const
export type ColumnType = (typeof COLUMN_TYPES)[number]

/** The types a new, empty column can have. */
export const PLAIN_TYPES = ['character', 'numeric', 'integer'] as const
export type PlainType = (typeof PLAIN_TYPES)[number]

export const NA_TYPE: Record<PlainType, string> = {
  character: 'NA_character_',
  numeric: 'NA_real_',
  integer: 'NA_integer_',
}

/** What can be drawn into a geometry column that has no family of its own. */
export const GEOM_TYPES: readonly GeometryFamily[] = [
  'POINT',
  'MULTIPOINT',
  'LINESTRING',
  'POLYGON',
  'MULTILINESTRING',
  'MULTIPOLYGON',
]

/** The types of a new sf or geos column. */
export const SF_GEOM_TYPES = [
  'POINT',
  'MULTIPOINT',
  'LINESTRING',
  'MULTILINESTRING',
  'POLYGON',
  'MULTIPOLYGON',
  'GEOMETRYCOLLECTION',
] as const
export type SfGeomType = (typeof SF_GEOM_TYPES)[number]

export function sfGeomTypeLabel(type: string): string {
  const label = type.slice(0, 1) + type.slice(1).toLowerCase()
  return type === 'GEOMETRYCOLLECTION' ? `${label} (any geometry)` : label
}

export const isSfColumn = (type: string) => type.startsWith('sfc_')
export const isGeosColumn = (type: string) => type === 'geos_geometry'
export const isGeomColumn = (type: string) => isSfColumn(type) || isGeosColumn(type)
export const isFactorColumn = (type: string) => type === 'factor' || type === 'ordered'
/** Its cells hold any R values. Other classes that are lists inside, such as POSIXlt, are not meant. */
export const isListColumn = ({ type, storage }: Column) => storage === 'list' && (type === 'list' || type === 'AsIs')
export const isNumberColumn = (type: string) => type === 'numeric' || type === 'integer' || type === 'double'

/** Null for mixed columns, collections and geos columns, whose type doesn't tell. */
export const getGeomType = (type: string) => (isSfColumn(type) ? geometryFamily(type) : null)

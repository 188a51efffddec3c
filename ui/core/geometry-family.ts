export type GeometryFamily = 'POINT' | 'MULTIPOINT' | 'LINESTRING' | 'MULTILINESTRING' | 'POLYGON' | 'MULTIPOLYGON'

const FAMILIES: Record<string, GeometryFamily> = {
  POINT: 'POINT',
  MULTIPOINT: 'MULTIPOINT',
  LINESTRING: 'LINESTRING',
  CIRCULARSTRING: 'LINESTRING',
  COMPOUNDCURVE: 'LINESTRING',
  MULTILINESTRING: 'MULTILINESTRING',
  MULTICURVE: 'MULTILINESTRING',
  POLYGON: 'POLYGON',
  CURVEPOLYGON: 'POLYGON',
  MULTIPOLYGON: 'MULTIPOLYGON',
  MULTISURFACE: 'MULTIPOLYGON',
}

/** The straight family of a type name as sf ("sfc_POINT"), WKT or GeoJSON ("LineString") writes it. */
export function geometryFamily(typeName: string): GeometryFamily | null {
  return FAMILIES[typeName.trim().toUpperCase().replace(/^SFC_/, '')] ?? null
}

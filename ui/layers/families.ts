import { geometryFamily } from '@/core/geometry-family'

/** The simple family of each name in a layer's comma-separated type list; null for the unknown ones. */
const layerFamilies = (types: string) => types.split(',').map((type) => geometryFamily(type))

export const layerFamily = (types: string) => layerFamilies(types).find((family) => family !== null) ?? null

const familyIsPolygon = (types: string) => layerFamilies(types).some((family) => family?.endsWith('POLYGON'))

export const familyIsLine = (types: string) =>
  !familyIsPolygon(types) && layerFamilies(types).some((family) => family?.endsWith('LINESTRING'))

export type DrawnFamily = 'polygon' | 'line' | 'point'

/** How a layer is styled: a mix takes its highest dimension, and what is unknown is drawn as points. */
export function drawnFamily(types: string): DrawnFamily {
  if (familyIsPolygon(types)) return 'polygon'
  return familyIsLine(types) ? 'line' : 'point'
}

/** Every kind of feature that the layer draws, the highest dimension first. */
export function drawnFamilies(types: string): DrawnFamily[] {
  const held = layerFamilies(types).flatMap((family) => (family ? drawnFamily(family) : []))
  return held.length > 0 ? (['polygon', 'line', 'point'] as const).filter((kind) => held.includes(kind)) : ['point']
}

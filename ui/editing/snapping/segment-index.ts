import Flatbush from 'flatbush'
import type { FeatureCollection, Geometry, Position } from 'geojson'
import type { LngLat } from '../geometry/draft'

export type Segment = [start: LngLat, end: LngLat]
export type SearchBox = [west: number, south: number, east: number, north: number]

/** Zoomed far out, a whole layer lies under the pointer; only the nearest segments are worth projecting. */
const MAX_FOUND = 2000

function linesOf(geometry: Geometry): Position[][] {
  switch (geometry.type) {
    case 'Point':
      return [[geometry.coordinates]]
    case 'MultiPoint':
      return geometry.coordinates.map((point) => [point])
    case 'LineString':
      return [geometry.coordinates]
    case 'MultiLineString':
    case 'Polygon':
      return geometry.coordinates
    case 'MultiPolygon':
      return geometry.coordinates.flat()
    case 'GeometryCollection':
      return geometry.geometries.flatMap(linesOf)
  }
}

/** Four numbers per segment, and the id of each segment's feature. A lone position is a segment of no length. */
function collectSegments({ features }: FeatureCollection<Geometry | null>) {
  const coordinates: number[] = []
  const owners: number[] = []
  for (const { geometry, id } of features) {
    for (const line of geometry ? linesOf(geometry) : []) {
      for (let i = line.length === 1 ? 0 : 1; i < line.length; i++) {
        const [ax, ay] = line[Math.max(0, i - 1)] ?? []
        const [bx, by] = line[i] ?? []
        if (ax === undefined || ay === undefined || bx === undefined || by === undefined) continue
        coordinates.push(ax, ay, bx, by)
        owners.push(Number(id))
      }
    }
  }
  return { segs: Float64Array.from(coordinates), owners: Float64Array.from(owners) }
}

/** The segments of one layer's features, searchable by box. Built once: changed features need a new one. */
export class SegmentIndex {
  private readonly segs: Float64Array
  private readonly owners: Float64Array
  private readonly flat: Flatbush | null

  constructor(readonly source: FeatureCollection<Geometry | null>) {
    const { segs, owners } = collectSegments(source)
    this.segs = segs
    this.owners = owners
    // Flatbush throws on zero items.
    this.flat = owners.length > 0 ? new Flatbush(owners.length) : null
    for (let i = 0; i < owners.length; i++) {
      const [[ax, ay], [bx, by]] = this.segment(i)
      this.flat?.add(Math.min(ax, bx), Math.min(ay, by), Math.max(ax, bx), Math.max(ay, by))
    }
    this.flat?.finish()
  }

  private segment(i: number): Segment {
    const at = (k: number) => this.segs[4 * i + k] ?? Number.NaN
    return [
      [at(0), at(1)],
      [at(2), at(3)],
    ]
  }

  search([west, south, east, north]: SearchBox, exceptFeatureId: number | null): Segment[] {
    if (!this.flat) return []
    const inBox = this.flat.search(west, south, east, north)
    const found =
      inBox.length > MAX_FOUND ? this.flat.neighbors((west + east) / 2, (south + north) / 2, MAX_FOUND) : inBox
    return found.filter((i) => this.owners[i] !== exceptFeatureId).map((i) => this.segment(i))
  }
}

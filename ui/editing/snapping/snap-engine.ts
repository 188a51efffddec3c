import type { FeatureCollection, Geometry } from 'geojson'
import type { SnapKind, SnapSettings } from '@/core/stores/spatial-settings'
import { allPaths, consecutivePairs, isPointFamily, type LngLat, samePath, type VertexRef } from '../geometry/draft'
import type { Drawing } from '../geometry/drawing'
import { between, nearestFraction, type Pixel, type Projection, pixelDistance } from '../geometry/plane'
import { type SearchBox, type Segment, SegmentIndex } from './segment-index'

export type SnapTarget = { lng: number; lat: number; type: SnapKind }

type SnapLayer = { id: string; visible: boolean; geojson: FeatureCollection<Geometry | null> }

/** The draft as something to snap to. */
export type SnapDraft = {
  drawing: Drawing
  dragged: VertexRef | null
  /** The layer's feature that the draft stands in for: it is not on screen, so it must not attract. */
  replaces: { layerId: string; featureId: number } | null
}

type PixelSegment = { a: Pixel; b: Pixel; ends: Segment }
/** A vertex brings its stored degrees along; unprojecting its pixel would move it. */
type Offer = { at: Pixel; exact?: LngLat }

/** Crossings are looked for pair by pair. */
const MAX_CROSSING_CANDIDATES = 64

/** Where two segments cross; meeting or touching at an end is no crossing. */
function segIntersectPx(s1: Pick<PixelSegment, 'a' | 'b'>, s2: Pick<PixelSegment, 'a' | 'b'>): Pixel | null {
  const cross = (p: Pixel, q: Pixel, r: Pixel, s: Pixel) => (q.x - p.x) * (s.y - r.y) - (q.y - p.y) * (s.x - r.x)
  const denom = cross(s1.a, s1.b, s2.a, s2.b)
  if (Math.abs(denom) < 1e-12) return null
  const t = cross(s1.a, s2.a, s2.a, s2.b) / denom
  const u = cross(s1.a, s2.a, s1.a, s1.b) / denom
  return [t, u].every((along) => along >= 1e-6 && along <= 1 - 1e-6) ? between(s1.a, s1.b, t) : null
}

function crossings(segments: PixelSegment[]): Offer[] {
  if (segments.length > MAX_CROSSING_CANDIDATES) return []
  return segments
    .flatMap((first, i) => segments.slice(i + 1).map((second) => segIntersectPx(first, second)))
    .flatMap((at) => (at ? [{ at }] : []))
}

const withLength = (segments: PixelSegment[]) => segments.filter(({ a, b }) => a.x !== b.x || a.y !== b.y)

/** In order of priority: within the tolerance, kind beats distance. */
const KIND_PRIORITY: [SnapKind, (segments: PixelSegment[], cursor: Pixel) => Offer[]][] = [
  [
    'vertex',
    (segments) =>
      segments.flatMap(({ a, b, ends }) => [
        { at: a, exact: ends[0] },
        { at: b, exact: ends[1] },
      ]),
  ],
  ['intersection', crossings],
  ['midpoint', (segments) => withLength(segments).map(({ a, b }) => ({ at: between(a, b, 0.5) }))],
  [
    'edge',
    (segments, cursor) =>
      withLength(segments).map(({ a, b }) => ({ at: between(a, b, nearestFraction(cursor, a, b)) })),
  ],
]

function nearestOffer(offers: Offer[], cursor: Pixel, tolerancePx: number): Offer | null {
  let best: { offer: Offer; distance: number } | null = null
  for (const offer of offers) {
    const distance = pixelDistance(offer.at, cursor)
    if (distance <= tolerancePx && (!best || distance < best.distance)) best = { offer, distance }
  }
  return best?.offer ?? null
}

/** From all four corners, so that a rotated or tilted view is covered. */
function searchBox({ x, y }: Pixel, reach: number, view: Projection): SearchBox {
  const corners = [-reach, reach].flatMap((dx) => [-reach, reach].map((dy) => view.unproject({ x: x + dx, y: y + dy })))
  const [lngs, lats] = [corners.map(([lng]) => lng), corners.map(([, lat]) => lat)]
  return [Math.min(...lngs), Math.min(...lats), Math.max(...lngs), Math.max(...lats)]
}

const meetsBox = ([[ax, ay], [bx, by]]: Segment, [west, south, east, north]: SearchBox) =>
  Math.max(ax, bx) >= west && Math.min(ax, bx) <= east && Math.max(ay, by) >= south && Math.min(ay, by) <= north

/** The segments at a dragged vertex are left out by index: the vertex would snap to itself and move in jumps. */
function draftSegments({ drawing, dragged }: SnapDraft): Segment[] {
  return allPaths(drawing.draft).flatMap(({ path: { vertices }, ref }) => {
    const moving = dragged && samePath(dragged, ref) ? dragged.vertex : Number.NaN
    if (vertices.length === 1 || isPointFamily(drawing.geometryType)) {
      return vertices.filter((_, i) => i !== moving).map((vertex): Segment => [vertex, vertex])
    }
    return consecutivePairs(vertices).filter((_, i) => i !== moving && i + 1 !== moving)
  })
}

export class SnapEngine {
  private readonly indexes = new Map<string, SegmentIndex>()

  /** Indexes the visible layers whose feature collection is a new object, and forgets the others. */
  updateLayers(layers: readonly SnapLayer[]) {
    const visible = layers.filter((layer) => layer.visible)
    for (const { id, geojson } of visible) {
      if (this.indexes.get(id)?.source !== geojson) this.indexes.set(id, new SegmentIndex(geojson))
    }
    for (const id of this.indexes.keys()) {
      if (!visible.some((layer) => layer.id === id)) this.indexes.delete(id)
    }
  }

  query(
    cursor: Pixel,
    view: Projection,
    { kinds, tolerancePx }: SnapSettings,
    draft: SnapDraft | null,
  ): SnapTarget | null {
    const wanted = KIND_PRIORITY.filter(([kind]) => kinds[kind])
    if (wanted.length === 0) return null
    const segments = this.segmentsIn(searchBox(cursor, tolerancePx, view), draft).map((ends) => ({
      a: view.project(ends[0]),
      b: view.project(ends[1]),
      ends,
    }))
    for (const [type, offers] of wanted) {
      const best = nearestOffer(offers(segments, cursor), cursor, tolerancePx)
      if (!best) continue
      const [lng, lat] = best.exact ?? view.unproject(best.at)
      return { lng, lat, type }
    }
    return null
  }

  private segmentsIn(box: SearchBox, draft: SnapDraft | null): Segment[] {
    const replaced = draft?.replaces
    const ofLayers = [...this.indexes].flatMap(([id, index]) =>
      index.search(box, id === replaced?.layerId ? replaced.featureId : null),
    )
    return draft ? ofLayers.concat(draftSegments(draft).filter((segment) => meetsBox(segment, box))) : ofLayers
  }
}

/** The map repeats the world every 360 degrees; a draft lives in one of them, wherever it is shown. */
import type { Geometry } from 'geojson'
import { allPaths, type GeometryDraft } from './geometry/draft'
import { translateDraft } from './geometry/draft-edits'
import { geometryToDraft } from './geometry/draft-geojson'

/** The whole turns around the earth in so many degrees, in degrees. */
const wholeTurns = (degrees: number) => 360 * Math.round(degrees / 360)

const longitudes = (draft: GeometryDraft) => allPaths(draft).flatMap(({ path }) => path.vertices.map(([lng]) => lng))

/** How far east of the draft's own longitudes the copy lies that the pointer works on. */
export class WorldCopy {
  offset = 0
  private centre = 0

  /** Keeps to the same copy, so that a line may cross 180°. The map itself jumps a turn when its centre does that. */
  stay(centre: number) {
    this.offset += wholeTurns(centre - this.centre)
    this.centre = centre
  }

  /** Changes to the copy in which a vertex of the draft is nearest to the pointer; without any, to the pointer's. */
  choose(centre: number, pointer: number, draft: GeometryDraft | undefined) {
    const gaps = (draft ? longitudes(draft) : []).map((lng) => pointer - lng)
    const rest = (gap: number) => Math.abs(gap - wholeTurns(gap))
    this.offset = wholeTurns(gaps.reduce((best, gap) => (rest(gap) < rest(best) ? gap : best), gaps[0] ?? pointer))
    this.centre = centre
  }
}

/** Brings back a draft that was moved wholly past 180°, unless its data counts longitudes that way, as 0 to 360 does. */
export function withinWorld(draft: GeometryDraft, original: Geometry | null): GeometryDraft {
  const isBeyond = (lng: number) => Math.abs(lng) > 180
  const lngs = longitudes(draft)
  if (!lngs.every(isBeyond) || (original && longitudes(geometryToDraft(original)).some(isBeyond))) return draft
  return translateDraft(draft, -wholeTurns(lngs[0] ?? 0), 0)
}

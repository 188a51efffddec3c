import { allPaths, type LngLat, type VertexRef } from '../geometry/draft'
import { computeMidpointHandles, type Drawing, type MidpointHandle } from '../geometry/drawing'
import { type Pixel, type Projection, pixelDistance } from '../geometry/plane'

/** The handles' sizes in pixels as the overlay draws them; a press anywhere on one counts. */
export const VERTEX_HANDLE = { radius: 6, outline: 2 }
export const MIDPOINT_HANDLE = { radius: 4, outline: 1.5 }

// Measured on the draft, not asked of the renderer: that lags a moment behind, and lists the topmost, not the nearest.
function nearestHandle<T>(
  handles: [T, LngLat][],
  size: typeof VERTEX_HANDLE,
  point: Pixel,
  view: Projection,
): T | null {
  let best: T | null = null
  let reach = size.radius + size.outline
  for (const [handle, position] of handles) {
    const distance = pixelDistance(view.project(position), point)
    if (distance <= reach) [best, reach] = [handle, distance]
  }
  return best
}

export function hitVertex({ draft }: Drawing, point: Pixel, view: Projection): VertexRef | null {
  const handles = allPaths(draft).flatMap(({ path, ref }) =>
    path.vertices.map((position, vertex): [VertexRef, LngLat] => [{ ...ref, vertex }, position]),
  )
  return nearestHandle(handles, VERTEX_HANDLE, point, view)
}

export function hitMidpoint(drawing: Drawing, point: Pixel, view: Projection): MidpointHandle | null {
  const handles = computeMidpointHandles(drawing).map((handle): [MidpointHandle, LngLat] => [
    handle,
    [handle.lng, handle.lat],
  ])
  return nearestHandle(handles, MIDPOINT_HANDLE, point, view)
}

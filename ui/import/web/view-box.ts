/** The map repeats the world sideways, so its view may lie any number of turns away from what a service knows. */

import type { Bbox } from '@/core/r/protocol'
import { homeView } from '@/layers/positions'

/** What to ask of a service with that extent. A grid from 0 to 360 gets the view as it is. */
export function exportView(view: Bbox, extent?: Bbox): Bbox {
  if (extent && extent[2] > 181) return view
  const [west, south, east, north] = homeView(view)
  return [Math.max(west, -180), south, Math.min(east, 180), north]
}

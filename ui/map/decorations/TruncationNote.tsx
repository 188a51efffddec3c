import { useSpatialStore } from '@/layers/spatial-store'
import { MAX_FEATURES } from '../db-tiles'

/** Without it, the first features of a large database layer would pass for all of them. */
export function TruncationNote() {
  const names = useSpatialStore(({ layers }) =>
    layers.flatMap(({ name, visible, tileSource }) => (visible && tileSource?.truncated ? name : [])).join(', '),
  )
  if (!names) return null
  return (
    <p
      data-export-hide
      className="floating wrap-anywhere pointer-events-none absolute inset-x-12 top-3 z-10 mx-auto w-fit px-2.5 py-1 text-center text-2xs text-soft"
    >
      {names}: only the first {MAX_FEATURES.toLocaleString('en-US')} features in view. Zoom in to see all.
    </p>
  )
}

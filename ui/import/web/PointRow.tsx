/*
 * Offers two sources for a point, the current map view and the layers on the map, and hands the
 * center of either to `onPoint`. It stores nothing itself, so the same source can be used again
 * after the filters were edited by hand.
 */
import { Crosshair } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { Field, Select } from '@/core/components/fields'
import type { Bbox } from '@/core/r/protocol'
import { homeView, layerExtentBbox } from '@/layers/positions'
import { useSpatialStore } from '@/layers/spatial-store'
import type { SpatialLayer } from '@/layers/types'

/**
 * Longitude comes first, although the label on screen reads lat/lng.
 */
type Point = [lng: number, lat: number]

/**
 * A box of west 5, south 45, east 7, north 47 gives [6, 46].
 */
const centerOf = ([west, south, east, north]: Bbox): Point => [(west + east) / 2, (south + north) / 2]

/**
 * Null for a layer without an extent.
 */
function layerCenter(layer: SpatialLayer): Point | null {
  const box = layerExtentBbox(layer)
  return box && centerOf(box)
}

/**
 * The layer list has a fixed empty value and so works as a menu: it returns to its prompt after a
 * choice, and the same layer can be picked twice in a row.
 */
export function PointRow({ onPoint }: { onPoint(point: Point): void }) {
  const view = useSpatialStore((s) => s.viewBbox)
  const layers = useSpatialStore((s) => s.layers)
  return (
    <Field group label="Point (lat/lng)">
      <span
        title={
          view ? 'Fill lat/lng with the center of the current map view' : 'Open the Spatial Editor to use the map view'
        }
      >
        <Button variant="outline" size="sm" disabled={!view} onClick={() => view && onPoint(centerOf(homeView(view)))}>
          <Crosshair className="size-3.5" /> Map view center
        </Button>
      </span>
      {layers.length > 0 && (
        <Select
          aria-label="Center of a layer"
          className="max-w-48"
          value=""
          onChange={({ target }) => {
            const layer = layers.find(({ id }) => id === target.value)
            const center = layer && layerCenter(layer)
            // A layer without a center leaves the point as it was.
            if (center) onPoint(center)
          }}
        >
          <option value="" disabled>
            Center of a layer…
          </option>
          {layers.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </Select>
      )}
      <span className="text-2xs text-muted">fills the filters below — values stay editable</span>
    </Field>
  )
}

/*
 * Draws the selection, the pending picks, the identified features and the lasso from a single
 * GeoJSON source. The state of three stores and the lasso's points are merged into one collection,
 * whose features carry a kind, and each style layer filters for one kind. With nothing to show,
 * neither the source nor its layers are mounted.
 */
import { Layer, type LayerProps, Source } from '@vis.gl/react-maplibre'
import type { FilterSpecification } from 'maplibre-gl'
import { useMemo } from 'react'
import { type HighlightKind, highlightCollection } from '@/layers/highlight'
import { useIdentifyStore } from '@/layers/identify-store'
import { useSelectionStore } from '@/layers/selection-store'
import { useSpatialStore } from '@/layers/spatial-store'
import type { LngLatPair } from '@/layers/types'
import { SELECTION_SOURCE } from './stacking'

const SELECTED = '#4493f8'
const NOT_YET_SELECTED = '#22d3ee'
const IDENTIFIED = '#d29922'

const only = (kind: HighlightKind): FilterSpecification => ['==', ['get', 'kind'], kind]

/**
 * The geometry type is tested too, because a fill layer would close an open line of the same kind
 * and fill it.
 */
function area(id: string, kind: HighlightKind, color: string, opacity: number): LayerProps {
  const filter: FilterSpecification = ['all', ['==', ['get', 'kind'], kind], ['==', ['geometry-type'], 'Polygon']]
  return { id, type: 'fill', filter, paint: { 'fill-color': color, 'fill-opacity': opacity } }
}

/**
 * Has no test of the geometry type, so it draws lines and the edges of polygons alike.
 */
function outline(id: string, kind: HighlightKind, color: string, width: number, opacity: number): LayerProps {
  const paint = { 'line-color': color, 'line-width': width, 'line-opacity': opacity }
  return { id, type: 'line', filter: only(kind), paint }
}

/**
 * Dash lengths count in line widths: at a width of 1.5, [4, 2] means dashes of 6 pixels and gaps
 * of 3.
 */
function dashes(id: string, kind: HighlightKind): LayerProps {
  const paint = { 'line-color': NOT_YET_SELECTED, 'line-width': 1.5, 'line-dasharray': [4, 2] }
  return { id, type: 'line', filter: only(kind), paint }
}

/**
 * The stroke lies outside the radius, and the clear middle leaves the point's own symbol visible.
 * A selected point's ring runs from 8 to 10.5 pixels, an identified one's from 9 to 11.5, so a
 * point that is both shows two colours.
 */
function ring(id: string, kind: HighlightKind, color: string, radius: number, width: number): LayerProps {
  const stroke = { 'circle-stroke-color': color, 'circle-stroke-width': width }
  const paint = { 'circle-radius': radius, 'circle-color': 'transparent', ...stroke }
  return { id, type: 'circle', filter: only(kind), paint }
}

/**
 * Later entries are drawn above earlier ones. The casing must therefore precede the white line: 5
 * pixels under 2 leave 1.5 of colour on either side.
 */
const ELEMENTS = [
  area('sel-lasso-fill', 'lasso', NOT_YET_SELECTED, 0.12),
  dashes('sel-lasso-line', 'lasso'),
  area('sel-shape-fill', 'sel-shape', SELECTED, 0.25),
  // The white outline alone is lost on a light map.
  outline('sel-shape-casing', 'sel-shape', SELECTED, 5, 1),
  outline('sel-shape-line', 'sel-shape', '#ffffff', 2, 0.9),
  ring('sel-point-circle', 'sel-point', SELECTED, 8, 2.5),
  area('sel-pending-fill', 'pending-shape', NOT_YET_SELECTED, 0.15),
  dashes('sel-pending-line', 'pending-shape'),
  ring('sel-pending-circle', 'pending-point', NOT_YET_SELECTED, 8, 2),
  area('sel-identify-fill', 'identify-shape', IDENTIFIED, 0.18),
  outline('sel-identify-line', 'identify-shape', IDENTIFIED, 2.5, 0.95),
  ring('sel-identify-circle', 'identify-point', IDENTIFIED, 9, 2.5),
]

/** Outlines what is selected, about to be selected or identified, and the lasso that is being drawn. */
export function SelectionHighlight({ lassoPoints }: { lassoPoints: readonly LngLatPair[] }) {
  const layers = useSpatialStore((spatial) => spatial.layers)
  const selections = useSelectionStore((selection) => selection.selections)
  const pending = useSelectionStore((selection) => selection.pending)
  const identify = useIdentifyStore((store) => store.identify)
  // Inputs are compared by identity, so a lasso that grew in place would not be redrawn; each step
  // needs a new array.
  const data = useMemo(
    () => highlightCollection({ layers, selections, pending, identify, lassoPoints }),
    [layers, selections, pending, identify, lassoPoints],
  )
  if (data.features.length === 0) return null
  return (
    <Source id={SELECTION_SOURCE} type="geojson" data={data} tolerance={0}>
      {ELEMENTS.map((element) => (
        <Layer key={element.id} {...element} />
      ))}
    </Source>
  )
}

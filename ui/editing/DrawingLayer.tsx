/*
 * Draws what belongs to the geometry being edited as one GeoJSON source with several map layers.
 * Session, tool and snap state come from one store, cursor and ghost from another, and
 * `overlayFeatures` merges them into features on each render.
 */
import { Layer, Source } from '@vis.gl/react-maplibre'
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useThemeStore } from '@/core/themes/store'
import { themeOf } from '@/core/themes/themes'
import { useSpatialStore } from '@/layers/spatial-store'
import { draftLayerOf } from './edited-layer'
import { overlayFeatures } from './overlay-features'
import { DRAWING_SOURCE, drawingLayers } from './overlay-styles'
import { useDrawPreviewStore } from './preview-store'
import { selectActiveSession, useGeometryEditStore } from './store'

/** The draft's vertices and handles, the construction under way and the snap indicator. */
export function DrawingLayer() {
  // The selector builds a new object each time; the shallow comparison keeps unrelated store
  // changes from rendering this again.
  const editing = useGeometryEditStore(
    useShallow((state) => {
      const { activeToolId, draggingVertex, selectedVertex, snapTarget } = state
      return { session: selectActiveSession(state), activeToolId, draggingVertex, selectedVertex, snapTarget }
    }),
  )
  const cursor = useDrawPreviewStore((state) => state.cursor)
  const ghost = useDrawPreviewStore((state) => state.ghost)
  // Evaluated on changes of the spatial store too, but only a switch between true and false
  // renders.
  const shownOnLayer = useSpatialStore(() => editing.session !== null && draftLayerOf(editing.session) !== null)
  const palette = useThemeStore((state) => themeOf(state.current).palette)

  const editingVertices = editing.activeToolId === 'edit-vertices'
  // Styles depend on palette and tool alone, so a moving cursor doesn't rebuild them.
  const layers = useMemo(() => drawingLayers(palette, editingVertices), [palette, editingVertices])
  const features = overlayFeatures({ ...editing, cursor, ghost, shownOnLayer })

  return (
    <Source id={DRAWING_SOURCE} type="geojson" data={{ type: 'FeatureCollection', features }}>
      {layers.map((layer) => (
        <Layer key={layer.id} {...layer} />
      ))}
    </Source>
  )
}

/*
 * Draws the row of tools above the map and holds the state that opens the styling dialogs. The
 * layers come from the spatial store and pass through the editing store's state before they reach
 * the contents list, which reports a layer's id back when its symbology or labels are asked for.
 * Both symbology dialogs share one id, and the layer's kind decides which of them gets it. Closing
 * a dialog sets its id back to null, or the basemap's flag to false.
 */
import { MapIcon, Plus } from 'lucide-react'
import { useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { IconButton } from '@/core/components/IconButton'
import { PanelHeader } from '@/core/components/Panel'
import { Divider } from '@/editing/ribbon/controls'
import { SessionManagerDropdown } from '@/editing/SessionManagerDropdown'
import { useGeometryEditStore } from '@/editing/store'
import { ExportDropdown } from '@/export/ExportDropdown'
import type { ExportedMap } from '@/export/exported-map'
import { listedLayers } from '@/layers/session-layers'
import { useSpatialStore } from '@/layers/spatial-store'
import { BasemapDialog } from '@/styling/BasemapDialog'
import { LabelingDialog } from '@/styling/LabelingDialog'
import { RasterSymbologyDialog } from '@/styling/RasterSymbologyDialog'
import { SymbologyDialog } from '@/styling/SymbologyDialog'
import { ContentsList } from './ContentsList'
import { EditModeButton, SaveEditsButton } from './EditButtons'
import { MapSettingsMenu } from './MapSettingsMenu'
import { SelectTool } from './SelectTool'

const openAddFeatures = () => useSpatialStore.getState().setAddFeaturesDialogOpen(true)

/**
 * The bar above the map, and the styling dialogs that it opens. Its height follows from the panel's width alone:
 * a button that comes or a name that grows must not shift the map under the pointer.
 */
export function SpatialRibbon(exported: ExportedMap) {
  const allLayers = useSpatialStore((spatial) => spatial.layers)
  // The shallow comparison keeps a list with the same layers in the same order from rendering the
  // bar again, even if the selector builds a new array.
  const layers = useGeometryEditStore(useShallow((editing) => listedLayers(allLayers, editing)))
  // Edit mode is enough to show the session menu, even before any session has a name.
  const hasSessions = useGeometryEditStore((editing) => editing.isEditMode || editing.namedSessions.length > 0)

  const [symbologyId, setSymbologyId] = useState<string | null>(null)
  const [labelsId, setLabelsId] = useState<string | null>(null)
  const [isBasemapOpen, setBasemapOpen] = useState(false)
  // Searched among all layers, so a layer that the list leaves out still has its kind known.
  // Without a match this is false, and the id goes to the vector dialog.
  const stylesRaster = allLayers.find(({ id }) => id === symbologyId)?.kind === 'raster'

  return (
    <PanelHeader className="@container relative z-10 h-auto min-h-8 flex-wrap py-0.75 pl-1.5">
      <IconButton icon={Plus} label="Add Features" large onClick={openAddFeatures} />
      <SelectTool />
      <IconButton icon={MapIcon} label="Change basemap" onClick={() => setBasemapOpen(true)} />
      {layers.length > 0 && <EditModeButton />}
      <SaveEditsButton />
      {layers.length > 0 && (
        <>
          <Divider />
          <ContentsList layers={layers} onSymbology={setSymbologyId} onLabels={setLabelsId} />
        </>
      )}
      <div className="flex min-w-0 grow @max-sm:basis-full basis-0 items-center justify-end gap-0.5">
        <ExportDropdown {...exported} />
        <MapSettingsMenu />
        {hasSessions && (
          <>
            <Divider />
            <SessionManagerDropdown />
          </>
        )}
      </div>

      <SymbologyDialog layerId={stylesRaster ? null : symbologyId} onClose={() => setSymbologyId(null)} />
      <RasterSymbologyDialog layerId={stylesRaster ? symbologyId : null} onClose={() => setSymbologyId(null)} />
      <LabelingDialog layerId={labelsId} onClose={() => setLabelsId(null)} />
      <BasemapDialog open={isBasemapOpen} onClose={() => setBasemapOpen(false)} />
    </PanelHeader>
  )
}

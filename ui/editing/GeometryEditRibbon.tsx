/*
 * Chooses the bar that goes with the state of geometry editing and wires its buttons to the edit
 * store. An active session comes first: it gets its own bar, or a question whether to add another
 * row while one is pending. Without a session, edit mode offers selecting a feature or adding
 * points, and outside edit mode there is no bar.
 */
import { Check, Plus } from 'lucide-react'
import { isMemoryLayer } from '@/layers/layers'
import { useSpatialStore } from '@/layers/spatial-store'
import type { SpatialLayer } from '@/layers/types'
import { Bar, Divider, RibbonButton } from './ribbon/controls'
import { SnapControl } from './ribbon/menus'
import { ExitEditModeButton, SessionBar } from './ribbon/SessionBar'
import { TOOL_DEFS, toolTitle } from './ribbon/tool-defs'
import { displayName } from './session'
import { confirmPendingRowAdd, declinePendingRowAdd } from './staging/added-rows'
import { startAddingPoints } from './start-editing'
import { editStore, selectActiveSession, useGeometryEditStore } from './store'

/**
 * Both answers only call into the staging code; the bar goes when the store no longer has a
 * pending row or a session.
 */
function PromptBar({ accessPath }: { accessPath: string }) {
  const answers = (
    <>
      <RibbonButton
        look="accent"
        icon={Plus}
        keyHint="Enter"
        title="Add a new row and keep drawing (Enter)"
        onClick={confirmPendingRowAdd}
      >
        Add another
      </RibbonButton>
      <RibbonButton keyHint="Esc" title="Finish and close the drawing session (Esc)" onClick={declinePendingRowAdd}>
        Finish
      </RibbonButton>
    </>
  )
  return (
    <Bar actions={answers}>
      <Check className="mx-0.5 size-3.5 text-success" />
      <span>
        Feature saved to <span className="font-medium text-accent">{displayName(accessPath)}</span> — add another?
      </span>
    </Bar>
  )
}

/**
 * Upper case makes `Point` match as well as `POINT`, while `MULTIPOINT` stays out. A hidden layer
 * is passed over, since its new points couldn't be seen.
 */
const takesNewPoints = (layer: SpatialLayer) =>
  layer.visible && isMemoryLayer(layer) && layer.geometryType.toUpperCase() === 'POINT'

function EditModeBar() {
  const tool = useGeometryEditStore((state) => state.activeToolId)
  // The first layer that qualifies is used, even if there are several. If there is none, the
  // button for adding points is left out.
  const pointLayer = useSpatialStore((state) => state.layers.find(takesNewPoints))
  const { select, 'add-point': addPoint } = TOOL_DEFS
  return (
    <Bar status="Edit Mode — click a feature on the map" actions={<ExitEditModeButton />}>
      <SnapControl />
      <Divider />
      <RibbonButton
        look={tool === 'select' ? 'active' : 'plain'}
        icon={select.icon}
        title={toolTitle(select)}
        onClick={() => editStore().setActiveTool('select')}
      >
        {select.label}
      </RibbonButton>
      {pointLayer && (
        <RibbonButton
          look={tool === 'add-point' ? 'active' : 'plain'}
          icon={addPoint.icon}
          title="Add point features — each click appends a row"
          onClick={() => startAddingPoints(pointLayer)}
        >
          {addPoint.label}
        </RibbonButton>
      )}
    </Bar>
  )
}

/** The bar under the map while geometry is edited. */
export function GeometryEditRibbon() {
  // Selects the path and not the session, so edits that leave the path alone don't render the
  // ribbon.
  const accessPath = useGeometryEditStore((state) => selectActiveSession(state)?.accessPath)
  const pendingRowAdd = useGeometryEditStore((state) => state.pendingRowAdd)
  const isEditMode = useGeometryEditStore((state) => state.isEditMode)
  // Checked before the pending row, which therefore counts only while a session is active and
  // there is a path to name in the question.
  if (accessPath === undefined) return isEditMode ? <EditModeBar /> : null
  return pendingRowAdd ? <PromptBar accessPath={accessPath} /> : <SessionBar />
}

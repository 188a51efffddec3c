/*
 * Tools that change what is already drawn: picking a feature, dragging, inserting and deleting
 * vertices, and moving the whole draft. A drag begins on mouse down, whose return value says
 * whether the tool took hold of something, goes on with each move and ends on mouse up or when the
 * tool is left. The vertex drag is kept in the store, the move of the whole draft in a module
 * variable. Both call beginDraftEdit once at the press, before the first move, and not for each
 * step of the drag.
 */
import { draftIsEmpty, type LngLat, type VertexRef } from '../geometry/draft'
import type { ToolMenuItem } from '../preview-store'
import { activeSession, editStore } from '../store'
import { hitMidpoint, hitVertex } from './handles'
import { cancelItem, type DrawingTool, finishItem, type ToolContext, type ToolPointerEvent } from './tool'

export const selectTool: DrawingTool = {
  id: 'select',
  cursor: () => 'pointer',
  isUnderWay: () => false,
  onClick: ({ point }, context) => context.pickFeature(point),
}

function endingItems(context: ToolContext): ToolMenuItem[] {
  const session = activeSession()
  return session ? [finishItem('Finish editing', session, context), cancelItem('Cancel changes', context)] : []
}

/**
 * Null without an open session or a map, as well as when no handle is near.
 */
function vertexAt({ point }: ToolPointerEvent, context: ToolContext): VertexRef | null {
  const [session, map] = [activeSession(), context.getMap()]
  return session && map && hitVertex(session, point, map)
}

/** Makes a vertex of the midpoint handle under the pointer. */
function insertAtMidpoint({ point, lngLat }: ToolPointerEvent, context: ToolContext): VertexRef | null {
  const [session, map] = [activeSession(), context.getMap()]
  const handle = session && map && hitMidpoint(session, point, map)
  if (!handle) return null
  editStore().insertVertexAt(handle, handle.insertAfterIdx, ...lngLat)
  // The new vertex sits right behind the one it was inserted after, so a handle after index 2
  // gives vertex 3, which can be dragged at once.
  return { part: handle.part, ring: handle.ring, vertex: handle.insertAfterIdx + 1 }
}

function holdVertex(vertex: VertexRef | null) {
  editStore().setDraggingVertex(vertex)
  editStore().setSelectedVertex(vertex)
}

export const editVerticesTool: DrawingTool = {
  id: 'edit-vertices',
  cursor: () => (editStore().draggingVertex ? 'grabbing' : 'grab'),
  isUnderWay: () => editStore().draggingVertex !== null,
  onDeactivate: () => holdVertex(null),

  onMouseDown(event, context) {
    const existing = vertexAt(event, context)
    // An existing handle is tried before a midpoint. Only this case announces the edit here; the
    // other changes the draft itself by inserting.
    if (existing) editStore().beginDraftEdit()
    const vertex = existing ?? insertAtMidpoint(event, context)
    if (vertex) holdVertex(vertex)
    return vertex !== null
  },

  onMouseMove({ lngLat }) {
    const { draggingVertex, moveVertexTo } = editStore()
    if (draggingVertex) moveVertexTo(draggingVertex, ...lngLat)
  },

  onMouseUp: () => editStore().setDraggingVertex(null),

  onClick(event, context) {
    // A click that lands on a vertex, such as the end of a drag, keeps the selection; one
    // elsewhere clears it.
    if (editStore().selectedVertex && !vertexAt(event, context)) editStore().setSelectedVertex(null)
  },

  onContextMenu(event, context) {
    const vertex = vertexAt(event, context)
    if (!vertex) return endingItems(context)
    return [{ label: 'Delete vertex', onClick: () => deleteVertex(vertex) }, ...endingItems(context)]
  },
}

/** The selection goes too: its index would name another vertex now. */
export function deleteVertex(vertex: VertexRef) {
  editStore().removeVertexAt(vertex)
  holdVertex(null)
}

let draggingFrom: LngLat | null = null

function endMove() {
  draggingFrom = null
}

export const moveFeatureTool: DrawingTool = {
  id: 'move-feature',
  cursor: () => (draggingFrom ? 'grabbing' : 'move'),
  isUnderWay: () => draggingFrom !== null,
  onDeactivate: endMove,

  onMouseDown({ rawLngLat }) {
    const session = activeSession()
    // An empty draft gives nothing to hold, so the press is not taken.
    if (!session || draftIsEmpty(session.draft)) return false
    editStore().beginDraftEdit()
    draggingFrom = rawLngLat
    return true
  },

  onMouseMove({ rawLngLat }) {
    if (!draggingFrom) return
    // The shift is measured from the last position, not from the press, because the draft has
    // already moved that far. Going from 0 to 2 to 5 shifts by 2 and then by 3.
    editStore().translateDraftBy(rawLngLat[0] - draggingFrom[0], rawLngLat[1] - draggingFrom[1])
    draggingFrom = rawLngLat
  },

  onMouseUp: endMove,
  onContextMenu: (_event, context) => endingItems(context),
}

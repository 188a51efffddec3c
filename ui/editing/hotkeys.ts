/*
 * Maps key presses to editing actions. Each press builds a new table from the current state, looks
 * up the normalised key name in it and runs the action found there. The tables are merged by
 * spreading, so a later entry replaces an earlier one for the same key, even when the later one is
 * false.
 */
import { isPointFamily } from './geometry/draft'
import { canStartHole, canStartNextPart } from './geometry/drawing'
import { TOOL_DEFS, toolsForGeometry } from './ribbon/tool-defs'
import type { EditSession } from './session'
import { confirmPendingRowAdd, declinePendingRowAdd } from './staging/added-rows'
import { cancel, finish } from './staging/commit'
import { undoLast } from './staging/undo'
import { activeSession, editStore, type ToolId } from './store'
import { deleteVertex } from './tools/modify-tools'
import { preview } from './tools/tool'
import { flipActiveTraceDirection } from './tools/trace-tools'

export type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/** The keys that mean something now; false where a key's condition doesn't hold. */
type Keys = Record<string, (() => unknown) | false | null>

/** These have their letter in every family. */
const COMMON_TOOLS: ToolId[] = ['select', 'draw', 'edit-vertices', 'move-feature']

function sessionKeys(session: EditSession): Keys {
  const { activeToolId: tool, selectedVertex, curveType, ...actions } = editStore()
  // The common tools come first, so on a shared letter the tool for this geometry type wins.
  const tools = [...COMMON_TOOLS.map((id) => TOOL_DEFS[id]), ...toolsForGeometry(session.geometryType, false).create]
  return {
    Enter: finish,
    Escape: cancel,
    Backspace: tool === 'draw' && actions.undoVertex,
    Delete: tool === 'edit-vertices' && selectedVertex && (() => deleteVertex(selectedVertex)),
    Tab: (tool === 'trace' || tool === 'offset-trace') && (() => flipActiveTraceDirection(tool)),
    ...Object.fromEntries(tools.map(({ id, key }) => [key, () => actions.setActiveTool(id)])),
    // Drawing would replace the points that are there, one after the other.
    ...(session.addsPoints && { D: () => actions.setActiveTool('add-point') }),
    A:
      tool === 'draw' &&
      !isPointFamily(session.geometryType) &&
      (() => actions.setCurveType(curveType === 'arc' ? 'none' : 'arc')),
    N: canStartNextPart(session) && actions.startNextPart,
    H: canStartHole(session) && actions.startNewHole,
  }
}

function keysNow({ shiftKey }: KeyPress): Keys {
  const { isEditMode, commitLog, pendingRowAdd, redoDraft, setActiveTool } = editStore()
  const session = activeSession()
  // A commit log that isn't empty keeps undo within reach after edit mode has ended.
  if (!session && !isEditMode && commitLog.length === 0) return {}
  // Spread last in both tables below, so that Escape closes an open menu before it cancels or
  // declines anything.
  const menu = preview().contextMenu && { Escape: preview().closeContextMenu }
  // Until the pending row is answered, undo and the tool keys do nothing.
  if (pendingRowAdd) return { Enter: confirmPendingRowAdd, Escape: declinePendingRowAdd, ...menu }
  return {
    'Ctrl+Z': shiftKey ? redoDraft : undoLast,
    'Ctrl+Y': redoDraft,
    ...(session ? sessionKeys(session) : { S: isEditMode && (() => setActiveTool('select')) }),
    ...menu,
  }
}

function keyName({ key, ctrlKey, metaKey, altKey }: KeyPress): string {
  // Named keys such as Enter ignore the modifiers.
  if (key.length > 1) return key
  // Upper case makes the lookup independent of Shift and Caps Lock; Ctrl+Shift+Z also arrives as
  // `Ctrl+Z`, and `keysNow` picks redo by `shiftKey`.
  return `${ctrlKey || metaKey ? 'Ctrl+' : altKey ? 'Alt+' : ''}${key.toUpperCase()}`
}

/** Acts on a key press; true when it meant something to the editor. */
export function pressHotkey(press: KeyPress): boolean {
  const action = keysNow(press)[keyName(press)]
  if (action) action()
  return Boolean(action)
}

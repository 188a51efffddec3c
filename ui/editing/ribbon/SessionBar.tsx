/*
 * Shows the toolbar of the active editing session and hands its clicks to the store and the
 * staging functions. The store state is reduced to a flat summary, which decides what the bar and
 * its two groups of commands show and enable. The components keep no state of their own: a click
 * changes the store, and a changed summary draws the bar again. Without an active session nothing
 * is rendered.
 */
import { Check, CircleDashed, Delete, LogOut, Plus, Redo2, Undo2, X } from 'lucide-react'
import { useShallow } from 'zustand/react/shallow'
import { isPointFamily } from '../geometry/draft'
import { activePathOf, canComplete, canStartHole, canStartNextPart } from '../geometry/drawing'
import { displayName, type EditSession } from '../session'
import { cancel, finish } from '../staging/commit'
import { undoLast } from '../staging/undo'
import { editStore, type GeometryEditState, selectActiveSession, useGeometryEditStore } from '../store'
import { Bar, Divider, RibbonButton } from './controls'
import { CadInput, OffsetInput } from './inputs'
import { SegmentMenu, SnapControl, ToolMenu } from './menus'

/** What the bar shows, without the draft itself: a drag changes that many times a second. */
function summarize(session: EditSession, { activeToolId, isEditMode, commitLog }: GeometryEditState) {
  const { geometryType: family, accessPath, currentRow, totalRows } = session
  // Rows count from 0 in the session and from 1 on screen: `currentRow` 0 of 12 reads "row 1 /
  // 12". Undo stays available with an empty `undoStack` as long as `commitLog` has entries,
  // whereas redo depends on the session's `redoStack` alone. Keep the fields flat, because a
  // nested object built here would differ on each call and defeat the shallow comparison in
  // `SessionBar`.
  return {
    family,
    tool: activeToolId,
    isEditMode,
    status: `${displayName(accessPath)} — row ${currentRow + 1} / ${totalRows} \u00a0|\u00a0 ${family}`,
    canUndo: session.undoStack.length > 0 || commitLog.length > 0,
    canRedo: session.redoStack.length > 0,
    hasVertex: activePathOf(session).vertices.length > 0,
    hole: canStartHole(session),
    nextPart: canStartNextPart(session),
    complete: canComplete(session),
  }
}

type Summary = ReturnType<typeof summarize>

/**
 * Unavailable undo, redo and vertex removal are shown disabled, but the hole and next-part buttons
 * are left out entirely until the draft allows them.
 */
function DraftCommands({ canUndo, canRedo, hasVertex, hole, nextPart }: Summary) {
  const { redoDraft, undoVertex, startNewHole, startNextPart } = editStore()
  return (
    <>
      <Divider />
      <RibbonButton
        icon={Undo2}
        title="Undo — draft edits first, then staged commits (Ctrl+Z)"
        disabled={!canUndo}
        onClick={undoLast}
      />
      <RibbonButton icon={Redo2} title="Redo (Ctrl+Y)" disabled={!canRedo} onClick={redoDraft} />
      <RibbonButton
        compact
        icon={Delete}
        title="Remove last vertex (Backspace)"
        disabled={!hasVertex}
        onClick={undoVertex}
      >
        Undo Vertex
      </RibbonButton>
      {hole && (
        <RibbonButton
          compact
          icon={CircleDashed}
          title="Start drawing a hole in the polygon (H)"
          onClick={startNewHole}
        >
          Hole
        </RibbonButton>
      )}
      {nextPart && (
        <RibbonButton compact icon={Plus} title="Save current part and start the next (N)" onClick={startNextPart}>
          Next Part
        </RibbonButton>
      )}
    </>
  )
}

function Endings({ family, complete }: Summary) {
  // With `complete` false, a POINT session shows only End Draw, while other families show a
  // disabled Complete beside Cancel. Both ending buttons call the same `cancel`; they differ in
  // wording and key hint.
  const isPoint = family === 'POINT'
  return (
    <>
      {/* A drawn point is committed by its click; one that was picked and moved still needs this. */}
      {(complete || !isPoint) && (
        <RibbonButton
          look="accent"
          icon={Check}
          keyHint="Enter"
          title="Commit geometry and advance to next row (Enter or double-click)"
          disabled={!complete}
          onClick={finish}
        >
          Complete
        </RibbonButton>
      )}
      {isPoint ? (
        <RibbonButton look="danger" icon={X} title="End the drawing session" onClick={cancel}>
          End Draw
        </RibbonButton>
      ) : (
        <RibbonButton
          look="danger"
          icon={X}
          keyHint="Esc"
          title="Stop editing, discard pending draft (Esc)"
          onClick={cancel}
        >
          Cancel
        </RibbonButton>
      )}
    </>
  )
}

export function ExitEditModeButton({ compact = false }) {
  return (
    <RibbonButton
      compact={compact}
      icon={LogOut}
      title="Leave edit mode"
      onClick={() => editStore().setEditMode(false)}
    >
      Exit Edit Mode
    </RibbonButton>
  )
}

export function SessionBar() {
  // `summarize` returns a new object each time, so without `useShallow` every store change would
  // count as a new summary. Comparing field by field lets a vertex drag pass without a redraw as
  // long as no shown value changes.
  const summary = useGeometryEditStore(
    useShallow((state) => {
      const session = selectActiveSession(state)
      return session && summarize(session, state)
    }),
  )
  if (!summary) return null
  const { family, tool, isEditMode, status } = summary
  // The conditions on the family differ on purpose of use: the segment menu is withheld from the
  // whole point family, the coordinate input only from POINT. A multi-point drawing therefore gets
  // typed coordinates but no curve types.
  return (
    <Bar status={status} actions={<Endings {...summary} />}>
      <SnapControl />
      <Divider />
      <ToolMenu geometryType={family} isEditMode={isEditMode} />
      {tool === 'draw' && !isPointFamily(family) && <SegmentMenu />}
      {tool === 'offset-trace' && <OffsetInput />}
      {tool === 'draw' && family !== 'POINT' && <CadInput />}
      {family !== 'POINT' && <DraftCommands {...summary} />}
      {isEditMode && <ExitEditModeButton compact />}
    </Bar>
  )
}

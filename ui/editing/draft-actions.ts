/*
 * Turns the pure functions of draft-edits into actions on an edit session. Each action hands patch
 * an update from the old session to a new one, so it reads the draft and the active path at the
 * moment it is applied. Single edits go through mutateDraft, while a drag calls beginDraftEdit
 * once and then moves the draft without touching the stacks. Undo and redo swap the present state
 * with the top of one stack and push it on the other.
 */
import type { ArcStep } from './geometry/curves'
import type { GeometryDraft, LngLat, PathRef, VertexRef } from './geometry/draft'
import {
  appendSteps,
  appendVertex,
  dropEmptyPath,
  insertVertexAfter,
  moveVertex,
  removeLastVertex,
  removeVertex,
  setPathVertices,
  startHole,
  startPart,
  translateDraft,
} from './geometry/draft-edits'
import { type EditSession, mutateDraft, pushUndo, snapshotOf } from './session'

type Patch = (update: (session: EditSession) => EditSession) => void

/**
 * With undo stack [A, B] and the draft at C, the result shows B, keeps [A] and puts C on the redo
 * stack. The stacks come after the snapshot in the spread so that they have the last word. An
 * empty stack returns the same session.
 */
function undone(session: EditSession): EditSession {
  const snapshot = session.undoStack.at(-1)
  if (!snapshot) return session
  const redoStack = [...session.redoStack, snapshotOf(session)]
  return { ...session, ...snapshot, undoStack: session.undoStack.slice(0, -1), redoStack }
}

function redone(session: EditSession): EditSession {
  const snapshot = session.redoStack.at(-1)
  if (!snapshot) return session
  const undoStack = [...session.undoStack, snapshotOf(session)]
  return { ...session, ...snapshot, undoStack, redoStack: session.redoStack.slice(0, -1) }
}

/** The store's actions on the active session's draft; each decides whether its change is an undo step. */
export function draftActions(patch: Patch, deselectVertex: () => void) {
  // For changes that stay on the active path; those that begin a part or a hole call mutateDraft
  // themselves, since they also move the active path.
  const step = (change: (draft: GeometryDraft, active: PathRef) => GeometryDraft) =>
    patch((s) => mutateDraft(s, { draft: change(s.draft, s.activePath), active: s.activePath }))

  return {
    addVertex: (lng: number, lat: number) => step((draft, active) => appendVertex(draft, active, [lng, lat])),
    addArcVertex: (lng: number, lat: number, via: LngLat) =>
      step((draft, active) => appendVertex(draft, active, [lng, lat], { kind: 'arc', via })),
    appendVerticesToActivePath: (positions: readonly LngLat[]) =>
      step((draft, active) =>
        appendSteps(
          draft,
          active,
          positions.map((end) => ({ end, segment: 'line' })),
        ),
      ),
    appendArcSegmentsToActivePath: (arcs: readonly ArcStep[]) =>
      step((draft, active) =>
        appendSteps(
          draft,
          active,
          arcs.map(({ via, end }) => ({ end, segment: { kind: 'arc', via } })),
        ),
      ),
    insertVertexAt: (ref: PathRef, afterIdx: number, lng: number, lat: number) =>
      step((draft) => insertVertexAfter(draft, ref, afterIdx, [lng, lat])),
    setActivePathVertices: (positions: readonly LngLat[]) =>
      step((draft, active) => setPathVertices(draft, active, positions)),
    startNextPart: () => patch((s) => mutateDraft(s, startPart(s.draft))),
    startNewHole: () => patch((s) => mutateDraft(s, startHole(s.draft, s.activePath.part))),

    // A refused removal is no step and leaves what can be redone.
    undoVertex: () =>
      patch((s) => {
        // Refusal is recognised by identity: removeLastVertex has to return the very draft it was
        // given, as an equal copy would count as a change.
        const draft = removeLastVertex(s.draft, s.activePath)
        return draft === s.draft ? s : mutateDraft(s, dropEmptyPath(draft, s.activePath))
      }),
    removeVertexAt: (ref: VertexRef) =>
      patch((s) => {
        const draft = removeVertex(s.draft, ref, s.geometryType)
        return draft === s.draft ? s : mutateDraft(s, { draft, active: s.activePath })
      }),

    // A whole drag is the one step recorded at its start.
    beginDraftEdit: () => patch(pushUndo),
    // Records nothing, so beginDraftEdit must come first; without it an undo would jump back past
    // the drag to an earlier step.
    moveVertexTo: (ref: VertexRef, lng: number, lat: number) =>
      patch((s) => ({ ...s, draft: moveVertex(s.draft, ref, [lng, lat]) })),
    translateDraftBy: (dLng: number, dLat: number) =>
      patch((s) => ({ ...s, draft: translateDraft(s.draft, dLng, dLat) })),

    undoDraft: () => {
      // The selection refers to the draft about to be replaced, and its vertex may not exist in
      // the restored one.
      deselectVertex()
      patch(undone)
    },
    redoDraft: () => {
      deselectVertex()
      patch(redone)
    },
  }
}

/*
 * Holds the whole state of geometry editing in one zustand store: the named sessions, the active
 * tool, the vertex selection, snapping, prompts and a log of commits. A named session lasts while
 * rows come and go; the edit session inside it is the row being drawn and is null when nothing is
 * edited. Groups of actions are built separately around the same get and set and merged into one
 * store. Changes to the open row go through patchSession, so they reach only the session named by
 * activeSessionId. Actions that leave a row also clear the prompt, the selection and the drag.
 */
import type { Feature, Geometry } from 'geojson'
import { create } from 'zustand'
import { combine } from 'zustand/middleware'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import type { LayerEntry } from '@/layers/layers'
import { useSpatialStore } from '@/layers/spatial-store'
import type { PendingEdit, ViewState } from '@/layers/types'
import { draftActions } from './draft-actions'
import { layerOf } from './edited-layer'
import type { VertexRef } from './geometry/draft'
import { computeInitialViewState, type NamedSession, nextSessionName, patchActiveSession } from './named-sessions'
import { blankDraft, displayName, type EditedRow, type EditSession, newEditSession, type SessionStart } from './session'
import type { SnapTarget } from './snapping/snap-engine'

export type ToolId =
  | 'select'
  | 'draw'
  | 'edit-vertices'
  | 'move-feature'
  | 'add-point'
  | 'rectangle'
  | 'circle'
  | 'freehand'
  | 'trace'
  | 'offset-trace'

export type CurveType = 'none' | 'arc' | 'endpoint-arc' | 'tangent' | 'bezier'
export type AttributePrompt = EditedRow

/** One staged commit that the global undo can take back. */
export type CommitLogEntry = LayerEntry & {
  kind: 'geometry' | 'row-add'
  /**
   * Entries with the same key are dropped together by clearCommitsForGroup.
   */
  groupKey: string
  rowId: number
  prevPending: PendingEdit | null
  prevGeometry: Geometry | null
}

const MAX_COMMITS = 100

export type GeometryEditState = {
  namedSessions: NamedSession[]
  /**
   * Null while no named session is active; the selectors then find nothing and the patches change
   * nothing.
   */
  activeSessionId: string | null
  isEditMode: boolean
  activeToolId: ToolId | null
  draggingVertex: VertexRef | null
  selectedVertex: VertexRef | null
  /** The "add another?" prompt is up. */
  pendingRowAdd: boolean
  isSnapping: boolean
  snapTarget: SnapTarget | null
  curveType: CurveType
  /** Metres. */
  offsetDistance: number
  attributePrompt: AttributePrompt | null
  attributePromptSnoozed: boolean
  commitLog: CommitLogEntry[]
}

export const INITIAL_EDIT_STATE: GeometryEditState = {
  namedSessions: [],
  activeSessionId: null,
  isEditMode: false,
  activeToolId: null,
  draggingVertex: null,
  selectedVertex: null,
  pendingRowAdd: false,
  isSnapping: false,
  snapTarget: null,
  curveType: 'none',
  offsetDistance: 10,
  attributePrompt: null,
  attributePromptSnoozed: false,
  commitLog: [],
}

/**
 * Undefined when no session is active; the two selectors below turn that into null.
 */
export const selectActiveNamed = (state: GeometryEditState) =>
  state.namedSessions.find((named) => named.id === state.activeSessionId)

export const selectActiveSession = (state: GeometryEditState) => selectActiveNamed(state)?.session ?? null
export const selectActiveSessionViewState = (state: GeometryEditState) => selectActiveNamed(state)?.viewState ?? null

type Store = {
  get: () => GeometryEditState
  set: (change: Partial<GeometryEditState>) => void
}

/**
 * The update returns the changed session, or null to end the editing while the named session stays
 * in the list. The fields in `also` go into the same set call, so subscribers never see the
 * session changed but the tool or prompt still old.
 */
function patchSession(
  { get, set }: Store,
  update: (session: EditSession) => EditSession | null,
  also?: Partial<GeometryEditState>,
) {
  set({ namedSessions: patchActiveSession(get().namedSessions, get().activeSessionId, update), ...also })
}

/**
 * Merges a partial change into the one session with this id. The other entries keep their
 * identity, and a null id matches none.
 */
function patchNamed({ get, set }: Store, id: string | null, update: (named: NamedSession) => Partial<NamedSession>) {
  set({ namedSessions: get().namedSessions.map((named) => (named.id === id ? { ...named, ...update(named) } : named)) })
}

/**
 * The name counts as provisional while autoNamed is true: the first row edited replaces it, and a
 * rename by the user makes it final.
 */
function newNamedSession(name: string): NamedSession {
  const { initialExtentMode, userExtent } = useSpatialSettingsStore.getState()
  const viewState = computeInitialViewState(initialExtentMode, userExtent)
  return { id: crypto.randomUUID(), name, autoNamed: true, session: null, layerIds: [], viewState }
}

/** Picking a feature must not carry the map off to the initial view. */
function sessionForEditing(): NamedSession {
  const { layers, viewState } = useSpatialStore.getState()
  // The empty name is never seen, because startEditing replaces it while autoNamed is true. With
  // no layers on the map there is no view worth keeping, so the initial one stands.
  return { ...newNamedSession(''), ...(layers.length > 0 && { viewState }) }
}

/** What belonged to the row that is being left. */
const ROW_LEFT = { pendingRowAdd: false, selectedVertex: null, draggingVertex: null }

function rowActions(store: Store) {
  const { get, set } = store
  return {
    // Opens a row in the active named session, or in a new one when none is active. The session,
    // its id and the tool are set in one call. In edit mode the current tool is kept, with
    // 'select' as the fallback; outside it the tool becomes 'draw'.
    startEditing(start: SessionStart) {
      const state = get()
      const active = selectActiveNamed(state)
      const named = active ?? sessionForEditing()
      // The start may belong to no layer on the map; the session's layer list then stays as it
      // was.
      const layerId = layerOf(start)?.id
      const started: NamedSession = {
        ...named,
        name: named.autoNamed ? `${displayName(start.accessPath)} — ${start.geometryType}` : named.name,
        autoNamed: false,
        session: newEditSession(start),
        // While a row is edited, the map shows only the session's layers.
        layerIds: layerId && !named.layerIds.includes(layerId) ? [...named.layerIds, layerId] : named.layerIds,
      }
      set({
        ...ROW_LEFT,
        namedSessions: active
          ? state.namedSessions.map((n) => (n === active ? started : n))
          : [...state.namedSessions, started],
        activeSessionId: started.id,
        activeToolId: state.isEditMode ? (state.activeToolId ?? 'select') : 'draw',
      })
    },
    stopEditing() {
      // Without an active session there is no row to leave, so the tool is left alone.
      if (get().activeSessionId === null) return
      patchSession(store, () => null, { ...ROW_LEFT, activeToolId: get().isEditMode ? 'select' : null })
    },
    // Unlike stopEditing, this ends on the select tool in edit mode or out of it, and even when no
    // session is active.
    finishEditingAndExitToSelect: () => patchSession(store, () => null, { ...ROW_LEFT, activeToolId: 'select' }),
    // Rows count from 0. With totalRows 3, row 1 moves on to row 2, but on row 2 the test 2 + 1 >=
    // 3 holds and the editing ends. The caller supplies the next row's geometry.
    advanceRow: (originalGeometry: Geometry | null) =>
      patchSession(store, (s) =>
        s.currentRow + 1 >= s.totalRows
          ? null
          : { ...s, ...blankDraft(), currentRow: s.currentRow + 1, originalGeometry },
      ),
    // The session stays open with a blank draft and its old row number while the prompt waits;
    // resolveRowAdd then moves it on or ends it.
    requestRowAdd: () => patchSession(store, (s) => ({ ...s, ...blankDraft() }), { ...ROW_LEFT, pendingRowAdd: true }),
    // newTotal already counts the added row, so a total of 4 opens row 3. Declining ends the
    // editing, and the prompt goes down either way.
    resolveRowAdd(confirmed: boolean, newTotal: number) {
      const onNewRow = { ...blankDraft(), currentRow: newTotal - 1, totalRows: newTotal, originalGeometry: null }
      patchSession(store, (s) => (confirmed ? { ...s, ...onNewRow } : null), ROW_LEFT)
    },
    incrementTotalRows: () => patchSession(store, (s) => ({ ...s, totalRows: s.totalRows + 1 })),
    recordCommitted: (feature: Feature) =>
      patchSession(store, (s) => ({ ...s, committedFeatures: [...s.committedFeatures, feature] })),
  }
}

/** A session that only asks "add another?" is done with its row, so leaving it answers "Finish". */
const sessionsOnLeaving = ({ namedSessions, activeSessionId, pendingRowAdd }: GeometryEditState) =>
  pendingRowAdd ? patchActiveSession(namedSessions, activeSessionId, () => null) : namedSessions

function namedSessionActions(store: Store) {
  const { get, set } = store
  const patchActive = (update: (named: NamedSession) => Partial<NamedSession>) =>
    patchNamed(store, get().activeSessionId, update)
  return {
    // Leaves the new session without an open row. The one being left is settled first, while
    // activeSessionId still points to it.
    createNamedSession(name?: string) {
      const named = newNamedSession(name ?? nextSessionName(get().namedSessions))
      set({
        ...ROW_LEFT,
        namedSessions: [...sessionsOnLeaving(get()), named],
        activeSessionId: named.id,
        activeToolId: 'select',
      })
    },
    // The state is read before the new id takes effect, so a waiting "add another?" ends the row
    // of the old session, not of the one switched to.
    switchNamedSession: (id: string) =>
      set({ ...ROW_LEFT, namedSessions: sessionsOnLeaving(get()), activeSessionId: id, activeToolId: 'select' }),
    deleteNamedSession(id: string) {
      const { namedSessions, activeSessionId } = get()
      const rest = namedSessions.filter((named) => named.id !== id)
      // The index comes from the list before the deletion. Deleting C from A, B, C gives index 2 -
      // 1 = 1, which is B. For the first entry the index is held at 0, and an empty rest gives
      // undefined, stored as null.
      const neighbour = rest[Math.max(0, namedSessions.findIndex((named) => named.id === id) - 1)]
      // Deleting a session that is not active leaves the active one, its tool and its selection
      // untouched.
      set({
        namedSessions: rest,
        // The row that is open there was not meant for the tool of this one.
        ...(id === activeSessionId && {
          ...ROW_LEFT,
          activeSessionId: neighbour?.id ?? null,
          activeToolId: 'select',
        }),
      })
    },
    // Clearing autoNamed keeps the next startEditing from overwriting the user's name.
    renameNamedSession: (id: string, name: string) => patchNamed(store, id, () => ({ name, autoNamed: false })),
    // A layer already held yields an empty change, so no id appears twice.
    addLayerToActiveSession: (layerId: string) =>
      patchActive(({ layerIds }) => (layerIds.includes(layerId) ? {} : { layerIds: [...layerIds, layerId] })),
    /** True when no named session holds the layer any more. */
    removeLayerFromActiveSession(layerId: string): boolean {
      // With no active session nothing is removed, so the layer is not reported as free.
      if (!selectActiveNamed(get())) return false
      patchActive(({ layerIds }) => ({ layerIds: layerIds.filter((id) => id !== layerId) }))
      // The state is read again after the removal; the earlier one would still show the active
      // session holding the layer.
      return !get().namedSessions.some((named) => named.layerIds.includes(layerId))
    },
    setActiveSessionViewState: (viewState: ViewState) => patchActive(() => ({ viewState })),
  }
}

function modeActions({ get, set }: Store) {
  return {
    setEditMode(isEditMode: boolean) {
      const tool = get().activeToolId
      // Entering edit mode makes sure that some tool is active. Leaving it keeps the tool only
      // while a row is open; otherwise the tool becomes null.
      const activeToolId = isEditMode ? (tool ?? 'select') : selectActiveSession(get()) && tool
      set({ isEditMode, activeToolId, selectedVertex: null })
    },
    // The selected vertex goes with the tool it was selected in.
    setActiveTool: (activeToolId: ToolId | null) => set({ activeToolId, selectedVertex: null }),
    setDraggingVertex: (draggingVertex: VertexRef | null) => set({ draggingVertex }),
    setSelectedVertex: (selectedVertex: VertexRef | null) => set({ selectedVertex }),
    // Turning snapping off drops the target as well, so no old target is left in the state.
    setSnapping: (isSnapping: boolean) => set({ isSnapping, snapTarget: isSnapping ? get().snapTarget : null }),
    setSnapTarget: (snapTarget: SnapTarget | null) => set({ snapTarget }),
    setCurveType: (curveType: CurveType) => set({ curveType }),
    setOffsetDistance: (offsetDistance: number) => set({ offsetDistance }),
    setAttributePrompt: (attributePrompt: AttributePrompt | null) => set({ attributePrompt }),
    setAttributePromptSnoozed: (attributePromptSnoozed: boolean) => set({ attributePromptSnoozed }),
  }
}

function commitLogActions({ get, set }: Store) {
  return {
    // Keeps the newest hundred; logging one more pushes out the oldest.
    logCommit: (entry: CommitLogEntry) => set({ commitLog: [...get().commitLog, entry].slice(-MAX_COMMITS) }),
    // Takes entries off newest first. An empty log gives null and triggers no update.
    popCommit(): CommitLogEntry | null {
      const entry = get().commitLog.at(-1) ?? null
      if (entry) set({ commitLog: get().commitLog.slice(0, -1) })
      return entry
    },
    clearCommitsForGroup: (groupKey: string) =>
      set({ commitLog: get().commitLog.filter((entry) => entry.groupKey !== groupKey) }),
  }
}

export const useGeometryEditStore = create(
  combine(INITIAL_EDIT_STATE, (set, get) => {
    // The groups receive plain get and set. The draft actions get less: a way to update the open
    // session and a way to clear the selection.
    const store: Store = { get, set }
    return {
      ...rowActions(store),
      ...namedSessionActions(store),
      ...modeActions(store),
      ...commitLogActions(store),
      ...draftActions(
        (update) => patchSession(store, update),
        () => set({ selectedVertex: null }),
      ),
    }
  }),
)

/** The store as it is now, for code outside components. */
export const editStore = () => useGeometryEditStore.getState()
/**
 * A snapshot: actions replace the session object, so call this again after one instead of using
 * the session held from before.
 */
export const activeSession = () => selectActiveSession(editStore())

import type { Feature, Geometry } from 'geojson'
import type { LayerEntry } from '@/layers/layers'
import type { ColumnLibrary } from '@/layers/types'
import { emptyDraft, FIRST_PATH, type GeometryDraft, type PathRef } from './geometry/draft'
import type { DraftCursor } from './geometry/draft-edits'
import type { Drawing } from './geometry/drawing'

const MAX_UNDO = 100

export type EditedColumn = LayerEntry & { columnName: string; colLib: ColumnLibrary }

export type EditedRow = EditedColumn & { row: number }

/** A database row is known by its key: its position changes with every tile that is loaded. */
export type DatabaseRow = { layerId: string; key: number }

export type UndoSnapshot = { draft: GeometryDraft; activePath: PathRef }

/** The editing of one geometry column of one object, row after row. */
export type EditSession = EditedColumn &
  Drawing & {
    currentRow: number
    totalRows: number
    databaseRow: DatabaseRow | null
    /** The column's CRS is not one of degrees. */
    projected: boolean
    /** Opened by Add Point(s): each click appends a row, and the current one is not drawn. */
    addsPoints: boolean
    originalGeometry: Geometry | null
    undoStack: UndoSnapshot[]
    redoStack: UndoSnapshot[]
    /** What was committed for an object that has no layer to show it. */
    committedFeatures: Feature[]
  }

export type SessionStart = EditedColumn &
  Pick<EditSession, 'geometryType' | 'currentRow' | 'totalRows' | 'originalGeometry'> &
  Partial<Pick<EditSession, 'draft' | 'activePath' | 'databaseRow' | 'projected' | 'addsPoints'>>

export const sameObject = (a: LayerEntry, b: LayerEntry) => a.accessPath === b.accessPath && a.envName === b.envName

export const displayName = (accessPath: string) => accessPath.split('$')[0] || accessPath

export const blankDraft = () => ({ draft: emptyDraft(), activePath: FIRST_PATH, undoStack: [], redoStack: [] })

export function newEditSession(start: SessionStart): EditSession {
  const { accessPath, envName, columnName, colLib, geometryType, currentRow, totalRows, originalGeometry } = start
  return {
    accessPath,
    envName,
    columnName,
    colLib,
    geometryType,
    currentRow,
    totalRows,
    originalGeometry,
    databaseRow: start.databaseRow ?? null,
    projected: start.projected ?? false,
    addsPoints: start.addsPoints ?? false,
    draft: start.draft ?? emptyDraft(),
    activePath: start.activePath ?? FIRST_PATH,
    undoStack: [],
    redoStack: [],
    committedFeatures: [],
  }
}

export const snapshotOf = ({ draft, activePath }: EditSession): UndoSnapshot => ({ draft, activePath })

export function pushUndo(session: EditSession): EditSession {
  return { ...session, undoStack: [...session.undoStack, snapshotOf(session)].slice(-MAX_UNDO), redoStack: [] }
}

/** One undo step that leads to `next`. */
export function mutateDraft(session: EditSession, next: DraftCursor): EditSession {
  return { ...pushUndo(session), draft: next.draft, activePath: next.active }
}

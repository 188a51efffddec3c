/*
 * Puts together the view of one table: the sheet's data, row selection, map links, cell editor,
 * drags and the grid that draws them. The sheet and its state come from useTable, and the
 * operations, selection and map links built from them are handed down to headers, cells and
 * controls. Changes run through the operations, and the sheet's new state then renders the view
 * again. Menus and selections name rows by number, so both are checked against what the sheet
 * showed before they are relied on.
 */
import { Database } from 'lucide-react'
import { type MouseEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { ContextMenu, type ContextMenuItem } from '@/core/components/ContextMenu'
import { AddColumnDialog } from '../add-column/AddColumnDialog'
import { Grid, type GridHandle } from '../grid/Grid'
import type { RowGestures } from '../grid/GridRow'
import type { SeenRow } from '../grid/seen'
import { type SheetState, sameNames } from '../grid/sheet'
import { ViewFrame } from '../grid/ViewFrame'
import { rowsAsSeen } from '../run-edit'
import type { ViewedObject } from '../viewed-object'
import { ColumnHeader } from './ColumnHeader'
import { GeometryCell } from './GeometryCell'
import { shapeOf } from './object-source'
import { tableOperations } from './operations'
import { LAZY_TABLE_CLASS } from './source'
import { TableControls } from './TableControls'
import { useColumnDrag, useRowDrag } from './use-drags'
import { type OpenMenu, useMapLinks } from './use-map-links'
import { useRowSelection } from './use-row-selection'
import { useTable } from './use-table'
import { useTableEditor } from './use-table-editor'

type Props = { object: ViewedObject; onClassChange(cls: string): void }

/** Its items name columns and rows by number, so it goes with what the sheet showed when it was opened. */
type OpenedMenu = { x: number; y: number; items: ContextMenuItem[]; shown: SheetState; row: number; seen?: SeenRow }

export function DataFrameView({ object, onClassChange }: Props) {
  const grid = useRef<GridHandle>(null)
  const [menu, setMenu] = useState<OpenedMenu | null>(null)
  const [adding, setAdding] = useState(false)
  // Keeps the sheet's state and the row as they are at this moment, for isCurrent to compare
  // later. A menu that belongs to no row, such as a column's, leaves the row at -1. It reads sheet
  // and state, which are declared below, so it may only be called from events, after the render
  // has passed that point.
  const openMenu: OpenMenu = (event, items, row = -1) => {
    event.preventDefault()
    setMenu({ x: event.clientX, y: event.clientY, items, shown: state, row, seen: sheet.seenRow(row) })
  }

  const [sheet, state] = useTable(object)
  // The menu stays valid only while the sheet hasn't been outdated since, the columns have the
  // same names and the row still shows what it did. Otherwise "Delete Row" could hit another row
  // than the one that was clicked.
  const isCurrent = ({ shown, row, seen }: OpenedMenu) =>
    shown.timesOutdated === state.timesOutdated &&
    sameNames(shown.columns, state.columns) &&
    sheet.stillShows(row, seen)
  // Setting state during rendering makes React render again before it draws the outdated menu. The
  // check for null is what ends the repetition.
  if (menu && !isCurrent(menu)) setMenu(null)

  const operations = tableOperations(object, sheet)
  const selection = useRowSelection(object, state.totalRows, grid)
  const map = useMapLinks(object, sheet, grid, openMenu)
  const { editor, prompt } = useTableEditor(object, sheet, operations, selection)
  const columnDrag = useColumnDrag(operations.moveColumn)
  const rowDrag = useRowDrag(grid, sheet, operations.moveRow)

  // A table becomes an sf object with its first geometry column, and stops being one with its last.
  const [currentClass] = state.classes
  // As an effect event this reads the latest object and callback without being a dependency, so
  // the effect below runs on a change of class and not whenever the parent passes a new callback.
  const renameTab = useEffectEvent((cls: string) => cls !== object.cls && onClassChange(cls))
  useEffect(() => {
    if (currentClass) renameTab(currentClass)
  }, [currentClass])

  // The single delete acts on the clicked row and the other on the selection, whether or not the
  // clicked row is part of it. With rows 2 and 3 selected, a menu on row 7 offers "Delete Row" for
  // 7 and "Delete Rows (2)" for 2 and 3.
  function openRowMenu(event: MouseEvent, row: number) {
    const { rows } = selection
    const items = [
      ...(map.hasLayer ? [{ label: 'Zoom to this row', onClick: () => map.zoomToRows([row]) }] : []),
      { label: 'Delete Row', onClick: () => operations.handleDeleteRow(row) },
      ...(rows.length > 0
        ? [{ label: `Delete Rows (${rows.length})`, onClick: () => operations.handleDeleteRows(rows) }]
        : []),
    ]
    // Passing the row lets the menu close once that row shows something else.
    openMenu(event, items, row)
  }

  const gestures: RowGestures = {
    selection: selection.rowSet,
    selecting: selection.selecting,
    dragged: rowDrag.from,
    onClick: selection.handleRowClick,
    // Between two selected rows there is no one place to drop a row.
    onNumberPress: selection.filtered ? null : rowDrag.startRowReorder,
    onNumberMenu: openRowMenu,
    geometryCell: (row, column, held) => (
      <GeometryCell object={object} row={row} held={held} column={column} map={map} />
    ),
  }

  /** Selected rows that are others by now make the sheet reload itself, and end the selection. */
  async function reload() {
    // Without a selection there is nothing to compare, so the sheet is refreshed straight away.
    // With one, the refresh here happens only if the rows are confirmed as seen.
    const { rows } = selection
    if (rows.length === 0 || (await rowsAsSeen(sheet, rows))) await sheet.refresh()
  }

  const isLazy = object.cls === LAZY_TABLE_CLASS
  return (
    <ViewFrame
      name={object.name}
      facts={[isLazy ? 'database tbl (lazy)' : object.cls, `${state.totalRows} x ${state.columns.length}`]}
      mark={isLazy && <Database className="size-3.5 text-muted" />}
      controls={<TableControls object={object} columns={state.columns} selection={selection} map={map} />}
      state={state}
      onReload={reload}
    >
      <Grid
        ref={grid}
        sheet={sheet}
        shown={selection.shown}
        editor={editor}
        gestures={gestures}
        dropGap={rowDrag.gap}
        onAddColumn={() => setAdding(true)}
        header={(column) => (
          <ColumnHeader
            // A moved column keeps its place when R's answer renumbers it.
            key={`${column.position} ${column.name}`}
            column={column}
            sheet={sheet}
            drag={columnDrag}
            operations={operations}
            openMenu={openMenu}
          />
        )}
      />
      {menu && <ContextMenu x={menu.x} y={menu.y} items={menu.items} onClose={() => setMenu(null)} />}
      {prompt && (
        <ConfirmDialog title="Add New Row?" confirmLabel="Yes" cancelLabel="No" {...prompt}>
          You've reached the end of the table. Add a new empty row?
        </ConfirmDialog>
      )}
      {adding && (
        <AddColumnDialog
          mode="dataframe"
          table={shapeOf(object, state)}
          onConfirm={operations.handleAddColumn}
          onClose={() => setAdding(false)}
        />
      )}
    </ViewFrame>
  )
}

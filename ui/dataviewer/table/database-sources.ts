/*
 * Provides the two table sources for data that lives in a database. A project dataset is read in
 * pages and changed through server routes, which address rows by key and columns by name, so
 * positions in the sheet are translated first. Changes the routes don't offer are refused with a
 * message. Any other lazy table can only be previewed, and its source refuses each change. Both
 * turn cells into text and report success as a boolean, which tells the caller whether to keep
 * what the grid already shows.
 */
import { isNumberColumn, NA_TYPE, PLAIN_TYPES } from '@/core/column-types'
import { rClient } from '@/core/r/client'
import { rStr } from '@/core/r/code'
import type { DatabaseCell, DatasetChunk, DatasetRef, ServerResponse } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { useSessionStore } from '@/core/stores/session'
import { isMissingValue } from '@/core/tables/cell-code'
import { layersOfDataset, useSpatialStore } from '@/layers/spatial-store'
import { CHUNK_SIZE } from '../grid/geometry'
import type { Page, ReadPage, Sheet } from '../grid/sheet'
import { pathOf, refuse, type ViewedObject } from '../viewed-object'
import type { TableSource } from './source'

const IN_DATABASE = { classes: ['tbl_dbi'], sfColumn: null }
const DEFAULT_KEY_COLUMN = '_tvik_rowid'
/** The most rows read at once only to learn their keys. */
const KEY_PAGE = 20_000

const cellText = (cell: DatabaseCell) => (cell === null ? 'NA' : String(cell))

/** The key column is not shown: its value travels with each row. */
function datasetPage({ columns, rows, totalRows, pkColumn, storedAt }: DatasetChunk): Page {
  // If no column has the key's name this is -1: then no column is hidden and each row's key comes
  // out as null.
  const keyIndex = columns.findIndex(({ name }) => name === (pkColumn ?? DEFAULT_KEY_COLUMN))
  const isShown = (_: unknown, index: number) => index !== keyIndex
  const keyOf = (cells: DatabaseCell[]) => {
    // The fallback to NaN matters because Number(null) is 0, which would pass for a real key.
    const key = Number(cells[keyIndex] ?? Number.NaN)
    return Number.isFinite(key) ? key : null
  }
  // With columns _tvik_rowid and name, the row [7, 'a'] becomes cells ['a'] with key 7. Columns
  // and cells pass through the same filter, so their indexes keep matching.
  return {
    ...IN_DATABASE,
    columns: columns.filter(isShown),
    totalRows,
    storedAt,
    rows: rows.map((cells) => ({ cells: cells.filter(isShown).map(cellText), key: keyOf(cells) })),
  }
}

/** The keys of ascending rows, read from the database where the sheet doesn't hold them; or why they can't be had. */
async function keysOf(rows: readonly number[], sheet: Sheet, read: ReadPage): Promise<number[] | { error: string }> {
  const keys: number[] = []
  let page: { offset: number; rows: Page['rows'] } = { offset: 0, rows: [] }
  // Each read starts at the first row not yet known and reaches to the last wanted row within
  // KEY_PAGE. For rows 5, 100 and 30000, none of them held, it reads 96 rows from 5, finds row 100
  // at index 95 of that page, then reads one row at 30000. Descending rows would break this, since
  // the last match could lie before the start.
  for (const row of rows) {
    let held = sheet.row(row) ?? page.rows[row - page.offset]
    if (!held) {
      const last = rows.findLast((other) => other < row + KEY_PAGE) ?? row
      const reply = await read(row, last - row + 1)
      if ('error' in reply) return reply
      page = { offset: row, rows: reply.rows }
      held = reply.rows[0]
    }
    // The loose comparison catches both a row that didn't arrive and a key of null, while a key of
    // 0 passes. One missing key fails the whole request before anything is deleted.
    if (held?.key == null) return { error: `Cannot delete row ${row + 1}: missing rowid (try refreshing)` }
    keys.push(held.key)
  }
  return keys
}

/** A table of a project database, changed in place through the dataset routes. */
export function datasetSource(current: DatasetRef, sheet: Sheet): TableSource {
  const { columns, storedAt } = sheet.state
  // Changes carry the storedAt that came with the sheet's rows, while reads use the reference as
  // it was given.
  const dataset = { ...current, storedAt }
  const nameOf = (column: number) => columns[column]?.name ?? ''
  const noRoute = (what: string) => refuse(`Cannot ${what} in a database table. Load it into R to do that.`)

  // The common end of each change: an error goes to the console, a success redraws the map layers
  // of the dataset.
  function report(reply: ServerResponse): boolean {
    if (!reply.success) consoleError(reply.error)
    else redrawLayers(dataset)
    return reply.success
  }

  const read: ReadPage = async (offset, limit) => {
    const reply = await rClient.datasetPreview(current, { offset, limit })
    return reply.success ? datasetPage(reply) : reply
  }

  async function deleteRows(rows: readonly number[]) {
    const keys = await keysOf(rows, sheet, read)
    return 'error' in keys ? refuse(keys.error) : report(await rClient.datasetDeleteRows(dataset, keys))
  }

  return {
    read,
    async writeCell({ row, column, text }) {
      const key = sheet.row(row)?.key
      if (key == null) return refuse(`Cannot edit row ${row + 1}: missing rowid (try refreshing)`)
      const type = columns[column]?.type ?? ''
      // Missing comes first, so such text is stored as null and never parsed as a number. In a
      // number column '12.5' becomes 12.5, while 'abc' becomes NaN and is refused below instead of
      // being sent.
      const value = isMissingValue(type, text) ? null : isNumberColumn(type) ? Number(text) : text
      if (typeof value === 'number' && !Number.isFinite(value)) {
        return refuse(`Cannot put the text ${rStr(text)} into the number column ${rStr(nameOf(column))}`)
      }
      return report(await rClient.datasetUpdateCell(dataset, key, nameOf(column), value))
    },
    renameColumn: (column, name) => rClient.datasetRenameColumn(dataset, nameOf(column), name).then(report),
    deleteColumn: (column) => rClient.datasetDeleteColumn(dataset, nameOf(column)).then(report),
    async addColumn({ name, type, formula }) {
      const plainType = PLAIN_TYPES.find((plain) => plain === type)
      // Without a formula the column is filled with the missing value of its plain type. A
      // geometry type isn't among the plain types, so it finds no value and is refused.
      const values = formula ?? (plainType && NA_TYPE[plainType])
      if (!values) return noRoute('add an empty geometry column')
      const reply = await rClient.datasetAddColumn(dataset, name, values)
      // Only a formula that the database didn't compute itself deserves the note; an empty column
      // gets none.
      if (reply.success && formula !== null && !reply.used_pushdown) {
        const note = `[Tvik] Computed '${name}' in R then wrote back to database.\n`
        useSessionStore.getState().addConsoleEntry('output', note)
      }
      return report(reply)
    },
    changeType: () => noRoute('change the type of a column'),
    reorderColumns: () => noRoute('move columns'),
    appendRow: () => noRoute('add rows'),
    moveRow: () => noRoute('move rows'),
    deleteRow: (row) => deleteRows([row]),
    deleteRows,
  }
}

/**
 * A new cache version for each layer drawn from this dataset makes its tiles count as outdated.
 */
function redrawLayers(dataset: DatasetRef) {
  for (const { id } of layersOfDataset(dataset)) useSpatialStore.getState().bumpTileCacheVersion(id)
}

/** Any other lazy table is a query: its first rows can be shown, and R code written for data frames would wreck it. */
export function lazyTableSource(object: ViewedObject, { state }: Sheet): TableSource {
  // collect() gives no layer.
  const remedy = state.sfColumn
    ? 'Load the layer to the environment and make the change there.'
    : 'Use collect() to load it into R.'
  const readOnly = () => refuse(`Cannot change ${object.name}: it is a lazy database table. ${remedy}`)
  return {
    async read(offset, limit) {
      // Each read fetches the preview from its start and cuts the page out of it, so an offset
      // past its end gives an empty page.
      const reply = await rClient.dbPreviewTbl(pathOf(object), CHUNK_SIZE)
      if (!reply.success) return reply
      const rows = reply.rows.slice(offset, offset + limit).map((cells) => ({ cells: cells.map(cellText), key: null }))
      const { columns, sfColumn } = reply
      // The total is the number of previewed rows, not the size of the table. The sfColumn has to
      // follow the spread, or the null in IN_DATABASE would replace it.
      return { ...IN_DATABASE, columns, sfColumn, totalRows: reply.rows.length, rows }
    },
    writeCell: readOnly,
    renameColumn: readOnly,
    deleteColumn: readOnly,
    changeType: readOnly,
    reorderColumns: readOnly,
    addColumn: readOnly,
    appendRow: readOnly,
    moveRow: readOnly,
    deleteRow: readOnly,
    deleteRows: readOnly,
  }
}

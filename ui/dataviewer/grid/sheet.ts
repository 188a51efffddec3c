import { createStore } from 'zustand'
import { type Column, isNumberColumn } from '@/core/column-types'
import { CHUNK_SIZE, chunkOf, estimateColWidth, MIN_COL_WIDTH, moveItem } from './geometry'
import { type SeenRow, sameRow } from './seen'

/** `key` names the row in a database. It lives with the cells, so that the two can never drift apart. */
export type Row = { cells: readonly string[]; key: number | null }

/** What a source says about its object with every page. */
export type Outline = {
  columns: readonly Column[]
  totalRows: number
  classes: readonly string[]
  sfColumn: string | null
  /** Of a database table, whose keys name other rows once it has been stored anew. */
  storedAt?: string
}

export type Page = Outline & { rows: readonly Row[] }

/** Resolves to R's message when R has no rows to give, and rejects when the request itself fails. */
export type ReadPage = (offset: number, limit: number) => Promise<Page | { error: string }>

export type SheetState = Outline & {
  chunks: ReadonlyMap<number, readonly Row[]>
  /** Display position to column index. */
  colOrder: readonly number[]
  /** By column index. */
  colWidths: readonly number[]
  loading: boolean
  /** R is deleting or moving rows. Until it has, a position in the grid may mean another row in R. */
  shifting: boolean
  /** How often the object was found to be another than the one shown. */
  timesOutdated: number
  failure: { reason: string | null } | null
}

type ReloadOptions = {
  /** For when rows have moved: a stale row would take the edit meant for its neighbour. */
  dropRows?: boolean
  keepWidths?: boolean
}

export type CellChange = { row: number; column: number; text: string }

/** R answers one request at a time: more than this would queue up behind a dragged scroll bar. */
const MAX_REQUESTS = 2

export const rowAt = (chunks: SheetState['chunks'], row: number) => chunks.get(chunkOf(row))?.[row % CHUNK_SIZE]

export const sameNames = (a: readonly Column[], b: readonly Column[]) =>
  a.length === b.length && a.every(({ name }, i) => name === b[i]?.name)

/** Chunks by what became of their request. */
const newLoad = () => ({ requested: new Set<number>(), answered: new Set<number>(), failed: new Set<number>() })

export type WidthRule = (column: Column, samples: readonly string[]) => number

/** What a view holds of its object: the columns with their widths, and the rows, read in chunks as they are wanted. */
export class Sheet {
  readonly store = createStore<SheetState>(() => ({
    columns: [],
    totalRows: 0,
    classes: [],
    sfColumn: null,
    chunks: new Map(),
    colOrder: [],
    colWidths: [],
    loading: true,
    shifting: false,
    timesOutdated: 0,
    failure: null,
  }))

  /** The requests since the last reload. A reply to an earlier one is ignored. */
  private load = newLoad()
  private wanted: readonly number[] = []
  /** How many of the columns keep their width when the next page arrives. */
  private sizedColumns = 0
  private readonly resized = new Set<number>()
  private readonly lastEdit = new Map<string, object>()

  constructor(
    readonly read: ReadPage,
    private readonly estimate: WidthRule = ({ name }, samples) => estimateColWidth(name, samples),
  ) {}

  get state() {
    return this.store.getState()
  }

  row(index: number) {
    return rowAt(this.state.chunks, index)
  }

  seenRow(row: number): SeenRow | undefined {
    return this.row(row)?.cells.map((text, column) => (this.lastEdit.has(`${row}:${column}`) ? null : text))
  }

  /** Whether what a reload has brought to that place is still the row that was seen there. */
  stillShows(row: number, seen: SeenRow | undefined): boolean {
    const now = this.row(row)
    return !seen || !now || sameRow(seen, [now])
  }

  /** Whether a held row has that text in the column. */
  holds(column: number, text: string): boolean {
    return [...this.state.chunks.values()].some((rows) => rows.some(({ cells }) => cells[column] === text))
  }

  /** Names the chunks under the viewport, in place of those named before. */
  want(chunks: readonly number[]) {
    this.wanted = chunks
    this.load.failed.clear()
    this.fetchWanted()
  }

  async refresh({ dropRows = false, keepWidths = false }: ReloadOptions = {}) {
    const load = newLoad()
    this.load = load
    if (!keepWidths) this.sizedColumns = 0
    const inSight = [...this.state.chunks].filter(([chunk]) => !dropRows && this.wanted.includes(chunk))
    this.store.setState({ loading: true, failure: null, chunks: new Map(inSight) })

    // Widths are estimated from the first rows.
    const first = this.fetchChunk(keepWidths ? (this.wanted[0] ?? 0) : 0)
    this.fetchWanted()
    const failure = await first
    if (this.load === load) this.store.setState({ loading: false, failure })
  }

  /** The object is no longer what is shown. */
  outdate() {
    this.store.setState({ timesOutdated: this.state.timesOutdated + 1 })
    void this.refresh({ dropRows: true, keepWidths: true })
  }

  /** Keeps the rows out of reach while `change` deletes or moves some, and then reads them anew. */
  async shiftRows(change: Promise<boolean>): Promise<boolean> {
    this.store.setState({ shifting: true })
    const changed = await change
    void this.refresh({ dropRows: changed })
    this.store.setState({ shifting: false })
    return changed
  }

  private fetchWanted() {
    const { requested, answered, failed } = this.load
    const missing = this.wanted.filter((chunk) => ![requested, answered, failed].some((chunks) => chunks.has(chunk)))
    for (const chunk of missing) if (requested.size < MAX_REQUESTS) void this.fetchChunk(chunk)
  }

  private async fetchChunk(chunk: number): Promise<SheetState['failure']> {
    const { load } = this
    load.requested.add(chunk)
    const reply = await this.read(chunk * CHUNK_SIZE, CHUNK_SIZE).catch(() => null)
    if (this.load !== load) return null
    load.requested.delete(chunk)

    // A failed request is made again when the viewport next asks; a refusal stands until the next reload.
    if (reply === null) load.failed.add(chunk)
    else if ('error' in reply) load.answered.add(chunk)
    else this.accept(chunk, reply)
    this.fetchWanted()

    if (reply === null) return { reason: null }
    return 'error' in reply ? { reason: reply.error } : null
  }

  private accept(chunk: number, { rows, ...outline }: Page) {
    const held = this.state
    const sameColumns = sameNames(held.columns, outline.columns)
    const { storedAt = outline.storedAt } = held
    const isOverwritten = outline.storedAt !== undefined && outline.storedAt !== storedAt
    // When the object has changed its shape, the other chunks describe something that is gone.
    const sameShape = !isOverwritten && sameColumns && held.totalRows === outline.totalRows
    if (!sameShape) this.load.answered.clear()
    this.load.answered.add(chunk)

    const sized = sameColumns ? this.sizedColumns : 0
    this.sizedColumns = outline.columns.length
    if (sized === 0) this.resized.clear()
    const widthOf = (column: Column, index: number) => {
      const kept = index < sized ? (held.colWidths[index] ?? 0) : 0
      // A number that is cut off reads as another number, so its column grows unless the user has sized it.
      if (kept > 0 && (!isNumberColumn(column.type) || this.resized.has(index))) return kept
      const samples = rows.map(({ cells }) => cells[index] ?? '')
      return Math.max(kept, this.estimate(column, samples))
    }
    this.store.setState({
      ...outline,
      timesOutdated: held.timesOutdated + Number(isOverwritten),
      chunks: new Map(sameShape ? held.chunks : []).set(chunk, rows),
      colOrder: sized > 0 ? held.colOrder : outline.columns.map((_, index) => index),
      colWidths: outline.columns.map(widthOf),
    })
  }

  /** Changes of rows that aren't held are skipped. */
  setCells(changes: readonly CellChange[]) {
    const chunks = new Map(this.state.chunks)
    for (const { row, column, text } of changes) {
      const rows = chunks.get(chunkOf(row))
      const held = rowAt(chunks, row)
      if (!rows || !held || column >= held.cells.length) continue
      chunks.set(chunkOf(row), rows.with(row % CHUNK_SIZE, { ...held, cells: held.cells.with(column, text) }))
    }
    this.store.setState({ chunks })
  }

  /** Shows the text while `write` runs, and then what R has made of it, which need not be what was typed. */
  async handleCellEdit({ row, column, text }: CellChange, write: () => Promise<boolean>) {
    const { load } = this
    const cell = `${row}:${column}`
    const edit = {}
    const isLatest = () => this.lastEdit.get(cell) === edit

    const previous = this.row(row)?.cells[column] ?? 'NA'
    const written = write()
    this.lastEdit.set(cell, edit)
    this.setCells([{ row, column, text: text || 'NA' }])
    if (!(await written) && isLatest() && this.load === load) this.setCells([{ row, column, text: previous }])

    const page = await this.read(row, 1).catch(() => null)
    if (!isLatest()) return
    this.lastEdit.delete(cell)
    if (page === null || 'error' in page) return
    const { columns } = this.state
    const stored = page.rows[0]?.cells[column]
    // A value of another type changes the whole column.
    if (!sameNames(columns, page.columns) || columns[column]?.type !== page.columns[column]?.type) {
      await this.refresh({ keepWidths: true })
    } else if (stored !== undefined) this.setCells([{ row, column, text: stored }])
  }

  setWidth(column: number, width: number) {
    this.resized.add(column)
    const { colWidths } = this.state
    this.store.setState({ colWidths: colWidths.map((old, i) => (i === column ? Math.max(MIN_COL_WIDTH, width) : old)) })
  }

  /** Between display positions. */
  moveColumn(from: number, to: number) {
    this.store.setState({ colOrder: moveItem(this.state.colOrder, from, to) })
  }

  /** Shows the type at once; the function returned takes it back. */
  previewType(column: number, type: string): () => void {
    const before = this.state.columns
    const columns = before.map((old, i) => (i === column ? { ...old, type } : old))
    this.store.setState({ columns })
    return () => {
      if (this.state.columns === columns) this.store.setState({ columns: before })
    }
  }

  /** Shows a new column of NAs at once; the function returned takes it out again. */
  previewColumn(column: Column): () => void {
    const count = this.state.columns.length
    const columns = [...this.state.columns, column]
    this.store.setState(({ colOrder, colWidths }) => ({
      columns,
      colOrder: [...colOrder, count],
      colWidths: [...colWidths, this.estimate(column, [])],
      chunks: this.mapCells((cells) => [...cells, 'NA']),
    }))
    return () => {
      if (this.state.columns !== columns) return
      this.store.setState(({ colOrder, colWidths }) => ({
        columns: columns.slice(0, count),
        colOrder: colOrder.filter((index) => index !== count),
        colWidths: colWidths.slice(0, count),
        chunks: this.mapCells((cells) => cells.slice(0, count)),
      }))
    }
  }

  private mapCells(change: (cells: Row['cells']) => Row['cells']): SheetState['chunks'] {
    const changeRow = (row: Row) => ({ ...row, cells: change(row.cells) })
    return new Map([...this.state.chunks].map(([chunk, rows]) => [chunk, rows.map(changeRow)]))
  }
}

/**
 * A grid doesn't follow the console, and its code names rows by position: once the object has been sorted or filtered,
 * the line would change another row than the one on the screen. So every edit first compares what was seen with R.
 */
import { checkAssignable } from '@/core/r/code'
import { errorMessage } from '@/core/r/errors'
import { type Guarded, runPlainest } from '@/core/r/plainest'
import { inTurn } from '@/core/r/turns'
import { useSessionStore } from '@/core/stores/session'
import { useSelectionStore } from '@/layers/selection-store'
import { CHUNK_SIZE, chunkOf } from './grid/geometry'
import { type SeenRow, sameOutline, sameRow } from './grid/seen'
import type { Page, Sheet } from './grid/sheet'
import { refuse, type ViewedObject } from './viewed-object'

/**
 * What a change relies on besides the columns: ascending rows that it names, a name that no column may have. `reloads` is
 * false when the sheet goes on as it is.
 */
export type Premises = { rows?: readonly number[]; freeName?: string; reloads?: false }

type Seen = { row: number; cells: SeenRow }

const isExecuting = () => useSessionStore.getState().isExecuting

/** A read would time out behind a long evaluation, which may also be the one that sorts the object. */
function untilIdle(): Promise<void> {
  if (!isExecuting()) return Promise.resolve()
  return new Promise((resolve) => {
    const stop = useSessionStore.subscribe(() => {
      if (isExecuting()) return
      stop()
      resolve()
    })
  })
}

/** Rows that a reload has dropped can't be compared. Then a chunk that is held tells whether the object was sorted. */
function withWitnesses(sheet: Sheet, rows: readonly number[]): readonly number[] {
  const [witness] = sheet.state.chunks
  if (!witness || rows.every((row) => sheet.row(row))) return rows
  const [chunk, held] = witness
  return [...held.map((_, index) => chunk * CHUNK_SIZE + index), ...rows.filter((row) => chunkOf(row) !== chunk)]
}

/** Remembers what the sheet shows now; the function returned asks R whether that still holds. */
function remember(sheet: Sheet, { rows = [], freeName }: Premises): () => Promise<boolean> {
  const { state } = sheet
  const byChunk = new Map<number, Seen[]>()
  for (const row of withWitnesses(sheet, rows)) {
    // Of a row that isn't held nothing is known, but the last one must at least exist.
    const cells = sheet.seenRow(row) ?? (row === rows.at(-1) ? [] : null)
    if (cells) byChunk.set(chunkOf(row), [...(byChunk.get(chunkOf(row)) ?? []), { row, cells }])
  }
  const fits = (page: Page) => sameOutline(state, page) && page.columns.every(({ name }) => name !== freeName)

  async function chunkHolds(seen: readonly Seen[]): Promise<boolean> {
    const first = seen[0]?.row ?? 0
    const page = await sheet.read(first, (seen.at(-1)?.row ?? 0) - first + 1)
    if ('error' in page || !fits(page)) return false
    if (seen.every(({ row, cells }) => sameRow(cells, [page.rows[row - first]]))) return true
    // R gives a time as many decimals as its neighbours need, so it may read otherwise alone than in its chunk.
    const start = chunkOf(first) * CHUNK_SIZE
    const chunk = await sheet.read(start, CHUNK_SIZE)
    if ('error' in chunk) return false
    return seen.every(({ row, cells }) => sameRow(cells, [page.rows[row - first], chunk.rows[row - start]]))
  }

  return async function holds(): Promise<boolean> {
    await untilIdle()
    for (const seen of byChunk.size > 0 ? byChunk.values() : [[]]) if (!(await chunkHolds(seen))) return false
    return isExecuting() ? holds() : true
  }
}

/** For those who use selected rows elsewhere. A sheet that is found outdated is reloaded. */
export async function rowsAsSeen(sheet: Sheet, rows: readonly number[]): Promise<boolean> {
  // A sheet that has just been opened has shown nothing yet.
  if (sheet.state.chunks.size === 0 || (await remember(sheet, { rows })())) return true
  sheet.outdate()
  return false
}

/** Makes the change, after all earlier ones, if the object is still as the sheet shows it; else reloads the sheet. */
export async function ifAsSeen(
  object: ViewedObject,
  sheet: Sheet,
  premises: Premises,
  change: () => Promise<boolean>,
): Promise<boolean> {
  const holds = remember(sheet, premises)
  const { getSelection, clearSelection } = useSelectionStore.getState()
  // A reload would hide that other rows are at the selected places now.
  const selected = premises.reloads === false ? [] : getSelection(object.accessPath, object.envName)
  const selectionHolds = remember(sheet, { rows: selected })
  const { timesOutdated } = sheet.state
  let changed = false
  await inTurn(async () => {
    // What was typed ahead of a refusal was meant for the old rows too.
    const isVoid = sheet.state.timesOutdated !== timesOutdated
    if (isVoid || !(await holds())) {
      if (!isVoid) sheet.outdate()
      throw new Error(
        `${object.name} has changed in R since it was shown, so this edit was not made. Please repeat it.`,
      )
    }
    if (selected.length > 0 && !(await selectionHolds())) clearSelection(object.accessPath, object.envName)
    changed = await change()
  })
  return changed
}

/** Runs the code that `build` makes and tells whether R accepted it. A refusal of `build` goes to the console. */
export function runEdit(object: ViewedObject, sheet: Sheet, build: () => string | Guarded, premises: Premises = {}) {
  try {
    checkAssignable(object)
    const code = build()
    return ifAsSeen(object, sheet, premises, async () => (await runPlainest(code, { namesCall: false })).success)
  } catch (refusal) {
    return refuse(errorMessage(refusal))
  }
}

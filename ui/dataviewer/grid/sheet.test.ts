/*
 * Checks how a sheet asks for chunks, keeps or drops rows, and settles edits, with every reply
 * held back until a test releases it. Each test builds its own sheet, moves it with reloads,
 * wanted chunks or edits, and changes the array behind it to play R. Offsets of pending requests
 * show what was asked; cells and state show what came of the replies. Chunks are 500 rows long, so
 * chunk 3 starts at row 1500.
 */
import { expect, test } from 'vitest'
import { rowsAsSeen } from '../run-edit'
import { type Page, Sheet } from './sheet'

/** A sheet over a column of values whose requests are answered by hand, in any order. */
function setUp(length = 5000) {
  const object = { values: Array.from({ length }, (_, row) => `v${row}`), name: 'x', type: 'character' }
  const requests: { offset: number; answer(outcome?: 'refuse' | 'fail'): Promise<void> }[] = []
  const sheet = new Sheet(
    (offset, limit) =>
      new Promise((resolve, reject) => {
        // The rows are copied when the request is made, not when it is answered, so a late reply
        // carries the old values.
        const page: Page = {
          columns: [{ name: object.name, type: object.type }],
          rows: object.values.slice(offset, offset + limit).map((value) => ({ cells: [value], key: null })),
          totalRows: object.values.length,
          classes: [],
          sfColumn: null,
        }
        requests.push({
          offset,
          answer(outcome) {
            if (outcome === 'fail') reject(new Error('Network Error'))
            else resolve(outcome === 'refuse' ? { error: "object 'x' not found" } : page)
            // Waiting here lets the sheet take in the reply and queue its next request before the
            // test looks at the list.
            return settle()
          },
        })
      }),
  )
  const answerAll = async () => {
    // An answer may set off further requests, so the list is drained until it stays empty.
    while (requests.length > 0) await requests.shift()?.answer()
  }
  const load = (chunks: number[]) => {
    void sheet.refresh()
    sheet.want(chunks)
    return answerAll()
  }
  const asked = () => requests.map(({ offset }) => offset)
  return { object, sheet, requests, asked, answerAll, load, cell: (row: number) => sheet.row(row)?.cells[0] }
}

/**
 * An immediate runs only after the pending promise callbacks, including those they queue in turn.
 */
const settle = () => new Promise<void>((resolve) => setImmediate(resolve))

test('a dragged scroll bar queues no requests for the places it has passed', async () => {
  const { sheet, requests, asked, load } = setUp()
  await load([0])
  for (const chunk of [1, 1, 2, 3, 4, 5, 9]) sheet.want([chunk])
  // Two requests may be open at once, so chunks 3 to 9 only replace one another as the wanted one.
  expect(asked()).toEqual([500, 1000])
  await requests.shift()?.answer()
  expect(asked()).toEqual([1000, 4500])
})

test('a failed chunk is asked again when it is next wanted, a refused one is not', async () => {
  const { sheet, requests, asked, load } = setUp()
  await load([0])
  sheet.want([1, 2])
  await requests.shift()?.answer('fail')
  await requests.shift()?.answer('refuse')
  expect(asked()).toEqual([])
  sheet.want([1, 2])
  // Wanting chunks forgets failures but not answers: chunk 1 is asked again, chunk 2 counts as
  // answered.
  expect(asked()).toEqual([500])
  expect(sheet.state.failure).toBeNull()
})

test('a reload asks again for a chunk in sight that had failed', async () => {
  const { sheet, requests, asked, load } = setUp()
  await load([0])
  sheet.want([1])
  await requests.shift()?.answer('fail')
  void sheet.refresh()
  expect(asked()).toEqual([0, 500])
})

test.each([
  ['fail', null],
  ['refuse', "object 'x' not found"],
] as const)('a reload that meets "%s" shows the failure until one succeeds', async (outcome, reason) => {
  const { sheet, requests, load } = setUp()
  void sheet.refresh()
  await requests.shift()?.answer(outcome)
  expect(sheet.state).toMatchObject({ loading: false, failure: { reason } })
  await load([0])
  expect(sheet.state).toMatchObject({ loading: false, failure: null, totalRows: 5000 })
})

test('after rows have moved no old row is shown, not even from a late reply', async () => {
  const { object, sheet, requests, answerAll, load, cell } = setUp()
  await load([3])
  sheet.want([3, 4])
  // Chunk 3 is already held, so this is the request for chunk 4, made before the rows turn round.
  const late = requests.shift()
  object.values.reverse()
  void sheet.refresh({ dropRows: true })
  expect(cell(1500)).toBeUndefined()
  await answerAll()
  await late?.answer()
  // Reversed, row 1500 holds value 4999 - 1500 = 3499.
  expect([cell(1500), cell(2000)]).toEqual(['v3499', 'v2999'])
})

test('a chunk of an object that changed its shape replaces all others', async () => {
  const { object, sheet, answerAll, load, cell } = setUp()
  await load([0])
  object.values.shift()
  sheet.want([0, 1])
  // The reply for chunk 1 counts 4999 rows instead of 5000, which discards chunk 0 and has it
  // fetched again.
  await answerAll()
  expect([cell(499), cell(500)]).toEqual(['v500', 'v501'])
})

test('an edit shows what was typed, then what R stored', async () => {
  const { object, sheet, answerAll, load, cell } = setUp()
  await load([0])
  void sheet.handleCellEdit({ row: 1, column: 0, text: '5.5' }, async () => {
    object.values[1] = '5'
    return true
  })
  expect(cell(1)).toBe('5.5')
  // The read that follows the write must be queued first, or there would be nothing to answer.
  await settle()
  await answerAll()
  expect(cell(1)).toBe('5')
})

test('a refused edit is taken back, but not over a later one', async () => {
  const { sheet, answerAll, load, cell } = setUp()
  await load([0])
  for (const row of [1, 2]) void sheet.handleCellEdit({ row, column: 0, text: 'bad' }, async () => false)
  // This write never ends, so row 2 keeps its latest edit open while the earlier refusal comes in.
  void sheet.handleCellEdit({ row: 2, column: 0, text: 'later' }, () => new Promise(() => {}))
  await settle()
  expect([cell(1), cell(2)]).toEqual(['v1', 'later'])
  await answerAll()
  expect(cell(2)).toBe('later')
})

test('selected rows that a reload has dropped are void once the object was sorted', async () => {
  const { object, sheet, answerAll, load } = setUp()
  const hold = async (...rows: number[]) => {
    const answer = rowsAsSeen(sheet, rows)
    await settle()
    await answerAll()
    return answer
  }
  await load([1])
  // Rows 3000 and 4000 aren't held, so the rows of a held chunk are compared in their place.
  expect([await hold(3000, 4000), await hold(700, 4000)]).toEqual([true, true])
  object.values.reverse()
  expect(await hold(3000, 4000)).toBe(false)
})

import { countBelow } from '@/core/row-changes'

/** The rows that a grid lists: all of them, or some in ascending order. A place is a position in that list. */
export type ShownRows = {
  count: number
  rowAt(place: number): number
  /** For a row that isn't listed, the place of the next one that is. */
  placeOf(row: number): number
}

export const allRows = (count: number): ShownRows => ({ count, rowAt: (place) => place, placeOf: (row) => row })

export const onlyRows = (rows: readonly number[], totalRows: number): ShownRows => ({
  count: countBelow(rows, totalRows),
  rowAt: (place) => rows[place] ?? totalRows,
  placeOf: (row) => countBelow(rows, row),
})

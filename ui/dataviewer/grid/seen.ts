import { type Column, isNumberColumn } from '@/core/column-types'
import type { Outline, Row } from './sheet'

/** The cells of a row as the user saw them; null for one whose own edit is still on its way. */
export type SeenRow = readonly (string | null)[]

// Typing 5.5 turns an integer or logical column into a numeric one, and the next edit may be waiting already.
const holdsNumbers = (type: string) => isNumberColumn(type) || type === 'logical'
const sameKind = (a: Column, b: Column | undefined) =>
  a.name === b?.name && (a.type === b.type || (holdsNumbers(a.type) && holdsNumbers(b.type)))

/** Whether code written for `seen` does the same to `now`. Columns that were added at the end change nothing. */
export function sameOutline(seen: Outline, now: Outline): boolean {
  return (
    seen.sfColumn === now.sfColumn &&
    seen.classes.includes('data.table') === now.classes.includes('data.table') &&
    seen.columns.every((column, index) => sameKind(column, now.columns[index]))
  )
}

/** As a logical column shows it once it has become numeric. */
const asNumber = (text: string | undefined) => (text === 'TRUE' ? '1' : text === 'FALSE' ? '0' : text)

/** `readings` are that row as R gives it now; each cell must agree with one of them. */
export function sameRow(seen: SeenRow, readings: readonly (Row | undefined)[]): boolean {
  const agrees = (text: string | null, column: number) =>
    text === null || readings.some((row) => asNumber(row?.cells[column]) === asNumber(text))
  return readings.every(Boolean) && seen.every(agrees)
}

/** Reading parsed JSON whose shape nobody guarantees; `core/records.ts` does the rest. */
import { isJsonObject, type JsonObject } from '@/core/json-file'
import { elements, member } from '@/core/records'

/** Unlike the core's, it also takes a number, as which services often send their ids. */
export function textAt(value: unknown, ...path: string[]): string {
  const found = member(value, ...path)
  return typeof found === 'string' || typeof found === 'number' ? String(found) : ''
}

export function objectAt(value: unknown, ...path: string[]): JsonObject {
  const found = member(value, ...path)
  return isJsonObject(found) ? found : {}
}

/** The objects in the list at the end of the path. */
export function objectsAt(value: unknown, ...path: string[]): JsonObject[] {
  return elements(member(value, ...path)).filter(isJsonObject)
}

/** Any value as the user should see it. */
export const asText = (value: unknown): string => (typeof value === 'object' ? JSON.stringify(value) : String(value))

/** One column's values as texts, in the rows' order, without nulls and repeats. */
export function columnValues(rows: unknown[], field: string): string[] {
  const values = rows.map((row) => member(row, field)).filter((value) => value !== null && value !== undefined)
  return [...new Set(values.map(asText))]
}

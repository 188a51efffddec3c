/** Reading parsed JSON whose shape nobody guarantees; `member` and `elements` of the core do the rest. */
import { isJsonObject, type JsonObject } from '@/core/json-file'
import { elements, member } from '@/core/records'

/** The text or number at the end of the path, as text; "" for anything else. */
export function textAt(value: unknown, ...path: string[]): string {
  const found = member(value, ...path)
  return typeof found === 'string' || typeof found === 'number' ? String(found) : ''
}

export function numberAt(value: unknown, ...path: string[]): number | undefined {
  const found = member(value, ...path)
  return typeof found === 'number' ? found : undefined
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

import { isJsonObject } from './json-file'

/** The member of parsed JSON at the end of a path of names; undefined where the path breaks off. */
export function member(value: unknown, ...path: string[]): unknown {
  return path.reduce((inner, name) => (isJsonObject(inner) ? inner[name] : undefined), value)
}

/** The elements of a parsed list; anything else has none. */
export function elements(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

export const isText = (value: unknown): value is string => typeof value === 'string'

/** The text at the end of the path; "" for anything else. */
export function textAt(value: unknown, ...path: string[]): string {
  const found = member(value, ...path)
  return isText(found) ? found : ''
}

export function numberAt(value: unknown, ...path: string[]): number | undefined {
  const found = member(value, ...path)
  return typeof found === 'number' ? found : undefined
}

/** Attributes as the renderer gets them. It drops a whole layer over one name or one number that it can't pass on. */
import type { ExpressionSpecification } from 'maplibre-gl'

type Attributes = Record<string, unknown>

/** Its messages to its workers use these themselves. */
const RESERVED_NAMES = ['constructor', 'hasOwnProperty', '$name']

const drawnName = (column: string) => (RESERVED_NAMES.includes(column) ? `_tvik_${column}` : column)

/** Its tiles hold whole numbers in 64 bits, and -3.4e38 is a common mark for "no data". Such a number goes as text. */
const isHuge = (value: unknown) => typeof value === 'number' && Math.abs(value) > Number.MAX_SAFE_INTEGER

/** The same object when the renderer can take it as it is. */
export function drawnAttributes(attributes: Attributes): Attributes {
  const entries = Object.entries(attributes)
  if (!entries.some(([name, value]) => RESERVED_NAMES.includes(name) || isHuge(value))) return attributes
  return Object.fromEntries(entries.map(([name, value]) => [drawnName(name), isHuge(value) ? String(value) : value]))
}

export const columnValue = (column: string): ExpressionSpecification => ['get', drawnName(column)]

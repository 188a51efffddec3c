/** Typed values as the services' query languages want them. */
import { isDecimal } from '@/core/decimal'

export const sqlText = (value: string): string => `'${value.replaceAll("'", "''")}'`

export const sqlIdent = (name: string): string => `"${name.replaceAll('"', '""')}"`

/** The shortest decimal text of a typed number; nothing when it is no finite number. */
export function numberText(value: string): string | undefined {
  const text = value.trim()
  // Long identifiers have more digits than a double keeps.
  if (/^[+-]?\d+$/.test(text)) return String(BigInt(text))
  const isNumber = isDecimal(text) && Number.isFinite(Number(text))
  return isNumber ? String(Number(text)) : undefined
}

export const sqlNum = (value: string): string => numberText(value) ?? sqlText(value)

/** The day so many days after "YYYY-MM-DD"; nothing when the text is no such date. */
export function dayFrom(day: string, days: number): string | undefined {
  const other = new Date(Date.parse(`${day}T00:00:00Z`) + days * 86_400_000)
  return /^\d{4}-\d\d-\d\d(?=T)/.exec(other.toJSON() ?? '')?.[0]
}

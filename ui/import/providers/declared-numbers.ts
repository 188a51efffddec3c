/** Services that send numbers as texts, and say elsewhere which columns are numeric. */
import { rStrings } from '@/core/r/calls'
import { fieldKind, type ResourceField } from '../web/query'

/** By the resource's address. `buildCode` may ask nothing, so its metadata are kept for it. */
const numericColumns = new Map<string, string[]>()

export function rememberNumbers(address: string, fields: ResourceField[]): void {
  const numeric = fields.filter(({ type }) => fieldKind(type) === 'numeric' || type === 'percent')
  numericColumns.set(
    address,
    numeric.map(({ id }) => id),
  )
}

/** R code for one table of the records in `.pages`. */
export function boundPages(address: string): string {
  const numeric = numericColumns.get(address) ?? []
  return `tervik_bind_pages(.pages${numeric.length > 0 ? `, numeric = ${rStrings(numeric)}` : ''})`
}

import type { FileFilter } from '../platform'

const takesAll = (filter: FileFilter) => filter.extensions.includes('*')

export function matchesFilter(name: string, filter: FileFilter | undefined): boolean {
  if (!filter || takesAll(filter)) return true
  return filter.extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))
}

/** Adds the filter's extension to a name without one. Another extension stays where the dialog allows all files. */
export function withExtension(name: string, filters: FileFilter[], filterIndex: number): string {
  const filter = filters[filterIndex]
  if (!filter || matchesFilter(name, filter)) return name
  const hasOwnExtension = /\.[a-z][a-z\d]*$/i.test(name)
  return hasOwnExtension && filters.some(takesAll) ? name : `${name}.${filter.extensions[0]}`
}

/*
 * Derives what the panel shows from the package data: tree rows from the libraries, and
 * suggestions from a list of candidates. The functions leave their arguments unchanged, so callers
 * can memoize the results.
 */
import type { CranPackage, PackageInfo, PackageLibrary } from '@/core/r/protocol'
import type { TreeRow } from '../tree-keys'

/** The row of a library itself has no `info`. */
export type PackageRow = TreeRow & { libPath: string; info?: PackageInfo }

const MAX_SUGGESTIONS = 8
const collator = new Intl.Collator()

/** A library with nothing to show has no row. */
export function packageRows(libraries: PackageLibrary[], searchQuery: string, collapsedPaths: ReadonlySet<string>) {
  const query = searchQuery.toLowerCase()
  return libraries.flatMap(({ path: libPath, packages }): PackageRow[] => {
    // The key joins path and name, since one package can be in several libraries. An empty query
    // matches every name.
    const rows = packages
      .filter(({ name }) => name.toLowerCase().includes(query))
      .map((info) => ({ key: `${libPath}\n${info.name}`, level: 2, label: info.name, libPath, info }))
    if (rows.length === 0) return []
    const expanded = !collapsedPaths.has(libPath)
    // A collapsed library keeps its own row as long as some package matches.
    return [{ key: libPath, level: 1, label: libPath, expanded, libPath }, ...(expanded ? rows : [])]
  })
}

/** The candidates whose names hold the text, those that begin with it first. */
export function filterSuggestions(text: string, candidates: readonly CranPackage[], chosen: readonly string[]) {
  const query = text.toLowerCase()
  if (query === '') return []
  // Equal ranks subtract to 0, and the collator then decides. Sorting must come before the cut to
  // eight, or a late prefix match could be lost.
  const rank = (name: string) => (name.toLowerCase().startsWith(query) ? 0 : 1)
  return candidates
    .filter(({ name }) => name.toLowerCase().includes(query) && !chosen.includes(name))
    .sort((a, b) => rank(a.name) - rank(b.name) || collator.compare(a.name, b.name))
    .slice(0, MAX_SUGGESTIONS)
}

/**
 * A package in two libraries appears twice, with its version as the title.
 */
export function installedCandidates(libraries: PackageLibrary[]): CranPackage[] {
  return libraries
    .flatMap(({ packages }) => packages)
    .flatMap(({ name, version, isBase }) => (isBase ? [] : [{ name, title: version }]))
}

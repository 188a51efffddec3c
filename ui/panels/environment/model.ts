/** From the session's listing to the rows of the environment panel. Filter and search touch only these rows. */

import { GLOBAL_ENV, qualifiedPath, rName } from '@/core/r/code'
import type { EnvironmentEntry, EnvironmentListing, EnvironmentObject } from '@/core/r/protocol'
import { entryAddress, isServersObject } from '@/core/stores/environment'
import type { TreeRow } from '../tree-keys'

/** An object and the way to it. */
export type PlacedObject = {
  object: EnvironmentObject
  /** As the server resolves it: ".GlobalEnv", "package:stats", or a path such as `e$inner`. */
  envName: string
  /** The R expression that reaches the object inside that environment. */
  accessPath: string
  /** An element of a list has no binding of its own that could be removed, renamed or moved. */
  isElement: boolean
}

export type GroupRow = TreeRow & { kind: 'environment' | 'class'; count: number }
export type ObjectRow = TreeRow &
  PlacedObject & {
    kind: 'object'
    depth: number
    /** False in an entry of the search path that an earlier one of the same name hides. */
    isReachable: boolean
  }
export type EnvironmentRow = GroupRow | ObjectRow | (TreeRow & { kind: 'note' })

export type View = {
  searchQuery: string
  userFilterActive: boolean
  rdataLoadedNames: Record<string, string[]>
  systemNames: readonly string[]
  /** The keys of the rows that are folded the other way than they start. */
  flipped: ReadonlySet<string>
}

export const fullPath = ({ accessPath, envName }: PlacedObject) => qualifiedPath(accessPath, envName)

function bound(object: EnvironmentObject, envName: string): PlacedObject {
  return { object, envName, accessPath: rName(object.name), isElement: false }
}

function childrenOf(parent: PlacedObject): PlacedObject[] {
  const children = parent.object.children ?? []
  if (parent.object.isEnvironment) return children.map((child) => bound(child, fullPath(parent)))
  const seen = new Set<string>()
  return children.map((object, index) => {
    const position = `[[${index + 1}]]`
    // `$` finds only the first element of a name.
    const step = object.name === position || seen.has(object.name) ? position : `$${rName(object.name)}`
    seen.add(object.name)
    return { object, envName: parent.envName, accessPath: parent.accessPath + step, isElement: true }
  })
}

/** Whether the listing holds the object of this full path, shown or not. */
export function isListed(listing: EnvironmentListing, path: string): boolean {
  const leadsThere = (placed: PlacedObject): boolean =>
    path === fullPath(placed) || (path.startsWith(fullPath(placed)) && childrenOf(placed).some(leadsThere))
  return listing.some((entry) => entry.objects.some((object) => leadsThere(bound(object, entryAddress(entry)))))
}

type Parent = Pick<ObjectRow, 'key' | 'level' | 'depth' | 'isReachable'>

function objectRows(placed: PlacedObject, parent: Parent, view: View): EnvironmentRow[] {
  const { name, isEnvironment, isList } = placed.object
  const key = `${parent.key}\n${placed.accessPath}`
  const row: ObjectRow = {
    ...placed,
    kind: 'object',
    key,
    label: name,
    level: parent.level + 1,
    depth: parent.depth + 1,
    isReachable: parent.isReachable,
    expanded: isEnvironment || isList ? view.flipped.has(key) : undefined,
  }
  return row.expanded ? [row, ...childrenOf(placed).flatMap((child) => objectRows(child, row, view))] : [row]
}

function classRows(objects: EnvironmentObject[], envName: string, parent: Parent, view: View): EnvironmentRow[] {
  const rowsOf = (members: EnvironmentObject[], level: number) =>
    members.flatMap((object) => objectRows(bound(object, envName), { ...parent, level }, view))
  const classes = [...new Set(objects.map((object) => object.class))].sort((a, b) => a.localeCompare(b))
  if (classes.length === 1) return rowsOf(objects, 1)
  return classes.flatMap((label) => {
    const members = objects.filter((object) => object.class === label)
    const key = `${parent.key}\nclass ${label}`
    const expanded = !view.flipped.has(key)
    const header: GroupRow = { kind: 'class', key, label, level: 2, expanded, count: members.length }
    return expanded ? [header, ...rowsOf(members, 2)] : [header]
  })
}

/** Why the global environment shows nothing: what a data file brought is hidden. */
function emptyNote({ objects }: EnvironmentEntry, systemNames: ReadonlySet<string>): EnvironmentRow {
  const hidden = objects.filter((object) => !isServersObject(object, systemNames)).length
  const label = hidden === 0 ? 'Objects you create appear here.' : `${hidden} loaded, hidden by the filter.`
  return { kind: 'note', key: 'note', level: 2, label }
}

export function environmentRows(listing: EnvironmentListing, view: View): EnvironmentRow[] {
  const query = view.searchQuery.toLowerCase()
  const systemNames = new Set(view.systemNames)
  return listing.flatMap((entry, position) => {
    if (view.userFilterActive && entry.isSearchPath) return []
    const marked = new Set(view.userFilterActive ? view.rdataLoadedNames[entry.name] : [])
    const isHidden = (object: EnvironmentObject) =>
      marked.has(object.name) && (!systemNames.has(object.name) || isServersObject(object, systemNames))
    const objects = entry.objects.filter((object) => !isHidden(object) && object.name.toLowerCase().includes(query))
    if (query !== '' && objects.length === 0) return []

    const isGlobal = entry.name === GLOBAL_ENV
    const isReachable = listing.findIndex(({ name }) => name === entry.name) === position
    const key = isReachable ? entry.name : `${entry.name} ${position}`
    const expanded = isGlobal !== view.flipped.has(key)
    const header: GroupRow = { kind: 'environment', key, label: entry.name, level: 1, expanded, count: objects.length }
    if (!expanded) return [header]
    if (isGlobal && objects.length === 0) return [header, emptyNote(entry, systemNames)]
    return [header, ...classRows(objects, entryAddress(entry), { key, level: 1, depth: -1, isReachable }, view)]
  })
}

export type MoveTarget = { label: string; envName: string }

/** Where an object can go: not where it is, and an environment not into itself, where nothing would reach it. */
export function collectAllEnvNames(listing: EnvironmentListing, moved: PlacedObject): MoveTarget[] {
  const inside = (objects: EnvironmentObject[], envName: string): MoveTarget[] =>
    objects
      .filter((object) => object.isEnvironment)
      .flatMap((object) => {
        const path = fullPath(bound(object, envName))
        return path === fullPath(moved) ? [] : [{ label: path, envName: path }, ...inside(object.children ?? [], path)]
      })
  const targets = listing.flatMap((entry) => {
    const envName = entryAddress(entry)
    // The environments that a package holds are its machinery, and there are hundreds of them.
    return [{ label: entry.name, envName }, ...(entry.isSearchPath ? [] : inside(entry.objects, envName))]
  })
  const byName = new Map(targets.map((target) => [target.envName, target]))
  byName.delete(moved.envName)
  return [...byName.values()]
}

/*
 * Checks the panel's model on listings built by hand, with no R session. `object` and `entry` make
 * the listing, `environmentRows` turns it into rows, and the tests compare the rows' paths, keys
 * and labels, or the places an object can move to. `unfolded` opens every level first, since a
 * folded row yields no children.
 */
import { expect, test } from 'vitest'
import type { EnvironmentListing, EnvironmentObject } from '@/core/r/protocol'
import { collectAllEnvNames, environmentRows, fullPath, type View } from './model'

function object(name: string, cls = 'numeric', children?: EnvironmentObject[]): EnvironmentObject {
  // These flags decide whether a row can unfold and whether its children are bindings or list
  // elements.
  const kind = { isEnvironment: cls === 'environment', isList: cls === 'list' }
  return { name, class: cls, size: 0, length: null, dim: null, preview: '', ...kind, children }
}

const entry = (name: string, ...objects: EnvironmentObject[]) => ({
  name,
  isSearchPath: name.startsWith('package:'),
  objects,
})

/**
 * `served` is both loaded and a system name, `loaded` only loaded. The filter hides both in the
 * test of the note, which counts just the second.
 */
const VIEW: View = {
  searchQuery: '',
  userFilterActive: true,
  rdataLoadedNames: { '.GlobalEnv': ['served', 'loaded'] },
  systemNames: ['served'],
  flipped: new Set(),
}

/** The rows of all objects, with everything unfolded. */
function unfolded(listing: EnvironmentListing) {
  const flipped = new Set<string>()
  // Each pass can reveal new folded rows one level down. Only folded keys are added, so no row is
  // closed again and the loop ends.
  for (;;) {
    const rows = environmentRows(listing, { ...VIEW, userFilterActive: false, flipped })
    const folded = rows.filter(({ expanded }) => expanded === false)
    if (folded.length === 0) return rows.filter((row) => row.kind === 'object')
    for (const { key } of folded) flipped.add(key)
  }
}

test('every row has the path that reaches its object and no other', () => {
  // `b` comes twice, and `$b` would find only the first, so the second is reached as `[[3]]`.
  const elements = [object('b'), object('[[2]]'), object('b'), object('.2x', 'environment', [object('if')])]
  const listing = [entry('.GlobalEnv', object('my list', 'list', elements)), entry('package:datasets', object('iris'))]
  expect(unfolded(listing).map((row) => [fullPath(row), row.isElement])).toEqual([
    ['`my list`', false],
    ['`my list`$b', true],
    ['`my list`[[2]]', true],
    ['`my list`[[3]]', true],
    ['`my list`$`.2x`', true],
    ['`my list`$`.2x`$`if`', false],
    ['as.environment("package:datasets")$iris', false],
  ])
})

test('of two attached environments of one name, only the first can be reached', () => {
  // The second entry gets the key `df 1`, from its position, so folding one leaves the other as it
  // is.
  const rows = unfolded([entry('df', object('x')), entry('df', object('x'))])
  expect(rows.map(({ isReachable }) => isReachable)).toEqual([true, false])
  expect(new Set(rows.map(({ key }) => key)).size).toBe(2)
})

test('a global environment that only the filter empties says so', () => {
  const rows = environmentRows([entry('.GlobalEnv', object('served', 'function'), object('loaded'))], VIEW)
  expect(rows.map(({ label }) => label)).toEqual(['.GlobalEnv', '1 loaded, hidden by the filter.'])
})

test.each([
  ['e', ['e2', 'package:stats']],
  ['e$inner', ['.GlobalEnv', 'e2', 'package:stats']],
  ['e$inner$x', ['.GlobalEnv', 'e', 'e2', 'package:stats']],
  ['lst', ['e', 'e$inner', 'e2', 'package:stats']],
])('%s can be moved to %j', (path, targets) => {
  const e = object('e', 'environment', [object('inner', 'environment', [object('x')])])
  // `held` is never a target, because environments inside lists aren't searched; neither is
  // `cache`, which belongs to a package.
  const lst = object('lst', 'list', [object('held', 'environment')])
  const stats = entry('package:stats', object('cache', 'environment'))
  const listing = [entry('.GlobalEnv', e, object('e2', 'environment'), lst), stats]
  const moved = unfolded(listing).find((row) => fullPath(row) === path)
  expect(moved && collectAllEnvNames(listing, moved).map(({ envName }) => envName)).toEqual(targets)
})

/*
 * Checks the pure parts of the database panel: how store state becomes tree rows, how an object is
 * described and how the path of a new file is formed. One made-up workspace serves the row tests,
 * with files that are open, closed, recent or no database at all. No R process is needed, since
 * the state is passed in directly.
 */
import { expect, test } from 'vitest'
import type { DatabaseObject } from '@/core/r/protocol'
import { type DatabaseState, useDatabaseStore } from '@/core/stores/databases'
import { newDatabasePath } from './files'
import { databaseRows, describeObject } from './model'

const UNKNOWN = { geometry_type: null, crs: null, n_rows: null, size_bytes: null, notes: null, r_class: null }
const UNSTORED = { pk_column: null, geometry_column: null, bbox: null, spatial_format: null, has_spatial_index: null }
const stored = (name: string): DatabaseObject => ({ name, kind: 'sf', editable: null, ...UNKNOWN, ...UNSTORED })

/**
 * Gives a one-entry record keyed by path, so that several can be spread into openDbs. The path
 * doubles as the handle.
 */
const open = (filePath: string, ...names: string[]) => ({
  [filePath]: { filePath, handle: filePath, objects: names.map(stored), expanded: true },
})

const FILES = ['raw', 'city.Tvik', 'closed.Tvik', 'parks.csv', 'roads.csv', 'ROADS.TVIK']
/**
 * "/w/raw" is expanded but has no entries, which produces the "loading…" row expected below.
 */
const STATE: DatabaseState = {
  ...useDatabaseStore.getState(),
  workspaceFolder: '/w',
  recents: ['/w/city.Tvik'],
  folderEntries: { '/w': FILES.map((name) => ({ name, path: `/w/${name}`, isDirectory: name === 'raw' })) },
  expandedFolders: { '/w/raw': true },
  openDbs: { ...open('/w/city.Tvik', 'parks', 'roads'), ...open('/w/ROADS.TVIK', 'bridges') },
}

test('the search keeps folders, and finds a workspace file, but no recent one, by its objects', () => {
  // The spaces and the capital show that the query is trimmed and matched without case.
  // "city.Tvik" stays for its object "roads", while "ROADS.TVIK" matches by its own name and shows
  // "(empty)" because "bridges" does not match.
  const labels = databaseRows({ ...STATE, searchQuery: ' Road ' }).map(({ label }) => label)
  expect(labels.join()).toBe('Recent,Workspace,raw,loading…,city.Tvik,roads,roads.csv,ROADS.TVIK,(empty)')
})

test('a file that stands in both lists has rows of its own in each', () => {
  // "city.Tvik" is both recent and in the workspace, so keys made from the path alone would repeat
  // and the set would be smaller than the list.
  const keys = databaseRows(STATE).map(({ key }) => key)
  expect(new Set(keys).size).toBe(keys.length)
})

test('an object is described by what is known of it', () => {
  const layer = { ...stored('a'), geometry_type: 'POINT', crs: 'EPSG:4326', n_rows: 120 }
  expect(describeObject(layer)).toBe('sf · POINT · EPSG:4326 · 120 rows')
  // A count of zero is left out, just like an unknown one.
  expect(describeObject({ ...stored('a'), n_rows: 0 })).toBe('sf')
})

test.each([
  ['/w', ' demo.TVIK ', '/w/demo.Tvik'],
  ['/', 'a.b', '/a.b.Tvik'],
  ['C:\\w', 'demo', 'C:\\w\\demo.Tvik'],
])('in %s, "%s" is created as %s', (folder, name, path) => expect(newDatabasePath(folder, name)).toBe(path))

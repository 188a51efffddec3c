/*
 * Runs the server store against a desktop bridge whose files live in a map. One test follows an
 * added server into the file, the other the ways an address is refused. Stores are kept per
 * provider id for the whole module, so each test uses an id of its own.
 */
import { expect, test, vi } from 'vitest'
import { getServerStore } from './servers'

const files = new Map<string, string>()
vi.stubGlobal('desktopBridge', {
  app: { getDataPath: async () => 'data' },
  file: { read: async (path: string) => files.get(path), write: (path: string, text: string) => files.set(path, text) },
})

const BUILTIN = { id: 'first', label: 'First', baseUrl: 'https://first.example/api' }

test('a server added before the file was read joins the stored ones', async () => {
  const stored = { id: 'custom-1', label: 'Old', baseUrl: 'http://old.example' }
  // Only the first entry may be loaded: the others are marked as built in, null, or lack a label
  // and an address.
  const entries = [stored, { ...BUILTIN, builtin: true }, null, { id: 'custom-2' }]
  files.set('data/api-servers-a.json', JSON.stringify({ servers: entries }))
  const store = getServerStore('a', [BUILTIN])
  const added = await store.getState().addServer(' ', ' new.example/api// ')
  expect(added).toMatchObject({ label: 'new.example/api', baseUrl: 'https://new.example/api' })
  store.getState().removeServer(BUILTIN.id)
  expect(store.getState().servers.map(({ label }) => label)).toEqual(['First', 'Old', 'new.example/api'])
  // addServer doesn't wait for the write, so the file has to be polled.
  await expect.poll(() => files.get('data/api-servers-a.json')).toBe(JSON.stringify({ servers: [stored, added] }))
})

// The first two are refused before the check runs. The third differs in case from the built-in
// address, so it counts as new and meets the check's own error.
test.each([
  [' / ', 'Enter a server URL.'],
  ['first.example/api/', 'That server is already in the list.'],
  ['FIRST.example/api', 'No answer'],
])('"%s" is refused', async (url, reason) => {
  const store = getServerStore('b', [BUILTIN])
  await expect(store.getState().addServer('', url, () => Promise.reject(new Error('No answer')))).rejects.toThrow(
    reason,
  )
  expect(store.getState().servers).toHaveLength(1)
})

/*
 * Checks how the key store loads, saves and moves keys, with a fake desktop bridge in place of the
 * disk and the secret storage. Each test gets its own copy of the store from setUp and then mixes
 * typing with init, since the outcome depends on which of them comes first.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => vi.restoreAllMocks())

/** A fresh key store over a secret storage whose earlier writes take longer than its later ones. */
async function setUp(secrets: Record<string, string> | null, plainText: string) {
  const disk = { plainText }
  let delay = 20
  async function change(write: (stored: Record<string, string>) => void) {
    // Successive writes wait 15, 10, 5 and then 0 ms. Started together, "abc" would land before
    // "a" and be overwritten by it, so the final value shows whether the writes are queued.
    delay = Math.max(0, delay - 5)
    await new Promise((resolve) => setTimeout(resolve, delay))
    if (!secrets) throw new Error('No secret storage')
    write(secrets)
  }
  // The store module keeps its keys, write queue and load promise between imports, so the import
  // below must come after this reset to start from nothing.
  vi.resetModules()
  vi.stubGlobal('desktopBridge', {
    app: { getDataPath: async () => '/data' },
    file: {
      read: async () => disk.plainText,
      write: async (_path: string, text: string) => Object.assign(disk, { plainText: text }),
    },
    secrets: {
      // A copy, so writes made during the load don't change a listing that has already been read.
      readAll: async () => (secrets ? { ...secrets } : Promise.reject(new Error('No secret storage'))),
      set: (id: string, value: string) => change((stored) => Object.assign(stored, { [id]: value })),
      clear: (id: string) => change((stored) => delete stored[id]),
    },
  })
  return { disk, store: (await import('./api-keys')).useApiKeysStore }
}

test('keys move out of the plain file, and what is typed during the load wins', async () => {
  const secrets = { mapbox: 'stored', noaa: 'stored' }
  const { store, disk } = await setUp(secrets, '{"mapbox":"plain","fred":"plain","census":"plain"}')
  const loading = store.getState().init()
  for (const typed of ['a', 'ab', 'abc']) store.getState().setKey('census', typed)
  // The empty value clears the stored entry, yet stays in the record as '' and so wins over the
  // "stored" that the load brings.
  store.getState().setKey('noaa', '')
  await loading

  expect(store.getState().keys).toEqual({ mapbox: 'stored', fred: 'plain', census: 'abc', noaa: '' })
  expect(secrets).toEqual({ mapbox: 'stored', fred: 'plain', census: 'abc' })
  expect(disk.plainText).toBe('{}')
})

test('without a secret storage the plain file is used and left as it is', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { store, disk } = await setUp(null, '{"fred":"plain"}')
  store.getState().setKey('noaa', 'typed')
  await store.getState().init()

  expect(store.getState().keys).toEqual({ fred: 'plain', noaa: 'typed' })
  // Saving fred failed, and the plain file is emptied only when every moved key was stored.
  expect(disk.plainText).toBe('{"fred":"plain"}')
  expect(warn).toHaveBeenCalledWith('[ApiKeys] Failed to save:', expect.any(Error))
})

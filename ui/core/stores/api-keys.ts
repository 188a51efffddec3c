import { create } from 'zustand'
import { createJsonFileStore } from '../json-file'
import { createQueue } from '../queue'

type Keys = Record<string, string>

/** Earlier versions kept the keys in this plain file; it is read only to move them out of it. */
const plainFile = createJsonFileStore('api-keys.json', 'ApiKeys')

const enqueue = createQueue()

/** Stores one value after every earlier one, and tells whether that worked. An empty value clears the entry. */
function persist(id: string, value: string): Promise<boolean> {
  return enqueue(async () => {
    try {
      await (value ? desktopBridge.secrets.set(id, value) : desktopBridge.secrets.clear(id))
      return true
    } catch (error) {
      console.warn('[ApiKeys] Failed to save:', error)
      useApiKeysStore.setState({ isMemoryOnly: true })
      return false
    }
  })
}

async function loadKeys(): Promise<Keys> {
  const stored = await desktopBridge.secrets.readAll().catch((): Keys => ({}))
  const plain = Object.entries(await plainFile.read()).filter((e): e is [string, string] => typeof e[1] === 'string')
  // What the user typed meanwhile is already on its way and must not be overwritten by an old value.
  const typed = useApiKeysStore.getState().keys
  const missing = plain.filter(([id]) => !(id in stored || id in typed))
  const moved = await Promise.all(missing.map(([id, value]) => persist(id, value)))
  if (plain.length > 0 && moved.every(Boolean)) await plainFile.write({})
  return { ...stored, ...Object.fromEntries(missing) }
}

type ApiKeysState = {
  /** Keys, server addresses and the like of outside services, by id. They live in the system's secret storage. */
  keys: Keys
  initialized: boolean
  /** The secret storage refused a value, which therefore ends with the window. */
  isMemoryOnly: boolean
  init: () => Promise<void>
  setKey: (id: string, value: string) => void
  getKey: (id: string) => string
}

let loading: Promise<void> | undefined

export const useApiKeysStore = create<ApiKeysState>((set, get) => ({
  keys: {},
  initialized: false,
  isMemoryOnly: false,
  init: () => {
    loading ??= loadKeys().then((loaded) => set((s) => ({ keys: { ...loaded, ...s.keys }, initialized: true })))
    return loading
  },
  setKey: (id, value) => {
    set((s) => ({ keys: { ...s.keys, [id]: value } }))
    void persist(id, value)
  },
  getKey: (id) => get().keys[id] ?? '',
}))

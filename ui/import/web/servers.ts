/** Each provider's servers: its built-in ones, then the user's, which are kept in a file of their own. */
import { createStore, type StoreApi } from 'zustand'
import { createJsonFileStore } from '@/core/json-file'
import { elements, isText, member } from '@/core/records'
import type { ApiServer } from './contract'

/**
 * The list starts with the built-in servers alone; `initialized` turns true once the user's own
 * have been read from the file and appended.
 */
export type ServerState = {
  servers: ApiServer[]
  initialized: boolean
  init(): Promise<void>
  /** `check` gets the normal form of the address and refuses it by throwing. */
  addServer(name: string, url: string, check?: (baseUrl: string) => Promise<unknown>): Promise<ApiServer>
  removeServer(id: string): void
}

function normalizeServerUrl(url: string): string {
  const address = url.trim().replace(/\/+$/, '')
  return address === '' || /^https?:\/\//i.test(address) ? address : `https://${address}`
}

/**
 * Entries of the file are unchecked JSON, so each must prove its shape. One that claims to be
 * built in is dropped, since those come from the code and could not be removed.
 */
const isUserServer = (entry: unknown): entry is ApiServer =>
  ['id', 'label', 'baseUrl'].every((key) => isText(member(entry, key))) && !member(entry, 'builtin')

function createServerStore(providerId: string, builtins: readonly ApiServer[]): StoreApi<ServerState> {
  const file = createJsonFileStore(`api-servers-${providerId}.json`, `API Servers (${providerId})`)
  let loading: Promise<void> | undefined

  return createStore<ServerState>((set, get) => {
    // The one way to the file, which is rewritten whole: the list passed in must hold every server
    // that is to survive. The state changes at once, and the write is not awaited.
    const save = (servers: ApiServer[]) => {
      set({ servers })
      void file.write({ servers: servers.filter(({ builtin }) => !builtin) })
    }
    return {
      servers: builtins.map((server) => ({ ...server, builtin: true })),
      initialized: false,
      init() {
        // All callers share one promise; a second read would append the stored servers twice.
        loading ??= file.read().then(({ servers }) => {
          set({ servers: [...get().servers, ...elements(servers).filter(isUserServer)], initialized: true })
        })
        return loading
      },
      async addServer(name, url, check) {
        // Or the file would be written without the servers that it still has to give.
        await get().init()
        const baseUrl = normalizeServerUrl(url)
        if (baseUrl === '') throw new Error('Enter a server URL.')
        // Listed addresses are normalized too, since built-in and stored ones may end in a slash.
        if (get().servers.some((server) => normalizeServerUrl(server.baseUrl) === baseUrl)) {
          throw new Error('That server is already in the list.')
        }
        await check?.(baseUrl)
        const label = name.trim() || baseUrl.replace(/^https?:\/\//, '')
        const server = { id: `custom-${Date.now()}`, label, baseUrl }
        // The list is read afresh here, because it may have changed while the check was awaited.
        save([...get().servers, server])
        return server
      },
      removeServer(id) {
        // Built-in servers stay even when the id matches. If nothing was removed, as for any id
        // before the file is read, the file is left alone.
        const kept = get().servers.filter((server) => server.id !== id || server.builtin)
        if (kept.length < get().servers.length) save(kept)
      },
    }
  })
}

const stores = new Map<string, StoreApi<ServerState>>()

/**
 * The built-in servers count only on the first call for a provider; later calls get the same
 * store, whatever they pass.
 */
export function getServerStore(providerId: string, builtins: readonly ApiServer[]): StoreApi<ServerState> {
  const store = stores.get(providerId) ?? createServerStore(providerId, builtins)
  stores.set(providerId, store)
  return store
}

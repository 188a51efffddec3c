import { rClient } from '@/core/r/client'
import type { DatabaseBinding } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { useDatabaseStore } from '@/core/stores/databases'

/** The open project databases, each with the variables that are bound to its objects. */
export async function collectDatabases(): Promise<DatabaseBinding[]> {
  const open = Object.keys(useDatabaseStore.getState().openDbs)
  const reply = await rClient.dbProxies()
  if (!reply.success && open.length > 0) consoleError(`The variables bound to databases were not saved: ${reply.error}`)
  const proxies = reply.success ? reply.proxies : []
  const files = new Set([...proxies.flatMap(({ filePath }) => filePath || []), ...open])
  return [...files].map((filePath) => ({
    filePath,
    proxies: proxies.filter((proxy) => proxy.filePath === filePath).map(({ varName, name }) => ({ varName, name })),
  }))
}

/** Opens the databases and binds their variables again. False when the request as a whole failed. */
export async function reconnectDatabases(databases: DatabaseBinding[]): Promise<boolean> {
  if (databases.length === 0) return true
  const reply = await rClient.dbReconnect(databases)
  if (!reply.success) {
    consoleError(`Database reconnect failed: ${reply.error}`)
    return false
  }
  for (const [filePath, handle] of Object.entries(reply.handles)) {
    const listing = await rClient.dbListObjects(handle)
    const objects = listing.success ? listing.objects : []
    useDatabaseStore.getState().setOpenDb({ filePath, handle, objects, expanded: true })
  }
  if (reply.errors.length > 0) consoleError(`Database reconnect: ${reply.errors.join('; ')}`)
  return true
}

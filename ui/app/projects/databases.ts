import { folderOf } from '@/core/paths'
import { rClient } from '@/core/r/client'
import type { DatabaseBinding } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { isText } from '@/core/records'
import { useDatabaseStore } from '@/core/stores/databases'

/**
 * The open project databases, each with the variables that are bound to its objects, and those that couldn't be opened
 * with the variables that wait for them.
 */
export async function collectDatabases(projectPath: string): Promise<DatabaseBinding[]> {
  const open = Object.keys(useDatabaseStore.getState().openDbs)
  const reply = await rClient.dbProxies()
  if (!reply.success && open.length > 0) consoleError(`The variables bound to databases were not saved: ${reply.error}`)
  const proxies = reply.success ? reply.proxies : []
  const files = new Set([...proxies.flatMap(({ filePath }) => filePath || []), ...open])
  const folder = folderOf(projectPath)
  return [...files].map((filePath) => {
    const bound = proxies.filter((proxy) => proxy.filePath === filePath)
    return {
      filePath,
      inProject: filePath.startsWith(folder) ? filePath.slice(folder.length) : bound[0]?.inProject,
      proxies: bound.map(({ varName, name }) => ({ varName, name })),
    }
  })
}

/** A copied project works on the databases that were copied with it, also while the originals are still there. */
export function locateDatabases(databases: DatabaseBinding[], projectPath: string): Promise<DatabaseBinding[]> {
  const folder = folderOf(projectPath)
  return Promise.all(
    databases.map(async (database) => {
      if (!isText(database.inProject)) return database
      // The project may come from a system with the other separator.
      const filePath = folder + database.inProject.replace(/[/\\]/g, folder.slice(-1))
      return (await desktopBridge.fs.fileStat(filePath)).exists ? { ...database, filePath } : database
    }),
  )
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

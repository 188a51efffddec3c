import { rClient } from '@/core/r/client'
import { GLOBAL_ENV } from '@/core/r/code'
import { consoleError } from '@/core/r/run'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { logToConsole } from '../routed'

/**
 * Handles die with their R process: opens every file again, and drops one that no longer opens. The variables that were
 * connected to a file held nothing but that link, so they come back too, and with them what map layers and tabs show.
 * They are known from the listing of the dead session, which must not have been refreshed yet.
 */
export async function reopenDatabases(): Promise<void> {
  const { openDbs, setOpenDb, removeOpenDb } = useDatabaseStore.getState()
  const variables = useEnvironmentStore.getState().environments.find(({ name }) => name === GLOBAL_ENV)?.objects ?? []
  const successors = new Map<string, string>()

  for (const { filePath, handle } of Object.values(openDbs)) {
    const reply = await rClient.dbOpen(filePath)
    const database = useDatabaseStore.getState().openDbs[filePath]
    if (!reply.success) {
      removeOpenDb(filePath)
      consoleError(`Could not reopen ${filePath}: ${reply.error}`)
    } else if (database) {
      setOpenDb({ ...database, handle: reply.handle, objects: reply.objects })
      successors.set(handle, reply.handle)
    }
  }

  for (const { name, tvikProxy } of variables) {
    const handle = tvikProxy && successors.get(tvikProxy.handle)
    if (!handle) continue
    const reply = await rClient.dbConnectObject(handle, tvikProxy.name, name, 'connect')
    if (reply.success) logToConsole(reply.code)
    else consoleError(`Could not connect ${name} again: ${reply.error}`)
  }
}

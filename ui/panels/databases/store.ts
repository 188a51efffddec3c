import { create } from 'zustand'
import { rClient } from '@/core/r/client'
import type { DatabaseObject } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'

export type OpenDatabase = { filePath: string; handle: string; objects: DatabaseObject[]; expanded: boolean }

type DatabaseStore = {
  isOpen: boolean
  /** A data file that the load-data dialog is asked to open. */
  requestedLoadFile: string | null
  /** By file path. */
  openDbs: Record<string, OpenDatabase>

  toggleOpen(): void
  setRequestedLoadFile(path: string | null): void
  setOpenDb(database: OpenDatabase): void
  removeOpenDb(filePath: string): void
}

export const useDatabaseStore = create<DatabaseStore>((set) => ({
  isOpen: false,
  requestedLoadFile: null,
  openDbs: {},

  toggleOpen: () => set(({ isOpen }) => ({ isOpen: !isOpen })),
  setRequestedLoadFile: (requestedLoadFile) => set({ requestedLoadFile }),
  setOpenDb: (database) => set(({ openDbs }) => ({ openDbs: { ...openDbs, [database.filePath]: database } })),
  removeOpenDb: (filePath) => set(({ openDbs: { [filePath]: _closed, ...openDbs } }) => ({ openDbs })),
}))

/** Handles die with their R process: opens every file again, and drops one that no longer opens. */
export async function reopenDatabases(): Promise<void> {
  const { openDbs, setOpenDb, removeOpenDb } = useDatabaseStore.getState()
  for (const database of Object.values(openDbs)) {
    const reply = await rClient.dbOpen(database.filePath)
    if (reply.success) {
      setOpenDb({ ...database, handle: reply.handle, objects: reply.objects })
    } else {
      removeOpenDb(database.filePath)
      consoleError(`Could not reopen ${database.filePath}: ${reply.error}`)
    }
  }
}

/*
 * Asks for a folder path and hands it, trimmed, to R as a new library path. PackageDialog runs
 * validate first, then send, and closes once the reply reports success.
 */
import { useState } from 'react'
import { rClient } from '@/core/r/client'
import { settled } from '@/core/r/run'
import { usePackagesStore } from '@/core/stores/packages'
import { type DialogProps, PackageDialog, PathField } from './PackageDialog'

export function AddLibraryDialog(props: DialogProps) {
  const [path, setPath] = useState('')

  async function send() {
    const reply = await settled(rClient.addLibraryPath(path.trim()))
    // The path is cleared only on success, so one that failed stays in the field to be corrected.
    if (reply.success) {
      setPath('')
      // Not awaited, so the dialog can close before the new list arrives.
      void usePackagesStore.getState().refreshPackages()
    }
    return reply
  }

  return (
    <PackageDialog
      {...props}
      title="Add Library Path"
      action="Add Library"
      busyAction="Adding..."
      failed="Failed to add library path."
      errorScope={path}
      validate={() => (path.trim() === '' ? 'Enter a folder path.' : null)}
      send={send}
    >
      <PathField
        label="Path"
        placeholder="/home/user/myRlibs"
        value={path}
        onChange={setPath}
        browse={() => desktopBridge.dialog.openDirectory()}
      />
      <p className="text-muted">Folder will be created if it doesn't exist. Changes persist to ~/.Rprofile.</p>
    </PackageDialog>
  )
}

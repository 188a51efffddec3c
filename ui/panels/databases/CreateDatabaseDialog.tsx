/*
 * Asks for a name and a folder, has R create the database file there, and passes its path to the
 * parent. The folder starts as the workspace folder and can be changed through the desktop's
 * directory picker. A failed creation leaves the dialog open with the error shown, so the input is
 * kept for another try.
 */
import { Database, FolderOpen } from 'lucide-react'
import { useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { rClient } from '@/core/r/client'
import { useDatabaseStore } from '@/core/stores/databases'
import { SubmitButton } from '../parts'
import { newDatabasePath } from './files'

type CreateDatabaseDialogProps = { onCreated(filePath: string): void; onCancel(): void }

export function CreateDatabaseDialog({ onCreated, onCancel }: CreateDatabaseDialogProps) {
  const [name, setName] = useState('')
  // Read once for the initial state, without subscribing: a later change of the workspace folder
  // leaves the choice made here alone.
  const [folder, setFolder] = useState(useDatabaseStore.getState().workspaceFolder)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function browse() {
    const chosen = await desktopBridge.dialog.openDirectory('Select Save Folder')
    // A picker that gives no path keeps the folder chosen before.
    if (chosen) setFolder(chosen)
  }

  async function create() {
    if (!folder) return
    // The typed name may have spaces around it or its own ending: "/w" and " demo.TVIK " give
    // "/w/demo.Tvik".
    const filePath = newDatabasePath(folder, name)
    setBusy(true)
    setError(null)
    const reply = await rClient.dbCreate(filePath)
    if (reply.success) {
      // Must finish before onCreated, because the panel's handler reads the recents again at once
      // and could otherwise miss the new file.
      await rClient.dbRecentsAdd(filePath)
      onCreated(filePath)
    } else setError(reply.error || 'Failed to create database')
    setBusy(false)
  }

  return (
    <Modal
      title={
        <>
          <Database className="text-accent" /> Create Database (.Tvik)
        </>
      }
      className="w-115"
      bodyClassName="grid gap-3"
      onClose={onCancel}
      onSubmit={create}
      footer={
        <>
          <CancelButton onClick={onCancel} />
          <SubmitButton busy={busy} disabled={!folder || name.trim() === ''}>
            Create
          </SubmitButton>
        </>
      }
    >
      <Field label="Database name" stacked>
        <Input autoFocus placeholder="my_project" value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field label="Save location" stacked>
        <Input readOnly placeholder="(no folder chosen)" value={folder ?? ''} />
        <Button variant="outline" size="sm" onClick={browse}>
          <FolderOpen className="size-3.5" /> Browse…
        </Button>
      </Field>
      <p className="text-muted">A new DuckDB-backed .Tvik file will be created in this folder.</p>
      <ErrorLine>{error}</ErrorLine>
    </Modal>
  )
}

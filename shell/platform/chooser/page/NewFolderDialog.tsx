/*
 * Asks for a name and has the shell create a folder of that name inside the parent. On success the
 * new folder is handed to onCreated and the dialog closes; on failure it stays open with the
 * message and the typed name, so the user can correct it.
 */
import { useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { errorMessage } from '../../../error-message'
import { ask } from './requests'

type NewFolderDialogProps = { parent: string; onCreated(path: string): Promise<void>; onClose(): void }

export function NewFolderDialog({ parent, onCreated, onClose }: NewFolderDialogProps) {
  const [name, setName] = useState('')
  const [error, setError] = useState('')

  async function create() {
    try {
      // The order matters: onClose is reached only once the folder exists and onCreated has
      // finished with it.
      await onCreated(await ask('createFolder', parent, name))
      onClose()
    } catch (failure) {
      setError(errorMessage(failure))
    }
  }

  return (
    <Modal
      title="New Folder"
      onClose={onClose}
      onSubmit={create}
      bodyClassName="grid gap-2"
      footer={
        <>
          <CancelButton onClick={onClose} />
          <Button type="submit" size="sm" disabled={!name.trim()}>
            Create
          </Button>
        </>
      }
    >
      <Field label="Folder name">
        <Input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <ErrorLine>{error}</ErrorLine>
    </Modal>
  )
}

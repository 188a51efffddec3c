/*
 * Asks what to do when an object is saved under a name the database already holds. The user can
 * overwrite it, save under another name or cancel. Both ways of saving go through the conflict's
 * own saveAs and differ only in the name they pass.
 */
import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { SubmitButton } from '../parts'
import { type SaveConflict, suggestUniqueName } from './save-object'

export function SaveConflictDialog({ conflict, onClose }: { conflict: SaveConflict; onClose(): void }) {
  const { objectName, databaseName, existingNames } = conflict
  // The initializer function runs on the first render only, so the suggestion does not overwrite
  // what is typed later.
  const [text, setText] = useState(() => suggestUniqueName(objectName, existingNames))
  const newName = text.trim()
  // Compared after trimming and with case: if "roads" exists, "roads " is taken but "Roads" is
  // not.
  const isTaken = existingNames.includes(newName)

  // The dialog closes without waiting for the result, so nothing about the save is reported here.
  // Overwriting passes the original name unchanged.
  function saveAs(name: string) {
    onClose()
    void conflict.saveAs(name)
  }

  return (
    <Modal
      title={
        <>
          <TriangleAlert className="text-warning" /> Object already exists
        </>
      }
      onClose={onClose}
      onSubmit={() => saveAs(newName)}
      bodyClassName="grid gap-3"
      footer={
        <>
          <CancelButton onClick={onClose} />
          <Button variant="destructive" size="sm" onClick={() => saveAs(objectName)}>
            Overwrite
          </Button>
          <SubmitButton disabled={newName === '' || isTaken}>Save as new</SubmitButton>
        </>
      }
    >
      <p className="wrap-anywhere text-sm text-soft">
        <code className="text-fg">{objectName}</code> already exists in <code className="text-fg">{databaseName}</code>.
      </p>
      <Field label="Save under a different name" stacked>
        <Input autoFocus aria-invalid={isTaken} value={text} onChange={(event) => setText(event.target.value)} />
      </Field>
      <ErrorLine>{isTaken && 'This name is also taken.'}</ErrorLine>
    </Modal>
  )
}

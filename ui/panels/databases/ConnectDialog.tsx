/*
 * Prompts for the R variable that an object of an open database file is bound to. The typed name
 * is checked against the environment store as it changes, which turns the button to "Replace" and
 * shows a warning when something would be lost. Submitting hands the trimmed name to
 * handleConnectObject, whose answer is a problem text or null. Null closes the prompt, while a
 * problem keeps it open for another try.
 */
import { Database, TriangleAlert } from 'lucide-react'
import { useRef, useState } from 'react'
import { CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { SubmitButton } from '../parts'
import { type ConnectMode, handleConnectObject, type StoredObject, wouldReplace } from './actions'

const TEXTS = {
  connect: { title: 'Connect to dataset', action: 'Connect' },
  load: { title: 'Load to environment', action: 'Load' },
}

type ConnectDialogProps = { object: StoredObject; mode: ConnectMode; onClose(): void }

/** Asks for the variable that gets a stored object, as a link to it or as a copy. */
export function ConnectDialog({ object, mode, onClose }: ConnectDialogProps) {
  const [connectVar, setConnectVar] = useState(object.name)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const input = useRef<HTMLInputElement>(null)
  // A field that is empty or holds only spaces falls back to the object's own name, so the check
  // and the request work on the same non-empty text.
  const varName = connectVar.trim() || object.name
  const isTaken = useEnvironmentStore(({ environments }) => wouldReplace(environments, object, varName))
  // R announces the new variable before it answers.
  const replaces = isTaken && !busy

  async function submit() {
    setBusy(true)
    const problem = await handleConnectObject(object, varName, mode)
    // The panel tells of it, too: the prompt may have been closed while R worked.
    if (problem !== null) useDatabaseStore.getState().setError(problem)
    // The ref is null once the prompt is unmounted. Without this return, a prompt closed during
    // the wait would still call onClose, which could shut another question opened since.
    if (!input.current) return
    setBusy(false)
    // A null problem also clears the message of an earlier failed try.
    setError(problem)
    if (problem === null) onClose()
  }

  return (
    <Modal
      title={
        <>
          <Database className="text-accent" />
          <span className="truncate">{`${TEXTS[mode].title}: "${object.name}"`}</span>
        </>
      }
      bodyClassName="grid gap-3"
      onClose={onClose}
      onSubmit={submit}
      footer={
        <>
          <CancelButton onClick={onClose} />
          <SubmitButton busy={busy}>{replaces ? 'Replace' : TEXTS[mode].action}</SubmitButton>
        </>
      }
    >
      <Field label="R variable name" stacked>
        <Input
          ref={input}
          autoFocus
          className="font-mono"
          value={connectVar}
          onChange={(e) => setConnectVar(e.target.value)}
        />
      </Field>
      {replaces && (
        <p role="status" className="flex items-start gap-2 text-xs">
          <TriangleAlert className="shrink-0 text-warning" />
          <span className="wrap-anywhere">{`A variable "${varName}" already exists and will be replaced.`}</span>
        </p>
      )}
      <ErrorLine>{error}</ErrorLine>
    </Modal>
  )
}

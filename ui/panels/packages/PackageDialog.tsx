/** The frame and the fields that the three package dialogs share. */
import { FolderOpen } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input, Select } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import type { PackageLibrary, ServerResponse } from '@/core/r/protocol'
import { SubmitButton } from '../parts'

/** The dialogs stay mounted while closed, so that their fields keep what was typed. */
export type DialogProps = { open: boolean; onClose(): void }

type PackageDialogProps = DialogProps & {
  title: string
  action: string
  busyAction: string
  disabled?: boolean
  /** The error goes when this changes: it was about the fields as they were. */
  errorScope: string
  /** What is wrong with the fields; null when nothing is. */
  validate(): string | null
  send(): Promise<ServerResponse>
  /** For a failure that brings no message. */
  failed: string
  /** Before `onClose`, when the user gave up. */
  onCancel?(): void
  children: ReactNode
}

export function PackageDialog(props: PackageDialogProps) {
  const { open, title, action, busyAction, disabled, errorScope, children } = props
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<{ scope: string; text: string } | null>(null)
  if (error && error.scope !== errorScope) setError(null)

  function handleClose() {
    if (busy) return
    setError(null)
    props.onCancel?.()
    props.onClose()
  }

  async function handleConfirm() {
    const problem = props.validate()
    if (problem) return setError({ scope: errorScope, text: problem })
    setError(null)
    setBusy(true)
    const reply = await props.send()
    setBusy(false)
    if (reply.success) props.onClose()
    else setError({ scope: errorScope, text: reply.error || props.failed })
  }

  return (
    <Modal
      open={open}
      title={title}
      className="w-105"
      // Suggestions hang over the footer.
      bodyClassName="overflow-visible"
      onClose={handleClose}
      onSubmit={handleConfirm}
      footer={
        <>
          <CancelButton disabled={busy} onClick={handleClose} />
          <SubmitButton busy={busy} disabled={disabled}>
            {busy ? busyAction : action}
          </SubmitButton>
        </>
      }
    >
      <fieldset disabled={busy} className="flex min-w-0 flex-col gap-3">
        {children}
        <ErrorLine>{error?.text}</ErrorLine>
      </fieldset>
    </Modal>
  )
}

type TextProps = { value: string; onChange(value: string): void }

export function LibrarySelect({ libraries, value, onChange }: TextProps & { libraries: PackageLibrary[] }) {
  return (
    <Field label="Library" stacked>
      <Select value={value} onChange={(event) => onChange(event.target.value)}>
        <option value="">Default (.libPaths()[1])</option>
        {libraries.map(({ path }) => (
          <option key={path} value={path}>
            {path}
          </option>
        ))}
      </Select>
    </Field>
  )
}

type PathFieldProps = TextProps & { label: string; placeholder: string; browse(): Promise<string | null> }

export function PathField({ label, placeholder, browse, value, onChange }: PathFieldProps) {
  async function handleBrowse() {
    const path = await browse()
    if (path) onChange(path)
  }
  return (
    <Field label={label} stacked>
      <Input
        data-autofocus
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      <Button variant="outline" size="sm" onClick={handleBrowse}>
        <FolderOpen className="size-3.5" /> Browse
      </Button>
    </Field>
  )
}

import { Button, CancelButton } from '@/core/components/Button'
import { Modal } from '@/core/components/Modal'
import { choose, useUnsavedDialog } from './unsaved-prompt'

export function UnsavedChangesDialog() {
  const { open, projectName } = useUnsavedDialog()
  return (
    <Modal
      open={open}
      title="Unsaved changes"
      onClose={() => choose('cancel')}
      onSubmit={() => choose('save')}
      className="w-124"
      footer={
        <>
          <CancelButton onClick={() => choose('cancel')} />
          <Button variant="outline" size="sm" onClick={() => choose('discard')}>
            Don't Save
          </Button>
          <Button type="submit" size="sm" autoFocus>
            Save
          </Button>
        </>
      }
    >
      <p className="wrap-anywhere text-sm text-soft">
        <strong className="font-semibold text-fg">{projectName}</strong> has unsaved changes to the R environment and
        workspace. Save them before continuing?
      </p>
      <p className="mt-2 text-muted">Your open scripts and scratch tabs are always kept regardless of this choice.</p>
    </Modal>
  )
}

/*
 * Asks what to do with unsaved changes, with the store deciding when it is open and what it is
 * about. It saves nothing itself: each way out passes 'save', 'discard' or 'cancel' to choose.
 */
import { Button, CancelButton } from '@/core/components/Button'
import { Modal } from '@/core/components/Modal'
import { choose, useUnsavedDialog } from '@/core/stores/unsaved-dialog'

/**
 * Keyed by the store's subject. The project note relies on keepCodeTabs, which quitInTurn runs
 * after 'discard' as well as after 'save'.
 */
const TEXTS = {
  project: {
    question: 'has unsaved changes to the R environment and workspace. Save them before continuing?',
    note: 'Your open scripts and scratch tabs are always kept regardless of this choice.',
  },
  tab: {
    question: 'has unsaved changes. Save them before closing it?',
    note: "Text that you don't save is lost.",
  },
}

/**
 * Save has no click handler: it submits, and onSubmit makes the choice. Closing the dialog counts
 * as 'cancel'.
 */
export function UnsavedChangesDialog() {
  const { open, subject, name } = useUnsavedDialog()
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
        <strong className="font-semibold text-fg">{name}</strong> {TEXTS[subject].question}
      </p>
      <p className="mt-2 text-muted">{TEXTS[subject].note}</p>
    </Modal>
  )
}

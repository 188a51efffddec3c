/*
 * Shows the pending overwrite question as a dialog and hands the user's choice back through the
 * question's own answer function; while no question is pending it renders nothing.
 */
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { useOverwriteQuestion } from './overwrite-question'

export function OverwriteDialog() {
  const question = useOverwriteQuestion()
  if (!question) return null
  return (
    <ConfirmDialog
      title="File changed on disk"
      confirmLabel="Overwrite"
      destructive
      onConfirm={() => question.answer(true)}
      onCancel={() => question.answer(false)}
    >
      <span className="font-mono text-xs">{question.path}</span> was changed outside this tab. Overwrite those changes
      with the tab's text?
    </ConfirmDialog>
  )
}

/*
 * Shows the question held in the shared store, if there is one, and answers it with true on
 * confirm and false on cancel.
 */
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { useQuestion } from '@/core/stores/question'

export function QuestionDialog() {
  const question = useQuestion()
  if (!question) return null
  const { title, text, confirmLabel, answer } = question
  return (
    <ConfirmDialog
      {...{ title, confirmLabel }}
      destructive
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    >
      {text}
    </ConfirmDialog>
  )
}

import { type ReactNode, useState } from 'react'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { ErrorLine } from '@/core/components/fields'
import { discardAllOrNone, discardGroups, needsR } from './staging/save-edits'
import { useWhenIdle } from './use-when-idle'

type DiscardingQuestionProps = {
  title: string
  confirmLabel: string
  layerIds: readonly string[]
  /** Runs once the layers' staged edits are discarded. */
  onDiscarded(): void
  onClose(): void
  children: ReactNode
}

/** Asks before layers go. When their edits can't be discarded, it stays open and says why. */
export function DiscardingQuestion({ layerIds, onDiscarded, onClose, children, ...texts }: DiscardingQuestionProps) {
  // As it was asked: the counts in it fall while the edits are discarded.
  const [question] = useState(children)
  const [busy, setBusy] = useState(false)
  const { whenIdle } = useWhenIdle()
  const [refusal, setRefusal] = useState<string | null>(null)

  async function confirm() {
    if (busy) return
    setBusy(true)
    const failure = await discardAllOrNone(layerIds)
    setBusy(false)
    if (failure !== null) return setRefusal(failure)
    onDiscarded()
    onClose()
  }

  return (
    <ConfirmDialog
      destructive
      {...texts}
      onConfirm={() => (needsR(discardGroups, layerIds) ? whenIdle(confirm) : confirm())}
      onCancel={() => busy || onClose()}
    >
      {question}
      <ErrorLine className="mt-2">{refusal}</ErrorLine>
    </ConfirmDialog>
  )
}

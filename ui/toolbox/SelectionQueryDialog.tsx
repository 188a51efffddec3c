import { lazy, Suspense, useEffect, useEffectEvent } from 'react'
import { useRun } from './form/FormFrame'
import type { QuerySource } from './plan-query'

const SelectionQuery = lazy(() => import('./SelectionQuery'))

type SelectionQueryDialogProps = QuerySource & { open: boolean; onClose(): void }

export function SelectionQueryDialog({ open, onClose, ...source }: SelectionQueryDialogProps) {
  // Kept while the dialog is closed: R may still be busy with its query.
  const run = useRun()
  const forgetOutcome = useEffectEvent(run.clear)
  useEffect(() => {
    if (open) forgetOutcome()
  }, [open])
  return <Suspense>{open && <SelectionQuery source={source} run={run} onClose={onClose} />}</Suspense>
}

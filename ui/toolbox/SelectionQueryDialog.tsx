import { lazy, Suspense } from 'react'
import type { QuerySource } from './plan-query'

const SelectionQuery = lazy(() => import('./SelectionQuery'))

type SelectionQueryDialogProps = QuerySource & { open: boolean; onClose(): void }

export function SelectionQueryDialog({ open, onClose, ...source }: SelectionQueryDialogProps) {
  return <Suspense>{open && <SelectionQuery source={source} onClose={onClose} />}</Suspense>
}

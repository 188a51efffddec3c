/*
 * Fetches the form's code when first opened, and mounts it only while `open`, which is what
 * discards its local state on closing.
 */
import { lazy, Suspense } from 'react'

const LoadData = lazy(() => import('./load/LoadData'))

type LoadDataDialogProps = { open: boolean; onOpenChange(open: boolean): void; initialFilePath?: string | null }

/** Each opening starts from an empty form. */
export function LoadDataDialog({ open, onOpenChange, initialFilePath }: LoadDataDialogProps) {
  return (
    <Suspense>{open && <LoadData initialFilePath={initialFilePath} onClose={() => onOpenChange(false)} />}</Suspense>
  )
}

/*
 * Fetches the toolbox code when the dialog first opens, and mounts it only while open.
 */
import { lazy, Suspense } from 'react'

const Toolbox = lazy(() => import('./Toolbox'))

type ToolboxDialogProps = { open: boolean; onOpenChange(open: boolean): void }

export function ToolboxDialog({ open, onOpenChange }: ToolboxDialogProps) {
  return <Suspense>{open && <Toolbox onClose={() => onOpenChange(false)} />}</Suspense>
}

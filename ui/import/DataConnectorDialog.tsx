/*
 * Fetches the connector's code at the first opening and unmounts the dialog on closing; nothing
 * shows while the code loads.
 */
import { lazy, Suspense } from 'react'

const Connector = lazy(() => import('./connector/Connector'))

type DataConnectorDialogProps = { open: boolean; onOpenChange(open: boolean): void }

export function DataConnectorDialog({ open, onOpenChange }: DataConnectorDialogProps) {
  return <Suspense>{open && <Connector onClose={() => onOpenChange(false)} />}</Suspense>
}

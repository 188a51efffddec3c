/*
 * Loads the chart builder's code on its first opening, and shows nothing until that code has
 * arrived.
 */
import { lazy, Suspense } from 'react'

const ChartBuilder = lazy(() => import('./chart/ChartBuilder'))

type ChartBuilderDialogProps = { open: boolean; onOpenChange(open: boolean): void }

/** Every opening starts a new chart. */
export function ChartBuilderDialog({ open, onOpenChange }: ChartBuilderDialogProps) {
  return <Suspense>{open && <ChartBuilder onClose={() => onOpenChange(false)} />}</Suspense>
}

import { PlaceholderDialog } from '@/core/components/Placeholder'

type ChartBuilderDialogProps = { open: boolean; onOpenChange(open: boolean): void }

export function ChartBuilderDialog({ open, onOpenChange }: ChartBuilderDialogProps) {
  return (
    <PlaceholderDialog open={open} onClose={() => onOpenChange(false)} title="Chart Builder">
      It will build ggplot2 code from the variables you pick.
    </PlaceholderDialog>
  )
}

import { PlaceholderDialog } from '@/core/components/Placeholder'

type ToolboxDialogProps = { open: boolean; onOpenChange(open: boolean): void }

export function ToolboxDialog({ open, onOpenChange }: ToolboxDialogProps) {
  return (
    <PlaceholderDialog open={open} onClose={() => onOpenChange(false)} title="Toolbox">
      It will turn table, vector and raster operations into R code.
    </PlaceholderDialog>
  )
}

import { PlaceholderDialog } from '@/core/components/Placeholder'

type LoadDataDialogProps = { open: boolean; onOpenChange(open: boolean): void; initialFilePath?: string | null }

export function LoadDataDialog({ open, onOpenChange }: LoadDataDialogProps) {
  return (
    <PlaceholderDialog open={open} onClose={() => onOpenChange(false)} title="Load Data">
      It will preview a local file and write the R code that reads it.
    </PlaceholderDialog>
  )
}

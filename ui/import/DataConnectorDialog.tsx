import { PlaceholderDialog } from '@/core/components/Placeholder'

type DataConnectorDialogProps = { open: boolean; onOpenChange(open: boolean): void }

export function DataConnectorDialog({ open, onOpenChange }: DataConnectorDialogProps) {
  return (
    <PlaceholderDialog open={open} onClose={() => onOpenChange(false)} title="Data Connector">
      It will browse catalogues and web services and load their data into R.
    </PlaceholderDialog>
  )
}

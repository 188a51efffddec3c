import { PlaceholderDialog } from '@/core/components/Placeholder'

type SelectionQueryDialogProps = { open: boolean; onClose(): void; accessPath: string; envName: string; cls: string }

export function SelectionQueryDialog({ open, onClose }: SelectionQueryDialogProps) {
  return (
    <PlaceholderDialog open={open} onClose={onClose} title="Select by Query">
      It will select rows by their attributes or their location.
    </PlaceholderDialog>
  )
}

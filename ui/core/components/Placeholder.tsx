/*
 * Shows a notice for an absent feature, either in place or inside a dialog. A title of "Export"
 * reads "Export is not part of this version yet.", and the dialog also uses it as heading.
 */
import { Construction } from 'lucide-react'
import { Modal } from './Modal'
import { EmptyState } from './Panel'

type PlaceholderProps = { title: string; children?: string }

/** Stands where a feature will be, and says which. */
export function Placeholder({ title, children }: PlaceholderProps) {
  return <EmptyState icon={Construction} title={`${title} is not part of this version yet.`} hint={children} />
}

export function PlaceholderDialog({ open, onClose, ...props }: PlaceholderProps & { open: boolean; onClose(): void }) {
  return (
    <Modal open={open} onClose={onClose} title={props.title}>
      <Placeholder {...props} />
    </Modal>
  )
}

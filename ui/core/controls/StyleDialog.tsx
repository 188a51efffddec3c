import './controls.css'
import type { ComponentProps } from 'react'
import { Button } from '../components/Button'
import { cn } from '../components/cn'
import { Modal } from '../components/Modal'

type StyleDialogProps = Pick<ComponentProps<typeof Modal>, 'onClose' | 'titleAside' | 'className' | 'children'> & {
  title: string
  onReset?(): void
  /** Adds a "Done" button, which only closes. */
  withDone?: boolean
}

/** A dialog of sections whose changes show on the map at once: it has no OK, and neither dims nor covers the map. */
export function StyleDialog({ title, onReset, withDone, className, ...modal }: StyleDialogProps) {
  const footer = (onReset || withDone) && (
    <>
      {onReset && (
        <Button variant="outline" size="sm" className="mr-auto" onClick={onReset}>
          Reset to defaults
        </Button>
      )}
      {withDone && (
        <Button size="sm" onClick={modal.onClose}>
          Done
        </Button>
      )}
    </>
  )
  return (
    <Modal
      title={<span className="truncate">{title}</span>}
      veil={false}
      className={cn('beside-map max-w-100', className)}
      bodyClassName="divide-y p-0"
      footer={footer}
      {...modal}
    />
  )
}

/*
 * Fills a `Modal` with a question and two buttons. The confirm button has no click handler: it
 * submits the modal's form, so a click and Enter both reach `onConfirm` by the same path. Neither
 * answer closes the dialog by itself; the caller does that.
 */
import type { ReactNode } from 'react'
import { Button } from './Button'
import { Modal } from './Modal'

type ConfirmDialogProps = {
  /**
   * Left out, it counts as true, so a caller may simply mount and unmount the dialog.
   */
  open?: boolean
  title: string
  confirmLabel: string
  cancelLabel?: string
  /**
   * Changes only the confirm button's look; that button still gets the first focus.
   */
  destructive?: boolean
  /** True lets only a button cancel. */
  persistent?: boolean
  onConfirm(): void
  onCancel(): void
  children: ReactNode
}

/** A question with two answers: Enter confirms, Escape cancels unless the dialog is persistent. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const {
    open,
    title,
    confirmLabel,
    cancelLabel = 'Cancel',
    destructive,
    persistent,
    onConfirm,
    onCancel,
    children,
  } = props
  return (
    <Modal
      open={open}
      title={title}
      onClose={onCancel}
      onSubmit={onConfirm}
      persistent={persistent}
      bodyClassName="wrap-break-word text-sm text-soft"
      footer={
        <>
          <Button variant="outline" size="sm" onClick={onCancel}>
            {cancelLabel}
          </Button>
          <Button type="submit" variant={destructive ? 'destructive' : 'default'} size="sm" data-autofocus>
            {confirmLabel}
          </Button>
        </>
      }
    >
      {children}
    </Modal>
  )
}

import { X } from 'lucide-react'
import { Dialog } from 'radix-ui'
import { type ReactNode, useRef, useState } from 'react'
import { Button } from './Button'
import { cn } from './cn'

type ModalProps = {
  open?: boolean
  /** Escape, a press outside and the close button. */
  onClose(): void
  title: ReactNode
  /** Beside the title, and no part of the dialog's name: a badge, a small button. */
  titleAside?: ReactNode
  /** A quiet line under the title. */
  subtitle?: ReactNode
  /** Makes the dialog a form: Enter in a field and a button of type "submit" call this. */
  onSubmit?(): void
  /** Buttons at the lower right, the main one last. */
  footer?: ReactNode
  /** For the frame: width and height. */
  className?: string
  /** For the scrolling body, which is padded unless told `p-0`. */
  bodyClassName?: string
  /** False leaves what lies behind undimmed, for dialogs whose effect is seen there. */
  veil?: boolean
  /** True ignores Escape and presses outside: only the close button calls `onClose`. */
  persistent?: boolean
  children?: ReactNode
}

/** The frame of every dialog. The focus starts on a child with `autoFocus` or `data-autofocus`, else on the frame. */
export function Modal({ open = true, ...props }: ModalProps) {
  return open && <OpenModal {...props} />
}

function OpenModal({ onClose, veil = true, persistent = false, className, ...content }: ModalProps) {
  const frame = useRef<HTMLDivElement>(null)
  // Only the keyboard's place and a tree's row are kept: a clicked button that got the focus back would take the next Enter.
  const [opener] = useState(() => document.querySelector<HTMLElement>(':focus-visible, [role=treeitem]:focus'))
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Overlay className={cn('fixed inset-0 z-50 animate-appear', veil && 'bg-(--shade)')} />
        <Dialog.Content
          ref={frame}
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            event.preventDefault()
            // Over another dialog `autoFocus` comes too early: that one still holds on to the focus.
            const start = frame.current?.querySelector<HTMLElement>('[data-autofocus]') ?? frame.current
            start?.focus()
          }}
          onEscapeKeyDown={(event) => persistent && event.preventDefault()}
          onInteractOutside={(event) => persistent && event.preventDefault()}
          onCloseAutoFocus={() => document.activeElement === document.body && opener?.focus()}
          className={cn(
            // Hung from the top, so that a dialog that grows moves nothing under the pointer.
            'floating fixed inset-x-0 top-[10vh] z-50 mx-auto flex max-h-[84vh] w-104 max-w-[calc(100vw-2rem)]',
            'animate-appear flex-col outline-none',
            className,
          )}
        >
          <ModalContent {...content} />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  )
}

function ModalContent(props: Omit<ModalProps, 'onClose'>) {
  const { title, titleAside, subtitle, onSubmit, footer, bodyClassName, children } = props
  return (
    <form
      noValidate
      className="contents"
      onSubmit={(event) => {
        event.preventDefault()
        // React would carry it on through the portal, to the dialog beneath.
        event.stopPropagation()
        onSubmit?.()
      }}
    >
      <header className="flex flex-none items-start gap-2 border-b py-2.5 pr-2.5 pl-4">
        <div className="min-w-0 flex-1">
          <div className="flex h-6 items-center gap-2">
            <Dialog.Title
              className={cn(
                'flex min-w-0 items-center gap-2 truncate font-semibold text-base',
                !titleAside && 'flex-1',
              )}
            >
              {title}
            </Dialog.Title>
            {titleAside}
          </div>
          {subtitle && <p className="text-muted text-xs">{subtitle}</p>}
        </div>
        <Dialog.Close asChild>
          <Button variant="ghost" size="icon" aria-label="Close" className="size-6">
            <X />
          </Button>
        </Dialog.Close>
      </header>
      <div className={cn('min-h-0 flex-1 overflow-y-auto p-4 text-xs', bodyClassName)}>{children}</div>
      {footer && <footer className="flex flex-none items-center justify-end gap-2 border-t px-4 py-3">{footer}</footer>}
    </form>
  )
}

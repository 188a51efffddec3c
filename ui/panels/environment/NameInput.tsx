import { type ComponentProps, type KeyboardEvent, useRef } from 'react'
import { Input } from '@/core/components/fields'

type NameInputProps = Omit<ComponentProps<'input'>, 'onSubmit'> & {
  /** Gets the trimmed text on Enter and tells whether the input's work is done. */
  onSubmit(name: string): Promise<boolean>
  onClose(): void
}

/** A name typed in place. Escape and the loss of the focus give it up. */
export function NameInput({ onSubmit, onClose, ...props }: NameInputProps) {
  const isSending = useRef(false)

  async function onKeyDown({ key, currentTarget: input, nativeEvent }: KeyboardEvent<HTMLInputElement>) {
    if (key === 'Enter' && !nativeEvent.isComposing && !isSending.current) {
      isSending.current = true
      const isDone = await onSubmit(input.value.trim())
      isSending.current = false
      if (!isDone || !input.isConnected) return
    } else if (key !== 'Escape') return
    input.closest<HTMLElement>('[role=treeitem]')?.focus()
    onClose()
  }

  return (
    <Input
      autoFocus
      onFocus={(event) => event.target.select()}
      onBlur={onClose}
      onKeyDown={onKeyDown}
      onClick={(event) => event.stopPropagation()}
      onContextMenu={(event) => event.stopPropagation()}
      {...props}
    />
  )
}

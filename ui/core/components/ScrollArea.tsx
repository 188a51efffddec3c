import { ScrollArea as Radix } from 'radix-ui'
import type { ReactNode, Ref } from 'react'
import { cn } from './cn'

type ScrollAreaProps = { className?: string; viewportRef?: Ref<HTMLDivElement>; children: ReactNode }

/** Scrolls its content vertically, with a thin bar that takes no room. */
export function ScrollArea({ className, viewportRef, children }: ScrollAreaProps) {
  return (
    <Radix.Root className={cn('relative min-h-0 overflow-hidden', className)}>
      {/* The library lays its content out as a table, in which no text would be cut short. */}
      <Radix.Viewport ref={viewportRef} className="size-full max-h-[inherit] [&>div]:block!">
        {children}
      </Radix.Viewport>
      <ScrollBar />
    </Radix.Root>
  )
}

export function ScrollBar() {
  return (
    <Radix.Scrollbar className="flex w-2.5 touch-none p-0.5">
      <Radix.Thumb className="flex-1 rounded-full bg-fg/15 hover:bg-fg/30" />
    </Radix.Scrollbar>
  )
}

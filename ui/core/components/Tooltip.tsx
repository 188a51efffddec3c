/*
 * Shows a short text beside its child after the pointer has rested there for 450 ms. Radix merges
 * its handlers into the child instead of adding an element, so the child must accept a ref and
 * pass props on. The text itself ignores the pointer.
 */
import { Tooltip as Radix } from 'radix-ui'
import type { ReactElement, ReactNode } from 'react'

type TooltipProps = { text: ReactNode; side?: 'top' | 'right' | 'bottom' | 'left'; children: ReactElement }

export function Tooltip({ text, side = 'bottom', children }: TooltipProps) {
  return (
    <Radix.Provider delayDuration={450} disableHoverableContent>
      <Radix.Root>
        {/* Focus that a closing menu or dialog hands back must not pop a tooltip up. */}
        <Radix.Trigger asChild onFocus={(event) => event.preventDefault()}>
          {children}
        </Radix.Trigger>
        <Radix.Portal>
          <Radix.Content
            side={side}
            sideOffset={6}
            collisionPadding={8}
            className="floating pointer-events-none z-70 max-w-80 animate-appear rounded-md px-2 py-1 text-xs"
          >
            {text}
          </Radix.Content>
        </Radix.Portal>
      </Radix.Root>
    </Radix.Provider>
  )
}

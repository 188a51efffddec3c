/*
 * Draws the dot that tells whether R is busy and holds a small menu for interrupting it. The start
 * time in the session store drives the display: a timer turns it into elapsed seconds, statusOf
 * turns those into a label and a colour, and the dot, its tooltip and its aria-label show the
 * result. Whether the menu is open is local state and does not depend on R being busy.
 */
import { type RefObject, useEffect, useRef, useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { MENU_SURFACE } from '@/core/components/DropdownMenu'
import { Tooltip } from '@/core/components/Tooltip'
import { useDismiss } from '@/core/components/use-dismiss'
import { rClient } from '@/core/r/client'
import { useSessionStore } from '@/core/stores/session'
import { statusOf } from './status'

/** Whole seconds since the running evaluation began; null while R is idle. */
function useRunningSeconds(): number | null {
  const startTime = useSessionStore((session) => session.executingStartTime)
  const [seconds, setSeconds] = useState(0)
  useEffect(() => {
    if (startTime === null) return
    // Counted afresh from the clock on each tick, so late ticks do not add up to an error: a start
    // at 10000 ms read at 13400 ms gives 3.
    const timer = setInterval(() => setSeconds(Math.floor((Date.now() - startTime) / 1000)), 1000)
    return () => {
      clearInterval(timer)
      // Without this reset the next evaluation would show the last one's count until its own first
      // tick, a second later.
      setSeconds(0)
    }
  }, [startTime])
  return startTime === null ? null : seconds
}

/** Shows whether R is evaluating; a right click offers to interrupt it. `input` is where the user goes on. */
export function StatusDot({ input }: { input: RefObject<HTMLElement | null> }) {
  const status = statusOf(useRunningSeconds())
  const [menuOpen, setMenuOpen] = useState(false)
  const frame = useRef<HTMLDivElement>(null)
  const closeMenu = () => setMenuOpen(false)
  // The frame wraps both the dot and the menu, so the hook gets the two as one element.
  useDismiss(frame, closeMenu, menuOpen)

  const menuItem = { role: 'menuitem', variant: 'ghost', size: 'xs' } as const
  return (
    <div ref={frame} className="relative flex">
      <Tooltip text={status.label} side="left">
        <Button
          variant="ghost"
          size="icon"
          aria-label={status.label}
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          className="size-6"
          onContextMenu={(event) => {
            // Keeps the browser's own context menu from appearing as well.
            event.preventDefault()
            setMenuOpen(!menuOpen)
          }}
        >
          <span className={cn('size-2 rounded-full', status.className)} />
        </Button>
      </Tooltip>
      {menuOpen && (
        <div role="menu" className={cn(MENU_SURFACE, 'absolute top-full right-0 mt-1 flex flex-col *:justify-start')}>
          <Button
            {...menuItem}
            className="text-error hover:text-error"
            onClick={() => {
              rClient.interrupt()
              closeMenu()
              // The clicked item disappears with the menu, so focus needs a new place.
              input.current?.focus()
            }}
          >
            Kill process
          </Button>
          <Button {...menuItem} onClick={closeMenu}>
            Cancel
          </Button>
        </div>
      )}
    </div>
  )
}

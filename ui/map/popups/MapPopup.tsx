import { type ComponentProps, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { clamp } from '@/core/clamp'
import { cn } from '@/core/components/cn'
import type { PixelPoint } from '@/layers/types'

const GAP = 8

/** After the anchor, or before it where the room would be passed. */
function beside(anchor: number, size: number, room: number): number {
  const start = anchor + GAP + size > room ? anchor - size - GAP : anchor + GAP
  // A lasso may end outside the map.
  return clamp(start, 0, room - size)
}

type MapPopupProps = Omit<ComponentProps<'section'>, 'ref'> & {
  label: string
  anchor: PixelPoint
  takesFocus?: boolean
  /** Sees every key of the window before anything else, and says whether it took it. */
  onKey(event: KeyboardEvent): boolean
}

/** The frame of what opens beside a point of the map, kept inside the map's container. */
export function MapPopup({ label, anchor, takesFocus, onKey, className, ...props }: MapPopupProps) {
  const frame = useRef<HTMLElement>(null)

  useLayoutEffect(() => {
    const popup = frame.current
    const container = popup?.parentElement
    if (!popup || !container) return
    const place = () => {
      popup.style.left = `${beside(anchor.x, popup.offsetWidth, container.clientWidth)}px`
      popup.style.top = `${beside(anchor.y, popup.offsetHeight, container.clientHeight)}px`
    }
    place()
    if (takesFocus) popup.focus()
    const observer = new ResizeObserver(place)
    observer.observe(popup)
    observer.observe(container)
    return () => observer.disconnect()
  }, [anchor, takesFocus])

  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const isInDialog = event.target instanceof Element && event.target.closest('[role=dialog]')
    if (isInDialog || !onKey(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  })
  useEffect(() => {
    window.addEventListener('keydown', handleKey, true)
    return () => window.removeEventListener('keydown', handleKey, true)
  }, [])

  return (
    <section
      ref={frame}
      aria-label={label}
      tabIndex={-1}
      data-export-hide
      className={cn(
        'floating absolute z-20 flex max-h-full max-w-full animate-appear flex-col text-xs outline-none',
        className,
      )}
      {...props}
    />
  )
}

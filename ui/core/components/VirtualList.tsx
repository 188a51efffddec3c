import { type ReactNode, useLayoutEffect, useMemo, useState } from 'react'
import { ScrollArea } from './ScrollArea'

const OVERSCAN_REM = 20

type VirtualListProps<Item> = {
  items: readonly Item[]
  /** In rem, so that rows follow the UI scale. A function must keep its identity between renders. */
  rowHeight: number | ((item: Item) => number)
  /** Without it, rows are told apart by their place. */
  rowKey?(item: Item): string
  /** A row that stays drawn out of sight: one that holds the focus or an open editor. */
  keepIndex?: number
  className?: string
  children(item: Item, index: number): ReactNode
}

/** The index of the row that lies at `position`, given the rows' tops. */
function rowAt(tops: readonly number[], position: number): number {
  let [low, high] = [0, tops.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if ((tops[middle] ?? 0) <= position) low = middle
    else high = middle - 1
  }
  return low
}

/** The part of the content that `viewport` shows, in rem. */
function useVisibleSpan(viewport: HTMLElement | null) {
  const [span, setSpan] = useState({ top: 0, bottom: 0 })
  useLayoutEffect(() => {
    if (!viewport) return
    const measure = () => {
      const rem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize)
      setSpan({ top: viewport.scrollTop / rem, bottom: (viewport.scrollTop + viewport.clientHeight) / rem })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(viewport)
    viewport.addEventListener('scroll', measure, { passive: true })
    return () => {
      observer.disconnect()
      viewport.removeEventListener('scroll', measure)
    }
  }, [viewport])
  return span
}

/** A scrolling list that draws only the rows in sight. */
export function VirtualList<Item>({
  items,
  rowHeight,
  rowKey,
  keepIndex,
  className,
  children,
}: VirtualListProps<Item>) {
  const [viewport, setViewport] = useState<HTMLDivElement | null>(null)
  const span = useVisibleSpan(viewport)
  const tops = useMemo(() => {
    let top = 0
    return [0, ...items.map((item) => (top += typeof rowHeight === 'number' ? rowHeight : rowHeight(item)))]
  }, [items, rowHeight])

  const first = rowAt(tops, span.top - OVERSCAN_REM)
  const last = rowAt(tops, span.bottom + OVERSCAN_REM)
  const drawn = Array.from({ length: last - first + 1 }, (_, i) => first + i)
  if (keepIndex !== undefined && keepIndex < first) drawn.unshift(keepIndex)
  if (keepIndex !== undefined && keepIndex > last) drawn.push(keepIndex)

  return (
    <ScrollArea className={className} viewportRef={setViewport}>
      <div className="relative" style={{ height: `${tops.at(-1)}rem` }}>
        {drawn.map((index) => {
          const item = items[index]
          if (item === undefined) return null
          return (
            <div key={rowKey?.(item) ?? index} className="absolute inset-x-0" style={{ top: `${tops[index]}rem` }}>
              {children(item, index)}
            </div>
          )
        })}
      </div>
    </ScrollArea>
  )
}

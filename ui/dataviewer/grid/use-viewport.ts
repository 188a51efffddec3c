import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useThemeStore } from '@/core/themes/store'
import { COLUMN_STEP, HEADER_HEIGHT, ROW_HEIGHT, scrollScale, type Viewport } from './geometry'

/** Stands in until the grid has been laid out. */
const ASSUMED_HEIGHT = 600

/**
 * The position of a grid of `count` rows. The rows may be taller than any element can be, so the offset is
 * kept here, exactly, and the element's scroll position is only its picture to scale.
 */
export function useViewport(count: number) {
  const scroller = useRef<HTMLElement>(null)
  const knownScrollTop = useRef(0)
  const [offset, setOffset] = useState(0)
  const [clientHeight, setClientHeight] = useState(0)
  const [clientWidth, setClientWidth] = useState(0)
  const [left, setLeft] = useState(0)
  const uiScale = useThemeStore((state) => state.uiScale)

  const rowHeight = Math.round(ROW_HEIGHT * uiScale)
  const headerHeight = Math.round(HEADER_HEIGHT * uiScale)
  const height = clientHeight > headerHeight ? clientHeight - headerHeight : ASSUMED_HEIGHT
  const scale = scrollScale(count * rowHeight, height, window.devicePixelRatio)
  const clamp = (value: number) => Math.round(Math.max(0, Math.min(value, count * rowHeight - height)))
  const view: Viewport = { offset: clamp(offset), height, rowHeight }

  function onScroll() {
    const { scrollTop: top = 0, scrollLeft = 0 } = scroller.current ?? {}
    setLeft(Math.floor(scrollLeft / uiScale / COLUMN_STEP) * COLUMN_STEP)
    if (top === knownScrollTop.current) return
    knownScrollTop.current = top
    // A scaled position is too coarse to be trusted with the very end.
    setOffset(top >= scale.height - height - 1 ? clamp(Number.POSITIVE_INFINITY) : top * scale.ratio)
  }

  function scrollTo(target: number) {
    if (!scroller.current) return
    scroller.current.scrollTop = clamp(target) / scale.ratio
    knownScrollTop.current = scroller.current.scrollTop
    setOffset(clamp(target))
  }

  // To scale, one notch of the wheel would leap over rows that can then never be seen.
  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (event.shiftKey || event.ctrlKey || !scroller.current) return
    event.preventDefault()
    scroller.current.scrollLeft += event.deltaX
    scrollTo(view.offset + event.deltaY)
  })
  const isScaled = scale.ratio > 1
  useEffect(() => {
    const element = scroller.current
    if (!element || !isScaled) return
    element.addEventListener('wheel', onWheel, { passive: false })
    return () => element.removeEventListener('wheel', onWheel)
  }, [isScaled])

  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const measure = () => {
      setClientHeight(element.clientHeight)
      setClientWidth(element.clientWidth)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  // In the unit of the column widths.
  const sideways = { left, width: clientWidth / uiScale }
  return { scroller, view, sideways, headerHeight, scrollHeight: scale.height, uiScale, onScroll, scrollTo }
}

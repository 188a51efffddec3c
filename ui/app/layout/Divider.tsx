import type { KeyboardEvent, MouseEvent } from 'react'
import { cn } from '@/core/components/cn'
import { startDrag } from '@/core/components/drag'
import { type LayoutSizes, type Limits, useLayoutSizes, within } from './sizes'

const KEY_STEP_PX = 16

type DividerProps = {
  label: string
  size: keyof LayoutSizes
  limits: Limits
  /** Where the panel lies whose size this is. The one above has a share of the column, the others a width. */
  panel: 'above' | 'left' | 'right'
}

/** A hairline between two panels that is wider to the pointer, and that the arrow keys move too. */
export function Divider({ label, size, limits, panel }: DividerProps) {
  const value = useLayoutSizes((sizes) => sizes[size])
  const isHorizontal = panel === 'above'

  /** Gives the function that moves the divider down or right, from where it stands now. */
  function grab(divider: Element) {
    const perPixel = { above: 100 / (divider.parentElement?.clientHeight || 1), left: 1, right: -1 }[panel]
    // A crowded row gives a panel less than its width; the drag starts from what is seen.
    const beside = panel === 'left' ? divider.previousElementSibling : divider.nextElementSibling
    const start = isHorizontal || !beside ? value : beside.clientWidth
    return (pixels: number) => useLayoutSizes.setState({ [size]: within(limits, start + pixels * perPixel) })
  }

  function onMouseDown(press: MouseEvent) {
    const moveBy = grab(press.currentTarget)
    startDrag(press, {
      cursor: isHorizontal ? 'row-resize' : 'col-resize',
      onMove: ({ dx, dy }) => moveBy(isHorizontal ? dy : dx),
    })
  }

  function onKeyDown({ key, currentTarget }: KeyboardEvent) {
    const [back, forth] = isHorizontal ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
    if (key === back || key === forth) grab(currentTarget)(key === forth ? KEY_STEP_PX : -KEY_STEP_PX)
  }

  return (
    <hr
      tabIndex={0}
      aria-label={label}
      aria-orientation={isHorizontal ? 'horizontal' : 'vertical'}
      aria-valuenow={Math.round(value)}
      aria-valuemin={limits[0]}
      aria-valuemax={limits[1]}
      onMouseDown={onMouseDown}
      onKeyDown={onKeyDown}
      className={cn(
        'relative z-20 flex-none overflow-visible border-0 bg-line outline-none',
        'after:absolute after:transition-colors hover:after:bg-accent/70 hover:after:delay-100',
        'focus-visible:after:bg-accent active:after:bg-accent',
        isHorizontal
          ? 'h-px cursor-row-resize after:inset-x-0 after:-inset-y-[1.5px]'
          : 'h-auto w-px cursor-col-resize after:-inset-x-[1.5px] after:inset-y-0',
      )}
    />
  )
}

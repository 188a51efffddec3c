/*
 * Offers four corners as a grid of arrow buttons, and two sliders for the offsets from the edges.
 * `field` supplies the value and change handler of each control, so nothing is kept here.
 */
import { ArrowDownLeft, ArrowDownRight, ArrowUpLeft, ArrowUpRight } from 'lucide-react'
import { ButtonGroup, type Option } from './ButtonGroup'
import type { Bound, Fields } from './bind'
import type { Corner, CornerPlacement } from './corner'
import { Section } from './Section'
import { Slider } from './Slider'

/**
 * The order is the layout: two columns fill row by row, so each arrow lands in its own corner of
 * the grid.
 */
const CORNERS: readonly Option<Corner>[] = [
  { value: 'top-left', label: <ArrowUpLeft />, title: 'Top left' },
  { value: 'top-right', label: <ArrowUpRight />, title: 'Top right' },
  { value: 'bottom-left', label: <ArrowDownLeft />, title: 'Bottom left' },
  { value: 'bottom-right', label: <ArrowDownRight />, title: 'Bottom right' },
]

/**
 * The props are the binding itself, spread on the group as `value` and `onChange`.
 */
export function PositionGrid(corner: Bound<Corner>) {
  return <ButtonGroup options={CORNERS} columns={2} className="w-17 flex-none" {...corner} />
}

/** A corner of the map and the distances from its edges. */
export function PositionSection({ field }: { field: Fields<CornerPlacement> }) {
  return (
    <Section title="Position">
      <div className="flex items-center gap-4">
        <PositionGrid {...field('position')} />
        <div className="flex flex-1 flex-col gap-2 [&_label>:first-child]:w-12">
          <Slider label="Offset X" min={0} max={120} unit="px" {...field('offsetX')} />
          <Slider label="Offset Y" min={0} max={120} unit="px" {...field('offsetY')} />
        </div>
      </div>
    </Section>
  )
}

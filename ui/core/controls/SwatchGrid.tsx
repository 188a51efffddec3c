/*
 * Turns each key into a button showing its colours above its name, and leaves the choice to
 * `ButtonGroup`.
 */
import { ButtonGroup } from './ButtonGroup'
import type { Bound } from './bind'
import { cssGradient } from './colors'

type SwatchGridProps = Bound<string> & {
  keys: readonly string[]
  colorsOf(key: string): readonly string[]
  /** A palette's first colours side by side, in place of a gradient. */
  blocks?: boolean
  columns: number
}

const BLOCKS_SHOWN = 5

/**
 * CSS raises a stop's start of 0 to the end of the stop before it, which gives hard edges: the
 * second colour, "0 40%", fills 20% to 40%. With fewer than five colours the last one runs on to
 * the right end.
 */
const asBlocks = (colors: readonly string[]) =>
  colors.slice(0, BLOCKS_SHOWN).map((color, i) => `${color} 0 ${(100 * (i + 1)) / BLOCKS_SHOWN}%`)

/** One choice out of named scales, ramps or palettes. */
export function SwatchGrid({ keys, colorsOf, blocks, ...group }: SwatchGridProps) {
  const options = keys.map((key) => {
    const background = cssGradient(blocks ? asBlocks(colorsOf(key)) : colorsOf(key))
    const label = (
      <>
        <i className="inset-ring inset-ring-fg/10 h-4 w-full rounded-sm" style={{ background }} />
        <span className="text-2xs">{key}</span>
      </>
    )
    return { value: key, title: key, label }
  })
  const quiet = 'px-0.75 pt-0.75 not-aria-pressed:border-transparent not-aria-pressed:text-muted'
  return <ButtonGroup options={options} className="w-full gap-0.5" buttonClassName={quiet} {...group} />
}

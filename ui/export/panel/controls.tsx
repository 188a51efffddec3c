/** The small controls of the annotations panel. */

import {
  ArrowDown,
  ArrowDownLeft,
  ArrowDownRight,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ArrowUpLeft,
  ArrowUpRight,
  ChevronDown,
} from 'lucide-react'
import { useState } from 'react'
import { clamp } from '@/core/clamp'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { Field } from '@/core/components/fields'
import { ButtonGroup, type Option, OptionButton } from '@/core/controls/ButtonGroup'
import type { Bound } from '@/core/controls/bind'
import { NumberInput } from '@/core/controls/NumberField'
import type { Position } from '../annotations'
import { type Margins, SIDES, uniformMargins } from '../margins'

/**
 * Only the first letter changes: `top left` becomes `Top left`.
 */
export const capitalized = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/**
 * Holds no state. The caller passes `open` and flips it in `onToggle`, and `aria-expanded` tells
 * assistive technology the same as the turned chevron.
 */
export function SectionHeader({ label, open, onToggle }: { label: string; open: boolean; onToggle(): void }) {
  return (
    <button
      type="button"
      aria-expanded={open}
      className="flex h-8 w-full items-center justify-between px-3 font-semibold text-2xs text-soft uppercase tracking-wider transition-colors hover:bg-hover active:bg-press"
      onClick={onToggle}
    >
      {label}
      <ChevronDown className={cn('size-3.5 text-muted transition-transform', open && 'rotate-180')} />
    </button>
  )
}

/** Keeps a label beside the first line of a control that has several. */
const TALL_ROW = 'items-start [&>:first-child]:leading-6'

/**
 * `label` is taken out before the rest is spread, so the button group receives only its value,
 * handler and options.
 */
type ChoicesProps<Value> = Bound<Value> & { label?: string; options: readonly Option<Value>[] }

/** Buttons as wide as their words, in as many lines as they need. */
export function Choices<Value extends string>({ label, ...group }: ChoicesProps<Value>) {
  // Built before the label is considered, so that the labelled and the bare form share the same
  // buttons.
  const buttons = (
    <ButtonGroup
      className="flex w-full flex-wrap gap-0.5"
      buttonClassName="min-h-6 min-w-6 flex-auto px-0.75 text-2xs"
      {...group}
    />
  )
  // Without a label there is no `Field` around the buttons, so they can stand directly in a
  // section or in another field.
  if (!label) return buttons
  return (
    <Field label={label} group className={TALL_ROW}>
      {buttons}
    </Field>
  )
}

/**
 * The order matters: the grid is filled row by row from this list, so it must run from top left to
 * bottom right. The centre has no entry.
 */
const POSITIONS = [
  ['top-left', ArrowUpLeft],
  ['top', ArrowUp],
  ['top-right', ArrowUpRight],
  ['left', ArrowLeft],
  ['right', ArrowRight],
  ['bottom-left', ArrowDownLeft],
  ['bottom', ArrowDown],
  ['bottom-right', ArrowDownRight],
] as const

/** Eight positions around an empty centre, or the four corners. */
export function PositionControl({ value, onChange, corners }: Bound<Position> & { corners?: boolean }) {
  // Corners are the names with a hyphen, which leaves four buttons for two columns. With all
  // eight, `right` is pushed to the third column; otherwise it would slip into the empty centre
  // and shift the bottom row.
  return (
    <Field label="Position" group className={TALL_ROW}>
      <div className={cn('grid gap-0.5', corners ? 'grid-cols-2' : 'grid-cols-3')}>
        {POSITIONS.filter(([position]) => !corners || position.includes('-')).map(([position, Icon]) => (
          <OptionButton
            key={position}
            title={capitalized(position.replace('-', ' '))}
            selected={position === value}
            className={cn('min-h-6', position === 'right' && 'col-start-3')}
            onClick={() => onChange(position)}
          >
            <Icon className="size-3.5" />
          </OptionButton>
        ))}
      </div>
    </Field>
  )
}

/**
 * Limits for a number entry. They hold for what is typed, not for a value passed in from outside,
 * which is shown as it is.
 */
export type NumberRule = {
  min: number
  max?: number
  /** For the stepper only: what is typed isn't rounded to it. */
  step?: number
  /**
   * Cuts the fraction off and doesn't round, so 2.9 gives 2.
   */
  whole?: boolean
  /** What 0 and an empty entry give; the minimum unless given. */
  fallback?: number
}

/**
 * An entry passes three steps in this order: truncation if `whole`, then `fallback` for 0 or NaN,
 * then the limits. With `whole`, a minimum of 1 and a maximum of 18, 18.7 gives 18, 25 gives 18
 * and 0.4 gives 1. As the limits come last, `fallback` is held to them too. Display rounds to
 * three decimals, so 7/12 shows as 0.583, while the stored value stays exact until something is
 * typed.
 */
export function NumberEntry({ label, value, onChange, ...rule }: Bound<number> & NumberRule & { label: string }) {
  const { min, max, step, whole, fallback = min } = rule
  return (
    <NumberInput
      aria-label={label}
      {...{ min, max, step }}
      // Sizes that come from the map are twelfths.
      value={Number(value.toFixed(3))}
      className="h-6 w-16 flex-none pr-1"
      onChange={(typed) => onChange(clamp((whole ? Math.trunc(typed) : typed) || fallback, min, max ?? Infinity))}
    />
  )
}

/**
 * `unit` is only text beside the input and is kept from the entry; it converts nothing. The label
 * serves both as the visible text and as the input's accessible name.
 */
export function NumericField({ unit, ...entry }: Bound<number> & NumberRule & { label: string; unit?: string }) {
  return (
    <Field label={entry.label}>
      <NumberEntry {...entry} />
      {unit && <span className="text-2xs text-muted leading-3">{unit}</span>}
    </Field>
  )
}

/**
 * Spread into each margin field, so the uniform one and the single sides obey the same limits.
 */
const PER_CENT = { min: 0, max: 30, whole: true, unit: '%' }

/**
 * Edits one margin for all sides or four separate ones. The mode is state of this control and
 * isn't part of the value, so the caller always receives four numbers and can't tell which mode
 * made them.
 */
export function MarginControl({ label, value, onChange }: Bound<Margins> & { label: string }) {
  const [isUniform, setUniform] = useState(true)
  const setAll = (margin: number) => onChange(uniformMargins(margin))
  // Going back to uniform copies Top to the other sides at once, so the one number shown is true
  // of them all: 5, 10, 0, 0 becomes 5 all round, and the other three are lost. Going to single
  // sides changes no number.
  function flip() {
    if (!isUniform) setAll(value.Top)
    setUniform(!isUniform)
  }
  // The button names the present mode, not the one that a click leads to. In uniform mode Top
  // stands for all sides, and an edit writes all four; otherwise an edit replaces one side in a
  // copy.
  return (
    <fieldset aria-label={label} className="grid min-w-0 gap-1">
      <div className="flex items-center justify-between text-soft">
        {label}
        <Button variant="link" size="xs" className="-mr-1.5" onClick={flip}>
          {isUniform ? 'Uniform' : 'Sides'}
        </Button>
      </div>
      {isUniform ? (
        <NumericField label="All sides" value={value.Top} onChange={setAll} {...PER_CENT} />
      ) : (
        <div className="grid grid-cols-2 gap-1 [--label-width:2.75rem] **:gap-1! [&_input]:w-12">
          {SIDES.map((side) => (
            <NumericField
              key={side}
              label={side}
              value={value[side]}
              onChange={(margin) => onChange({ ...value, [side]: margin })}
              {...PER_CENT}
            />
          ))}
        </div>
      )}
    </fieldset>
  )
}

/*
 * Form fields for the size and the margins of an exported picture. Both components are controlled:
 * they take a whole value and hand a whole new one to `onChange`, keeping no state of their own.
 * Size edits go through the pure functions of `./size`, which decide what else changes along with
 * the edited part. Margin edits are made here by copying, and `effectiveMargin` reduces the result
 * to the single number that a picture uses.
 */
import { ChevronDown, Lock, LockOpen } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { DropdownMenu, MenuItem } from '@/core/components/DropdownMenu'
import type { Bound } from '@/core/controls/bind'
import { SizeInputs } from '@/core/controls/export-controls'
import { NumberField, NumberInput } from '@/core/controls/NumberField'
import { type Margins, SIDES, uniformMargins } from '../margins'
import { type ImageSize, PRESETS, withLockFlipped, withSide, withSides, withUnit } from './size'

export function DimensionFields({ value: size, onChange, dpi }: Bound<ImageSize> & { dpi: number }) {
  // Binds one input to one side. The handler passes the entire size through `withSide`, so typing
  // a width can also replace the height while the ratio is locked.
  const side = (name: 'width' | 'height') => ({
    value: size[name],
    onChange: (typed: number) => onChange(withSide(size, name, typed)),
  })
  // The chevron turns by the `aria-expanded` of the button itself, through the `group` class, so
  // no open state is tracked here.
  const presetButton = (
    <Button variant="ghost" size="xs" className="group">
      Preset
      <ChevronDown className="transition-transform group-aria-expanded:rotate-180" />
    </Button>
  )
  // A unit change converts the lengths and needs `dpi`, while a preset replaces both sides and the
  // unit together. Presets thus apply as listed, whatever unit was selected before.
  return (
    <>
      <div className="flex items-center gap-2">
        <SizeInputs
          width={side('width')}
          height={side('height')}
          unit={{ value: size.unit, onChange: (unit) => onChange(withUnit(size, unit, dpi)) }}
        />
      </div>
      <div className="-ml-1.5 flex gap-1">
        <Button
          variant="ghost"
          size="xs"
          aria-pressed={size.lockRatio}
          className="aria-pressed:text-accent"
          onClick={() => onChange(withLockFlipped(size))}
        >
          {size.lockRatio ? <Lock /> : <LockOpen />}
          Lock ratio
        </Button>
        <DropdownMenu trigger={presetButton}>
          {PRESETS.map(({ label, w, h, unit }) => (
            <MenuItem key={label} onSelect={() => onChange(withSides(size, w, h, unit))}>
              {label}
            </MenuItem>
          ))}
        </DropdownMenu>
      </div>
    </>
  )
}

/** The value for all sides and those of the single sides are kept apart. */
export type ImageMargins = { isExpanded: boolean; all: number; sides: Margins }

/**
 * Collapsed, so `all` is what counts at first; `sides` holds zeros until someone expands the
 * fields and types.
 */
export const NO_MARGINS: ImageMargins = { isExpanded: false, all: 0, sides: uniformMargins(0) }

/** The picture has one margin all round. */
export const effectiveMargin = ({ isExpanded, all, sides }: ImageMargins) =>
  isExpanded ? Math.max(...Object.values(sides)) : all

export function MarginFields({ value: margins, onChange }: Bound<ImageMargins>) {
  const { isExpanded, all, sides } = margins
  // Flips only the flag. Numbers typed in the other mode stay in the value and return when it is
  // flipped back, but `effectiveMargin` ignores them meanwhile.
  const flip = (
    <Button
      variant="link"
      size="xs"
      className="-ml-1.5 w-fit"
      onClick={() => onChange({ ...margins, isExpanded: !isExpanded })}
    >
      {isExpanded ? 'Collapse' : 'Expand'}
    </Button>
  )
  // Writes `all` and leaves `sides` alone. Fractions are cut off and not rounded, so 4.7 becomes
  // 4.
  if (!isExpanded) {
    return (
      <div className="flex items-center gap-3 text-muted">
        <NumberInput
          aria-label="Margin"
          min={0}
          className="w-20"
          value={all}
          onChange={(typed) => onChange({ ...margins, all: Math.trunc(typed) })}
        />
        all sides
        {flip}
      </div>
    )
  }
  // Each field replaces its own side in a copy. As the largest side wins in `effectiveMargin`, a
  // Top of 10 with zeros elsewhere gives 10 all round, and raising Left to 6 then changes nothing
  // in the picture.
  return (
    <>
      <div className="grid grid-cols-2 gap-x-4 gap-y-2 [--label-width:3rem]">
        {SIDES.map((side) => (
          <NumberField
            key={side}
            label={side}
            min={0}
            value={sides[side]}
            onChange={(typed) => onChange({ ...margins, sides: { ...sides, [side]: Math.trunc(typed) } })}
          />
        ))}
      </div>
      {flip}
    </>
  )
}

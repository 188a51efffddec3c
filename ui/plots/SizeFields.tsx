/*
 * Edits an `ExportSize` through a preset, unit, width, height, ratio lock and resolution. It holds
 * no state: every change builds a new size from the `size` prop and hands it to `onChange`, and
 * the caller must pass that back for the fields to show it. The functions in `export-size` decide
 * how a change of one value affects the others.
 */
import { Lock, LockOpen } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { Field, Input, SegmentedControl, Select } from '@/core/components/fields'
import { DpiChoice } from '@/core/controls/export-controls'
import { type ExportUnit, UNITS } from '@/core/export-units'
import {
  type ExportSize,
  SIZE_PRESETS,
  withCurrentRatio,
  withHeight,
  withPreset,
  withUnit,
  withWidth,
} from './export-size'

/**
 * Serves as both the step and the minimum of the number fields: whole pixels, hundredths of an
 * inch, tenths of a centimetre.
 */
const STEPS: Record<ExportUnit, number> = { px: 1, in: 0.01, cm: 0.1 }

export function SizeFields({ size, onChange }: { size: ExportSize; onChange(size: ExportSize): void }) {
  // Typing 12 calls `resize` twice, with 1 and then with 12. Only leaving the field passes the
  // size through `withCurrentRatio`, so that doesn't happen at each digit.
  const side = (label: string, value: number, resize: typeof withWidth) => (
    <Field label={label} className="flex-1 gap-1.5 [&>:first-child]:w-auto">
      <Input
        type="number"
        min={STEPS[size.unit]}
        step={STEPS[size.unit]}
        // An emptied field counts as 0, but must stay empty to be typed into.
        value={value || ''}
        placeholder="0"
        onChange={(event) => onChange(resize(size, Number(event.target.value) || 0))}
        onBlur={() => onChange(withCurrentRatio(size))}
      />
    </Field>
  )

  // The preset options carry no `value`, so the browser reports their label, and that is what
  // `withPreset` receives.
  return (
    <>
      <Field label="Preset" stacked>
        <Select value={size.preset} onChange={(event) => onChange(withPreset(size, event.target.value))}>
          <option value="">— select preset —</option>
          {SIZE_PRESETS.map(({ label }) => (
            <option key={label}>{label}</option>
          ))}
        </Select>
      </Field>

      <div className="grid gap-1.5">
        <div className="flex items-center justify-between text-muted">
          Size
          <SegmentedControl
            label="Unit"
            options={UNITS.map((unit) => ({ value: unit, label: unit }))}
            value={size.unit}
            onChange={(unit) => onChange(withUnit(size, unit))}
          />
        </div>
        <div className="flex items-center gap-2 text-muted">
          {side('W', size.width, withWidth)}×{side('H', size.height, withHeight)}
        </div>
        <Button
          variant="ghost"
          size="xs"
          aria-pressed={size.locked}
          className="-ml-1.5 justify-self-start aria-pressed:text-accent"
          onClick={() => onChange({ ...size, locked: !size.locked })}
        >
          {size.locked ? <Lock /> : <LockOpen />}
          Lock aspect ratio
        </Button>
      </div>

      <Field label={size.unit === 'px' ? 'DPI (quality)' : 'DPI'} stacked group>
        <DpiChoice
          max={1200}
          placeholder="Custom…"
          value={size}
          onChange={(resolution) => onChange({ ...size, ...resolution })}
        />
      </Field>
    </>
  )
}

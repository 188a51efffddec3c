/** The controls that the exports of plots and maps share. */
import { FolderOpen } from 'lucide-react'
import { Button } from '../components/Button'
import { Input, SegmentedControl, Select } from '../components/fields'
import { DPI_PRESETS, type ExportUnit, type Resolution, UNITS, withCustomDpi } from '../export-units'
import type { PlotFormat } from '../r/protocol'
import type { Bound } from './bind'
import { NumberInput } from './NumberField'

/**
 * `as const` keeps the values as literal types, so that they fit `PlotFormat` rather than widening
 * to `string`.
 */
const FORMATS = (['png', 'jpg', 'pdf'] as const).map((value) => ({ value, label: value.toUpperCase() }))

export function FormatChoice(format: Bound<PlotFormat>) {
  return <SegmentedControl label="Format" className="flex-1" options={FORMATS} {...format} />
}

type DpiChoiceProps = Bound<Resolution> & {
  max?: number
  placeholder?: string
  /** Typing leaves `dpi` at the preset, which is in force again when the entry is emptied. */
  keepsPreset?: boolean
}

/**
 * The typed text wins over the preset: a preset is marked only while `customDpi` is empty, and
 * pressing one clears the text. It stays a string, so an emptied entry differs from a number.
 */
export function DpiChoice({ value, onChange, max, placeholder = 'Custom', keepsPreset }: DpiChoiceProps) {
  // With `keepsPreset`, typing "150" over a `dpi` of 300 stores both; otherwise `withCustomDpi`
  // decides what becomes of `dpi`.
  const type = (customDpi: string) => onChange(keepsPreset ? { ...value, customDpi } : withCustomDpi(value, customDpi))
  return (
    <span className="flex min-w-0 flex-1 items-center gap-2">
      <SegmentedControl
        label="Resolution"
        className="flex-none"
        options={DPI_PRESETS.map((dpi) => ({ value: dpi, label: dpi }))}
        value={value.customDpi === '' ? value.dpi : null}
        onChange={(dpi) => onChange({ dpi, customDpi: '' })}
      />
      <Input
        type="number"
        min={1}
        max={max}
        placeholder={placeholder}
        value={value.customDpi}
        onChange={({ target }) => type(target.value)}
      />
    </span>
  )
}

/**
 * Three separate bindings: a new unit is reported through `unit` alone, so converting the width
 * and height is up to its handler. The unit is looked up by its position in `UNITS`, which keeps
 * its type, so the options must stand in that same order. `min` does not hold back typing: an
 * emptied entry reports 0.
 */
export function SizeInputs({
  width,
  height,
  unit,
}: {
  width: Bound<number>
  height: Bound<number>
  unit: Bound<ExportUnit>
}) {
  return (
    <>
      <NumberInput aria-label="Width" min={1} {...width} />
      <span className="text-muted">×</span>
      <NumberInput aria-label="Height" min={1} {...height} />
      <Select
        aria-label="Unit"
        className="w-16 flex-none!"
        value={unit.value}
        onChange={({ target }) => unit.onChange(UNITS[target.selectedIndex] ?? unit.value)}
      >
        {UNITS.map((name) => (
          <option key={name}>{name}</option>
        ))}
      </Select>
    </>
  )
}

/**
 * Reports a folder only when the dialog returns one; an empty result leaves the caller's folder as
 * it was.
 */
export function BrowseButton({ onChosen }: { onChosen(folder: string): void }) {
  async function browse() {
    const chosen = await desktopBridge.dialog.openDirectory()
    if (chosen) onChosen(chosen)
  }
  return (
    <Button variant="outline" size="sm" onClick={browse}>
      <FolderOpen className="size-3.5" />
      Browse
    </Button>
  )
}

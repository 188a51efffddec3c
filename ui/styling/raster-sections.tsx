/** The sections of the raster dialog. `info` holds the symbology being edited, which may be ahead of the map's. */
import { Select } from '@/core/components/fields'
import { ButtonGroup, type Option } from '@/core/controls/ButtonGroup'
import { type Bound, fieldsOf } from '@/core/controls/bind'
import { NumberField } from '@/core/controls/NumberField'
import { Note, Section } from '@/core/controls/Section'
import { SwatchGrid } from '@/core/controls/SwatchGrid'
import { ToggleRow } from '@/core/controls/ToggleRow'
import type { RasterBandStats, RasterStretch, RasterSymbology } from '@/core/r/protocol'
import type { RasterLayerInfo } from '@/layers/styles'
import { RASTER_RAMPS, rampColors } from './colors'
import { activeBand, hasLevels, withMode, withStretchType } from './raster-symbology'
import { shortNumber } from './short-number'

/**
 * `apply` takes a whole symbology, not just the part that changed.
 */
type Editing = { info: RasterLayerInfo; apply(symbology: RasterSymbology): void }

/**
 * A new mode goes through withMode because the bands must suit it too: [3, 2, 1] in RGB becomes
 * [3] in singleband. Choosing the current mode again applies nothing.
 */
export function ModeSection({ info: { symbology, meta }, apply }: Editing) {
  // This is false when some band has levels, and spreading false adds nothing, so the option stays
  // enabled.
  const noFactor = !meta.bands.some(hasLevels) && { disabled: true, title: 'Requires a categorical (factor) band' }
  const modes: Option<RasterSymbology['mode']>[] = [
    { value: 'singleband', label: 'Singleband' },
    { value: 'rgb', label: 'RGB', disabled: meta.nbands < 2 },
    { value: 'categorical', label: 'Categories', ...noFactor },
  ]
  return (
    <Section title="Render as">
      <ButtonGroup
        options={modes}
        value={symbology.mode}
        onChange={(mode) => mode !== symbology.mode && apply(withMode(symbology, mode, meta.bands))}
      />
    </Section>
  )
}

/**
 * An option's value is the band's own index, not its place in the list, so a filtered list still
 * gives the right band. The DOM returns it as text, hence the Number().
 */
function BandSelect({ label, bands, value, onChange }: Bound<number> & { label: string; bands: RasterBandStats[] }) {
  return (
    <Select aria-label={label} className="flex-auto" value={value} onChange={(e) => onChange(Number(e.target.value))}>
      {bands.map(({ index, name }) => (
        <option key={index} value={index}>
          {index}: {name}
        </option>
      ))}
    </Select>
  )
}

export function BandChoice({ info: { symbology, meta }, apply }: Editing) {
  const { value: chosen, onChange } = fieldsOf(symbology, apply)('bands')
  if (symbology.mode !== 'rgb') {
    // Only bands with levels are offered for categories. The choice below then replaces the whole
    // array with one band.
    const bands = symbology.mode === 'categorical' ? meta.bands.filter(hasLevels) : meta.bands
    return <BandSelect label="Band" bands={bands} value={chosen[0] ?? 1} onChange={(band) => onChange([band])} />
  }
  // The keys are channel positions because bands may repeat, as in [1, 1, 1]. `with` copies the
  // array, so the symbology being edited is not changed in place.
  return (
    <div className="grid grid-cols-3 gap-3">
      {chosen.map((band, i) => (
        <div key={i} className="flex items-center gap-1.5 text-muted">
          {'RGB'[i]}
          <BandSelect
            label={'RGB'.charAt(i)}
            bands={meta.bands}
            value={band}
            onChange={(next) => onChange(chosen.with(i, next))}
          />
        </div>
      ))}
    </div>
  )
}

const STRETCH_TYPES: readonly { type: RasterStretch['type']; label: string }[] = [
  { type: 'minmax', label: 'Minimum – Maximum' },
  { type: 'percent', label: 'Percent Clip' },
  { type: 'stddev', label: 'Standard Deviations' },
  { type: 'custom', label: 'Custom Range' },
]

function StretchEntries({ value: stretch, onChange }: Bound<RasterStretch>) {
  const field = fieldsOf(stretch, onChange)
  // A limit is stored as a list, but the box edits one number: it shows the first entry and writes
  // a list of one. With min [5, 7], entering 6 gives [6]. Without a list the box gets undefined.
  const limit = (end: 'min' | 'max') => ({
    value: stretch[end]?.[0],
    onChange: (value: number) => field(end).onChange([value]),
  })
  switch (stretch.type) {
    case 'percent':
      return (
        <>
          <NumberField label="Low %" step={0.5} {...field('pLow')} />
          <NumberField label="High %" step={0.5} {...field('pHigh')} />
        </>
      )
    case 'stddev':
      return <NumberField label="± n std dev" step={0.5} {...field('nStd')} />
    case 'custom':
      return (
        <>
          <NumberField label="Min" {...limit('min')} />
          <NumberField label="Max" {...limit('max')} />
        </>
      )
    // With no entries the surrounding grid is empty, and its `empty:hidden` class takes it out of
    // the layout.
    case 'minmax':
      return null
  }
}

export function StretchSection({ info, apply }: Editing) {
  const stretch = fieldsOf(info.symbology, apply)('stretch')
  // The range comes from the server's last registration, so it can lag behind the stretch being
  // edited. Either end is undefined if its list is empty; the check further down compares with
  // undefined so that a limit of 0 still shows.
  const [lo, hi] = [info.stretchRange.lo[0], info.stretchRange.hi[0]]
  const choose = (chosen: string) => {
    // The select gives a plain string. Looking it up in the table narrows it to a stretch type,
    // and a string that is not there changes nothing.
    const option = STRETCH_TYPES.find(({ type }) => type === chosen)
    if (option) stretch.onChange(withStretchType(info, option.type))
  }
  // The key on StretchEntries mounts new boxes when the type changes. Percent and custom both have
  // two NumberFields in the same places, so React would otherwise reuse them along with any state
  // they hold.
  return (
    <Section title="Stretch">
      <Select aria-label="Stretch" value={stretch.value.type} onChange={({ target }) => choose(target.value)}>
        {STRETCH_TYPES.map(({ type, label }) => (
          <option key={type} value={type}>
            {label}
          </option>
        ))}
      </Select>
      <div className="grid grid-cols-2 gap-4 empty:hidden [&_label>:first-child]:w-auto">
        <StretchEntries key={stretch.value.type} {...stretch} />
      </div>
      {info.symbology.mode === 'singleband' && lo !== undefined && hi !== undefined && (
        <Note>
          Rendering {shortNumber(lo)} – {shortNumber(hi)}
        </Note>
      )}
    </Section>
  )
}

export function RampSection({ info: { symbology }, apply }: Editing) {
  const field = fieldsOf(symbology, apply)
  // The swatches are reversed along with the setting, so they run the same way as the ramp on the
  // map. Ramp and inversion are separate fields, and picking another ramp keeps the inversion.
  const colorsOf = (ramp: string) => rampColors(ramp, symbology.invertRamp)
  return (
    <Section title="Color ramp" aside={<ToggleRow label="Invert" {...field('invertRamp')} />}>
      <SwatchGrid keys={Object.keys(RASTER_RAMPS)} colorsOf={colorsOf} columns={4} {...field('ramp')} />
    </Section>
  )
}

/**
 * Shows nothing when there is no active band or it has no levels. A level with an empty label is
 * listed by its value, so value 3 with label '' reads "3".
 */
export function LevelList({ info }: Pick<Editing, 'info'>) {
  const levels = activeBand(info)?.levels
  if (!levels?.length) return null
  return (
    <ul aria-label="Levels" className="max-h-40 overflow-y-auto">
      {levels.map(({ value, label, color }) => (
        <li key={value} className="flex h-6 items-center gap-2">
          <i className="size-3 flex-none rounded-sm" style={{ background: color }} />
          <span className="truncate">{label || value}</span>
        </li>
      ))}
    </ul>
  )
}

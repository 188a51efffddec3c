/*
 * Shows the settings of one chart layer, with the sections chosen by its geom. `fieldsOf` ties a
 * control to one field of the `GeomCustomize` value, and a change goes up through `onChange` as a
 * new value. Where a setting meets an aesthetic that is mapped to a column, the mapping comes
 * first: sliders get a note, and fixed colours disappear.
 */
import { Button } from '@/core/components/Button'
import { Field, Options, Select } from '@/core/components/fields'
import { ButtonGroup, type Option } from '@/core/controls/ButtonGroup'
import { type Bound, fieldsOf } from '@/core/controls/bind'
import { ColorField } from '@/core/controls/ColorField'
import { NumberField } from '@/core/controls/NumberField'
import { Note, Section } from '@/core/controls/Section'
import { Slider } from '@/core/controls/Slider'
import { ToggleRow } from '@/core/controls/ToggleRow'
import type { ChartAes } from './aesthetics'
import type { GeomType } from './geoms'
import type { GeomCustomize } from './model'

/**
 * Typed by the field it sets, so a value the model doesn't know fails to compile.
 */
const LINE_TYPES: readonly Option<GeomCustomize['linetype']>[] = [
  { value: 'solid', label: 'Solid' },
  { value: 'dashed', label: 'Dashed' },
  { value: 'dotted', label: 'Dotted' },
  { value: 'dotdash', label: 'Dot-dash' },
  { value: 'longdash', label: 'Long dash' },
  { value: 'twodash', label: 'Two-dash' },
]

const METHODS: readonly Option<GeomCustomize['smoothMethod']>[] = [
  { value: 'auto', label: 'Auto' },
  { value: 'lm', label: 'Linear (lm)' },
  { value: 'loess', label: 'LOESS' },
  { value: 'gam', label: 'GAM' },
]

const POSITIONS: readonly Option<GeomCustomize['position']>[] = [
  { value: 'stack', label: 'Stack' },
  { value: 'dodge', label: 'Dodge' },
  { value: 'fill', label: 'Fill (100%)' },
  { value: 'identity', label: 'Identity' },
]

/** The sections of a layer's own settings. */
export function CustomizePanel({
  geom,
  aes,
  value,
  onChange,
}: Bound<GeomCustomize> & { geom: GeomType; aes: ChartAes }) {
  const field = fieldsOf(value, onChange)
  // True if the layer's geom is among those listed. A line, for example, gets the "Line" section
  // with the line type, while an area gets that section without it.
  const is = (...geoms: GeomType[]) => geoms.includes(geom)
  // Bins stay whole and at least 1: 12.6 becomes 13, and 0.3 rounds to 0 and becomes 1. The upper
  // limit of 500 is left to `NumberField`.
  const setBins = (bins: number) => onChange({ ...value, bins: Math.max(Math.round(bins), 1) })
  // An unmapped aesthetic is an empty string, which React renders as nothing, so the note needs no
  // other condition.
  const overruled = (column: string) => column && <Note>No effect while it is mapped to {column}.</Note>
  return (
    <>
      <Section title="Customize">
        <Slider label="Opacity (alpha)" min={0} max={1} step={0.05} {...field('alphaFixed')} />
        {overruled(aes.alpha)}
        {!aes.colour && <FixedColor label="Fixed Colour" whileEmpty="#888888" {...field('colorFixed')} />}
        {!aes.fill && !is('point', 'line', 'smooth') && (
          <FixedColor label="Fixed Fill" whileEmpty="#4493f8" {...field('fillFixed')} />
        )}
      </Section>
      {is('point') && (
        <Section title="Point">
          <Slider label="Point Size" min={0.5} max={8} step={0.5} {...field('pointSize')} />
          {overruled(aes.size)}
          <Field label="Jitter" group>
            <ToggleRow label="Add jitter" {...field('jitter')} />
          </Field>
        </Section>
      )}
      {is('line', 'area', 'smooth') && (
        <Section title="Line">
          <Slider label="Line Width" min={0.2} max={4} step={0.1} {...field('linewidth')} />
          {overruled(aes.size)}
          {is('line') && <SmallSelect label="Line Type" options={LINE_TYPES} {...field('linetype')} />}
        </Section>
      )}
      {is('histogram') && (
        <Section title="Histogram">
          <NumberField label="Bins" min={1} max={500} value={value.bins} onChange={setBins} />
        </Section>
      )}
      {is('smooth') && (
        <Section title="Smooth">
          <SmallSelect label="Method" options={METHODS} {...field('smoothMethod')} />
          <Field label="Conf. Ribbon" group>
            <ToggleRow label="Show confidence interval" {...field('smoothSe')} />
          </Field>
        </Section>
      )}
      {is('bar', 'col', 'histogram') && (
        <Section title="Position">
          <ButtonGroup options={POSITIONS} {...field('position')} />
        </Section>
      )}
    </>
  )
}

/**
 * The field shows `whileEmpty` as long as `value` is empty, yet the value stays empty until a
 * colour is picked. Clear goes back to that state, and is offered only when there is something to
 * clear.
 */
function FixedColor({ label, whileEmpty, value, onChange }: Bound<string> & { label: string; whileEmpty: string }) {
  return (
    <ColorField label={label} value={value || whileEmpty} onChange={onChange}>
      {value && (
        <Button variant="ghost" size="xs" onClick={() => onChange('')}>
          Clear
        </Button>
      )}
    </ColorField>
  )
}

type SmallSelectProps<Value> = Bound<Value> & { label: string; options: readonly Option<Value>[] }

/**
 * Looks the choice up by position, which keeps the `Value` type that the event's plain string
 * would lose. `Options` must therefore render one option per entry, in the same order. With
 * nothing selected the index is -1, and the old value stays.
 */
function SmallSelect<Value extends string>({ label, options, value, onChange }: SmallSelectProps<Value>) {
  return (
    <Field label={label}>
      <Select value={value} onChange={({ target }) => onChange(options[target.selectedIndex]?.value ?? value)}>
        <Options of={options} />
      </Select>
    </Field>
  )
}

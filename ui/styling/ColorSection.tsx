/*
 * Draws the controls for one colour of a layer, which is either a fixed value or taken from a data
 * column through a scale or palette. The binding itself is the mode: undefined means fixed, so
 * there is no separate flag to keep in step. Switching to column mode binds the first column, and
 * BindingRows then replaces the column or the scale through the same binding. The fixed colour is
 * not written by any of this; its field is only hidden.
 */
import type { ReactNode } from 'react'
import { Field, SegmentedControl, Select } from '@/core/components/fields'
import type { Bound } from '@/core/controls/bind'
import { ColorField } from '@/core/controls/ColorField'
import { Section } from '@/core/controls/Section'
import { SwatchGrid } from '@/core/controls/SwatchGrid'
import type { ColorBinding } from '@/layers/styles'
import { ALL_PALETTE_KEYS, ALL_SCALE_KEYS, paletteColors, scaleColors } from './colors'
import type { LayerDataColumn } from './symbology'

/**
 * Keyed by the type of a column, so a further column type needs an entry here. The key in "first"
 * is the scale that a fresh binding starts with.
 */
const COLUMN_KINDS = {
  numeric: { tag: 'num', label: 'Scale', first: 'viridis', swatches: { keys: ALL_SCALE_KEYS, colorsOf: scaleColors } },
  categorical: {
    tag: 'cat',
    label: 'Palette',
    first: 'tableau10',
    swatches: { keys: ALL_PALETTE_KEYS, colorsOf: paletteColors, blocks: true },
  },
}

const MODES = [
  { value: 'fixed', label: 'Fixed' },
  { value: 'column', label: 'By Column' },
]

const CUSTOM_SHAPE_NOTE = 'Fixed for custom shapes'

/**
 * Changing the column also resets the scale, because the two kinds have separate lists: a numeric
 * column starts with viridis, a categorical one with tableau10.
 */
const bindingTo = ({ name, type }: LayerDataColumn): ColorBinding => ({
  column: name,
  type,
  scale: COLUMN_KINDS[type].first,
})

function BindingRows({ value, onChange, columns }: Bound<ColorBinding> & { columns: readonly LayerDataColumn[] }) {
  // The type comes from the binding, not from the column list, so the swatches stay right even
  // when the bound column is gone.
  const { label, swatches } = COLUMN_KINDS[value.type]
  const choose = (chosen: string) => {
    const column = columns.find(({ name }) => name === chosen)
    if (column) onChange(bindingTo(column))
  }
  return (
    <>
      <Field label="Column">
        <Select aria-label="Column" value={value.column} onChange={({ target }) => choose(target.value)}>
          {/* The object may have lost the column since; the list would then claim that its first one is bound. */}
          {!columns.some(({ name }) => name === value.column) && <option disabled>{value.column}</option>}
          {columns.map(({ name, type }) => (
            <option key={name} value={name}>
              {name} ({COLUMN_KINDS[type].tag})
            </option>
          ))}
        </Select>
      </Field>
      <Field label={label} group stacked>
        <SwatchGrid columns={5} value={value.scale} onChange={(scale) => onChange({ ...value, scale })} {...swatches} />
      </Field>
    </>
  )
}

type ColorSectionProps = {
  title: string
  color: Bound<string>
  binding: Bound<ColorBinding | undefined>
  columns: readonly LayerDataColumn[]
  /** Such a point is one image for the whole layer, which no column can colour. */
  hasCustomShape: boolean
  children: ReactNode
}

/** One colour of a layer: fixed, or driven by a column. */
export function ColorSection({ title, color, binding, columns, hasCustomShape, children }: ColorSectionProps) {
  // With a custom shape or without columns this is undefined, which removes the mode switch and
  // shows the fixed colour even if a binding is still stored.
  const [firstColumn] = hasCustomShape ? [] : columns
  const aside = hasCustomShape ? (
    <span title={CUSTOM_SHAPE_NOTE} className="truncate text-2xs/7 text-muted">
      {CUSTOM_SHAPE_NOTE}
    </span>
  ) : (
    firstColumn && (
      <SegmentedControl
        label={`${title} source`}
        options={MODES}
        value={binding.value ? 'column' : 'fixed'}
        onChange={(mode) => binding.onChange(mode === 'column' ? bindingTo(firstColumn) : undefined)}
      />
    )
  )
  return (
    <Section title={title} aside={aside}>
      {firstColumn && binding.value ? (
        <BindingRows value={binding.value} onChange={binding.onChange} columns={columns} />
      ) : (
        <ColorField label="Color" {...color} />
      )}
      {children}
    </Section>
  )
}

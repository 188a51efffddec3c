/*
 * Edits a chart's label texts, with every keystroke passed up as a new labels object, so no text
 * is held here. The mapped variables in `aes` supply placeholders and decide which rows appear.
 */
import { Field, Input } from '@/core/components/fields'
import type { Bound } from '@/core/controls/bind'
import { Section } from '@/core/controls/Section'
import type { ChartAes } from './aesthetics'
import type { ChartLabels } from './model'

export function LabelsTab({ aes, value: labels, onChange }: Bound<ChartLabels> & { aes: ChartAes }) {
  // The edit is spread over the current labels, so the other texts stay as they are.
  const row = (label: string, key: keyof ChartLabels, placeholder: string) => (
    <Field label={label} className="[--label-width:4rem]">
      <Input
        value={labels[key]}
        placeholder={placeholder}
        onChange={({ target }) => onChange({ ...labels, [key]: target.value })}
      />
    </Field>
  )
  // With no fill mapped this is an empty string, which renders nothing. Otherwise it sits under
  // the legend titles if colour is mapped too, else under the axis labels.
  const fillRow = aes.fill && row('Fill', 'fillLabel', aes.fill)
  return (
    <>
      <Section title="Plot Text">
        {row('Title', 'title', 'Chart title…')}
        {row('Subtitle', 'subtitle', 'Subtitle…')}
        {row('Caption', 'caption', 'Caption / source…')}
      </Section>
      <Section title="Axis Labels">
        {row('X-axis', 'xLabel', aes.x || 'X label…')}
        {row('Y-axis', 'yLabel', aes.y || 'Y label…')}
        {!aes.colour && fillRow}
      </Section>
      {aes.colour && (
        <Section title="Legend Titles">
          {row('Colour', 'colourLabel', aes.colour)}
          {fillRow}
        </Section>
      )}
    </>
  )
}

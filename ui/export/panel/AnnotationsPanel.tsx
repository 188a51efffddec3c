/*
 * Lays out the export's settings as a column of collapsible sections. Most of them come from
 * `SECTIONS`, whose rows are chosen by the script's dialect, while the aspect ratio has rows of
 * its own here. The settings live with the caller: rows receive the current values and report
 * partial changes through `patch` or `onArChange`. Only whether a section is open is kept in this
 * code, separately for each.
 */
import { type ReactNode, useId, useState } from 'react'
import { Field } from '@/core/components/fields'
import { ButtonGroup } from '@/core/controls/ButtonGroup'
import { fieldsOf } from '@/core/controls/bind'
import type { MapAnnotations } from '../annotations'
import { AR_PRESETS, type AspectSettings, presetSides, toRatioString } from '../aspect-ratio'
import type { Dialect } from '../code/params'
import { Choices, NumberEntry, NumericField, SectionHeader } from './controls'
import { words } from './rows'
import { SECTIONS } from './sections'

type AspectProps = { aspect: AspectSettings; onArChange(fields: Partial<AspectSettings>): void }

type AnnotationsPanelProps = AspectProps & {
  mode: Dialect
  annotations: MapAnnotations
  patch(fields: Partial<MapAnnotations>): void
}

/**
 * What the rest collects is exactly `aspect` and `onArChange`, the props of `AspectRows`.
 */
export function AnnotationsPanel({ mode, annotations, patch, ...aspect }: AnnotationsPanelProps) {
  // What the row functions get to work with. `panelId` is unique to this instance, so ids built
  // from it don't clash with those of another panel.
  const form = { a: annotations, patch, panelId: useId() }
  return (
    <div className="w-68 flex-none overflow-y-scroll border-r [--label-width:4.75rem] [&_.color-picker]:ml-0! [&_.color-picker]:h-25!">
      {SECTIONS.map(
        ({ title, [mode]: rows }) =>
          rows && (
            <Section key={title} title={title} startsOpen={title === 'Title'}>
              {rows(form)}
            </Section>
          ),
      )}
      <Section title="Aspect Ratio" startsOpen>
        <AspectRows {...aspect} />
      </Section>
    </div>
  )
}

/**
 * `startsOpen` counts only at mounting; after that the header's button decides. A closed section
 * unmounts its children, so state held inside its controls is lost and starts anew when it is
 * reopened.
 */
function Section({ title, startsOpen, children }: { title: string; startsOpen: boolean; children: ReactNode }) {
  const [open, setOpen] = useState(startsOpen)
  return (
    <section aria-label={title} className="border-b">
      <SectionHeader label={title} open={open} onToggle={() => setOpen(!open)} />
      {open && <div className="flex flex-col gap-1.5 px-3 pb-3">{children}</div>}
    </section>
  )
}

/**
 * Built once, outside the component, as the presets don't change between renders.
 */
const PRESET_OPTIONS = AR_PRESETS.map(({ id, label }) => ({ value: id, label }))

function AspectRows({ aspect, onArChange }: AspectProps) {
  // Ties a control to one field by name, giving it the value and a handler to spread into its
  // props.
  const field = fieldsOf<AspectSettings>(aspect, onArChange)
  // Orientation and ratio appear only when the settings yield sides. A square looks the same both
  // ways, so it gets no choice of orientation, though its ratio is still shown. Custom width and
  // height are whole numbers from 1 up, which rules out a zero side.
  const sides = presetSides(aspect)
  return (
    <>
      <ButtonGroup
        options={PRESET_OPTIONS}
        columns={4}
        className="gap-0.5"
        buttonClassName="min-h-6 text-2xs"
        {...field('arPreset')}
      />
      {sides && aspect.arPreset !== 'square' && (
        <Choices label="Orientation" options={words('landscape', 'portrait')} {...field('arOrientation')} />
      )}
      {sides && (
        <Field label="Ratio" group>
          <span className="font-mono">{toRatioString(...sides)}</span>
        </Field>
      )}
      {aspect.arPreset === 'custom' && (
        <Field label="W : H" group>
          <NumberEntry label="W" min={1} whole {...field('arCustomW')} />:
          <NumberEntry label="H" min={1} whole {...field('arCustomH')} />
        </Field>
      )}
      <NumericField label="Tile zoom" min={1} max={18} whole unit="1–18, higher = more detail" {...field('tileZoom')} />
    </>
  )
}

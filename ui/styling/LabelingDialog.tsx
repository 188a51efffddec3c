/*
 * Edits the label settings of one layer, looked up by id in the spatial store. The settings are
 * the stored ones or else the defaults; fieldsOf combines them with a single store function into
 * an accessor, and each section asks it for the settings it edits. The sections hold no state of
 * their own, so the layer in the store stays the one source of what they show. Until labels are
 * enabled only the switch appears, and the geometry type decides which placement section is used.
 */
import { Circle, CircleDot } from 'lucide-react'
import { ChoiceCard } from '@/core/components/ChoiceCard'
import { Field, Select, Switch } from '@/core/components/fields'
import { ButtonGroup, type Option, OptionButton } from '@/core/controls/ButtonGroup'
import { type Bound, type Fields, fieldsOf } from '@/core/controls/bind'
import { ColorField } from '@/core/controls/ColorField'
import { Note, Section } from '@/core/controls/Section'
import { Slider } from '@/core/controls/Slider'
import { StyleDialog } from '@/core/controls/StyleDialog'
import { familyIsLine } from '@/layers/families'
import { useLayer, useSpatialStore } from '@/layers/spatial-store'
import type { LabelSettings } from '@/layers/styles'
import { ANCHOR_GRID, DEFAULT_LABEL_SETTINGS } from './labels'
import { getLayerDataColumns } from './symbology'
import { TemplateField } from './TemplateField'

const FONT_FAMILIES = ['Open Sans', 'Noto Sans', 'Arial Unicode MS']

const TRANSFORMS: readonly Option<LabelSettings['textTransform']>[] = [
  { value: 'none', label: 'Aa' },
  { value: 'uppercase', label: 'AA' },
  { value: 'lowercase', label: 'aa' },
]

/**
 * Each row is the stored value, the title and the description. The const assertion keeps the
 * values as literal types, which ConflictResolution needs to pass them to onChange.
 */
const OVERLAP_STRATEGIES = [
  ['never', 'Never Overlap', 'Labels are hidden when they conflict. Cleanest result for dense data.'],
  ['cooperative', 'Cooperative', 'Labels avoid each other cooperatively. Recommended for most use cases.'],
  ['always', 'Always Show', 'All labels are rendered regardless of overlap.'],
] as const

/** A bar for the label and a dot for the point, for the cell at `index` of the three-by-three grid. */
function AnchorIcon({ index }: { index: number }) {
  // Bar and dot move in opposite directions. Index 5 is column 2, row 1: the bar starts at x 5 and
  // is centred on y 6, the dot sits at x 2, y 6, so the label stands to the right of its point.
  const [column, row] = [index % 3, Math.floor(index / 3)]
  return (
    <svg aria-hidden viewBox="0 0 12 12" fill="currentColor" className="size-3.5">
      <rect x={2.5 * column} y={0.5 + 4.25 * row} width={7} height={2.5} rx={0.5} opacity={0.75} />
      <circle cx={10 - 4 * column} cy={9 - 3 * row} r={1.8} />
    </svg>
  )
}

/**
 * The icon depends only on the position in ANCHOR_GRID, so that list must run row by row from the
 * top left, three to a row, or the pictures no longer match their anchors.
 */
const ANCHORS = ANCHOR_GRID.map(({ anchor, title }, i) => ({ value: anchor, title, label: <AnchorIcon index={i} /> }))

/**
 * A call such as field('bold') gives the value together with its onChange, which is why the result
 * can be spread straight into a control.
 */
type SectionProps = { field: Fields<LabelSettings> }

function EnableRow({ value, onChange }: Bound<boolean>) {
  return (
    <div className="flex items-center justify-between gap-3 px-4 py-3">
      <div>
        <p className="font-medium text-sm">Feature Labels</p>
        <Note>{value ? 'Labeling is enabled' : 'Toggle on to configure and display labels'}</Note>
      </div>
      <Switch title={value ? 'Disable labels' : 'Enable labels'} checked={value} onChange={onChange} />
    </div>
  )
}

function Typography({ field }: SectionProps) {
  const family = field('fontFamily')
  // Turns a boolean setting into the props of an OptionButton, which takes "selected" and
  // "onClick"; a click stores the opposite of the value shown.
  const toggle = ({ value, onChange }: Bound<boolean>) => ({ selected: value, onClick: () => onChange(!value) })
  return (
    <Section title="Typography">
      <Field label="Font" group>
        <Select aria-label="Font" value={family.value} onChange={({ target }) => family.onChange(target.value)}>
          {FONT_FAMILIES.map((name) => (
            <option key={name}>{name}</option>
          ))}
        </Select>
        <OptionButton title="Bold" className="font-bold" {...toggle(field('bold'))}>
          B
        </OptionButton>
        <OptionButton title="Italic" className="font-serif italic" {...toggle(field('italic'))}>
          I
        </OptionButton>
      </Field>
      <Slider label="Font size" min={8} max={32} unit="px" {...field('fontSize')} />
      <ColorField label="Text color" {...field('color')} />
    </Section>
  )
}

function Outline({ field }: SectionProps) {
  return (
    <Section title="Outline">
      <ColorField label="Halo color" {...field('haloColor')} />
      <Slider label="Halo width" min={0} max={4} step={0.25} unit="px" {...field('haloWidth')} />
      <Slider label="Halo blur" min={0} max={2} step={0.1} unit="px" {...field('haloBlur')} />
    </Section>
  )
}

/**
 * Stands in for PointPlacement on line layers. It has no control for the anchor or the offsets, so
 * nothing here writes them.
 */
function LinePlacement({ field }: SectionProps) {
  return (
    <Section title="Placement">
      <Note>Labels flow along the line geometry.</Note>
      <Slider label="Label spacing" min={50} max={500} step={10} unit="px" {...field('symbolSpacing')} />
    </Section>
  )
}

/**
 * Used for each layer that familyIsLine does not accept. The offsets are in em and so scale with
 * the font: 1.5 em is 24 px at size 16 and 48 px at size 32.
 */
function PointPlacement({ field }: SectionProps) {
  return (
    <Section title="Placement">
      <Field label="Anchor" group>
        <ButtonGroup options={ANCHORS} columns={3} className="w-23" {...field('anchor')} />
      </Field>
      <Slider label="Offset X" min={-3} max={3} step={0.1} unit="em" {...field('offsetX')} />
      <Slider label="Offset Y" min={-3} max={3} step={0.1} unit="em" {...field('offsetY')} />
    </Section>
  )
}

function ConflictResolution({ field }: SectionProps) {
  // Value and onChange are taken apart because they are shared by several cards: each compares its
  // own strategy with the value, so at most one is selected.
  const { value, onChange } = field('overlapStrategy')
  return (
    <Section title="Conflict Resolution">
      {OVERLAP_STRATEGIES.map(([strategy, title, description]) => (
        <ChoiceCard
          key={strategy}
          icon={strategy === value ? CircleDot : Circle}
          label={title}
          selected={strategy === value}
          onClick={() => onChange(strategy)}
        >
          {description}
        </ChoiceCard>
      ))}
    </Section>
  )
}

/**
 * Opacity is a fraction from 0 to 1, not a percentage, and moves in twenty steps of 0.05.
 */
function TextStyle({ field }: SectionProps) {
  return (
    <Section title="Text Style">
      <Field label="Transform" group>
        <ButtonGroup options={TRANSFORMS} {...field('textTransform')} />
      </Field>
      <Slider label="Opacity" min={0} max={1} step={0.05} {...field('opacity')} />
      <Slider label="Letter spacing" min={0} max={0.5} step={0.02} unit="em" {...field('letterSpacing')} />
      <Slider label="Max width" min={5} max={30} unit="ch" {...field('maxWidth')} />
    </Section>
  )
}

/** The labels of a vector layer's features. */
export function LabelingDialog({ layerId, onClose }: { layerId: string | null; onClose(): void }) {
  const layer = useLayer(layerId)
  if (!layer) return null

  const store = (settings: LabelSettings) => useSpatialStore.getState().updateLabelSettings(layer.id, settings)
  const labels = layer.labelSettings ?? DEFAULT_LABEL_SETTINGS
  // Restores the defaults but keeps labels switched on, so that a reset does not fold the sections
  // away. With labels off there is no reset to offer.
  const reset = labels.enabled ? () => store({ ...DEFAULT_LABEL_SETTINGS, enabled: true }) : undefined
  const field = fieldsOf(labels, store)
  // Both candidates are module-level components, so the choice keeps its identity between renders.
  // The capital letter matters: JSX would read a lowercase name as an HTML tag.
  const Placement = familyIsLine(layer.geometryType) ? LinePlacement : PointPlacement

  // The key remounts the dialog when another layer is chosen, so no control carries local state
  // over from the previous one.
  return (
    <StyleDialog key={layer.id} title={`Labels — ${layer.name}`} onClose={onClose} onReset={reset} withDone>
      <EnableRow {...field('enabled')} />
      {labels.enabled && (
        <>
          <Section title="Label Content">
            <TemplateField columns={getLayerDataColumns(layer)} {...field('field')} />
          </Section>
          <Typography field={field} />
          <Outline field={field} />
          <Placement field={field} />
          <ConflictResolution field={field} />
          <TextStyle field={field} />
          <Section title="Visibility">
            <Slider label="Min zoom" min={0} max={22} {...field('minZoom')} />
            <Note>Labels appear at zoom {labels.minZoom} and above</Note>
          </Section>
        </>
      )}
    </StyleDialog>
  )
}

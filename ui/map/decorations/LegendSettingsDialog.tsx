/*
 * Shows the dialog for the legend's settings, with controls that read from the store and write
 * straight back to it. There is no draft and no apply step, so the legend on the map follows each
 * change. Title and border details appear only while their toggle is on, and hiding them leaves
 * their values alone.
 */
import { Field, Input } from '@/core/components/fields'
import { ButtonGroup, type Option } from '@/core/controls/ButtonGroup'
import { fieldsOf } from '@/core/controls/bind'
import { ColorField } from '@/core/controls/ColorField'
import { PositionSection } from '@/core/controls/PositionGrid'
import { Section } from '@/core/controls/Section'
import { PercentSlider, Slider } from '@/core/controls/Slider'
import { StyleDialog } from '@/core/controls/StyleDialog'
import { ToggleRow } from '@/core/controls/ToggleRow'
import { DEFAULT_LEGEND_SETTINGS, type LegendSettings } from '@/layers/decorations'
import { useSpatialStore } from '@/layers/spatial-store'

/**
 * The values are typed by the setting itself, so a count it doesn't allow fails to compile. They
 * are numbers because the legend entry compares the setting with the number 2.
 */
const COLUMN_COUNTS: readonly Option<LegendSettings['catColumns']>[] = [
  { value: 1, label: '1' },
  { value: 2, label: '2' },
]

export function LegendSettingsDialog({ open, onClose }: { open: boolean; onClose(): void }) {
  const settings = useSpatialStore((spatial) => spatial.legendSettings)
  // This has to stay below the store hook, since React needs the same hooks in the same order on
  // each render, open or closed.
  if (!open) return null

  // The setter is read without a subscription, because only the settings need to trigger a new
  // render.
  const { setLegendSettings } = useSpatialStore.getState()
  // Calling `field` with a setting's name gives the props that tie a control to it, ready to
  // spread. The title input is wired by hand because it hands over an event, while `onChange` here
  // expects the bare value.
  const field = fieldsOf(settings, setLegendSettings)
  // Reset passes the complete defaults, so position and fields hidden by a toggle go back as well.
  return (
    <StyleDialog title="Legend Settings" onClose={onClose} onReset={() => setLegendSettings(DEFAULT_LEGEND_SETTINGS)}>
      <PositionSection field={field} />
      <Section title="Title">
        <ToggleRow label="Show title" {...field('showTitle')} />
        {settings.showTitle && (
          <>
            <Field label="Title text">
              <Input value={settings.title} onChange={({ target }) => field('title').onChange(target.value)} />
            </Field>
            <Slider label="Title font size" min={8} max={20} unit="px" {...field('titleSize')} />
          </>
        )}
      </Section>
      <Section title="Appearance">
        <ColorField label="Background color" {...field('bgColor')} />
        <PercentSlider label="Background opacity" {...field('bgOpacity')} />
        <ToggleRow label="Show border" {...field('showBorder')} />
        {settings.showBorder && (
          <>
            <ColorField label="Border color" {...field('borderColor')} />
            <Slider label="Border width" min={0} max={4} unit="px" {...field('borderWidth')} />
          </>
        )}
        <Slider label="Corner radius" min={0} max={20} unit="px" {...field('borderRadius')} />
      </Section>
      <Section title="Content">
        <Slider label="Item font size" min={8} max={16} unit="px" {...field('itemFontSize')} />
        <Slider label="Max categories" min={4} max={20} {...field('maxCategories')} />
        <Field label="Category columns" group>
          <ButtonGroup options={COLUMN_COUNTS} className="w-17" {...field('catColumns')} />
        </Field>
        <Slider label="Max width" min={140} max={400} step={10} unit="px" {...field('maxWidth')} />
        <Slider label="Max height" min={100} max={600} step={10} unit="px" {...field('maxHeight')} />
      </Section>
    </StyleDialog>
  )
}

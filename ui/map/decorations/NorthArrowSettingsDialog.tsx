/*
 * Shows the dialog for the north arrow's settings, with controls that write straight to the store,
 * so the arrow on the map follows at once. The style buttons carry small drawings made by the same
 * function as the real arrow, in the colours now chosen.
 */
import { ButtonGroup } from '@/core/controls/ButtonGroup'
import { fieldsOf } from '@/core/controls/bind'
import { ColorField } from '@/core/controls/ColorField'
import { PositionSection } from '@/core/controls/PositionGrid'
import { Section } from '@/core/controls/Section'
import { PercentSlider, Slider } from '@/core/controls/Slider'
import { StyleDialog } from '@/core/controls/StyleDialog'
import { ToggleRow } from '@/core/controls/ToggleRow'
import { DEFAULT_NORTH_ARROW_SETTINGS, type NorthArrowStyle } from '@/layers/decorations'
import { useSpatialStore } from '@/layers/spatial-store'
import { renderArrowBody } from './NorthArrow'

/**
 * `value` picks the shapes and is what gets stored, while `title` is only the caption, so `simple`
 * can read "Solid".
 */
const STYLE_OPTIONS: readonly { value: NorthArrowStyle; title: string }[] = [
  { value: 'split', title: 'Split' },
  { value: 'simple', title: 'Solid' },
  { value: 'open', title: 'Open' },
  { value: 'dot', title: 'Dot' },
  { value: 'compass', title: 'Compass' },
]

/** On a middle tone, where a light and a dark half both show in every theme. */
function ArrowPreview({ style, primary, secondary }: { style: NorthArrowStyle; primary: string; secondary: string }) {
  // The view box is 34 high instead of the map arrow's 44, which cuts off the room for the letter
  // but no part of the shapes. The drawing is hidden from screen readers because the caption
  // beside it names the style.
  return (
    <svg aria-hidden viewBox="0 0 24 34" className="h-12 w-full rounded-sm bg-muted/60 py-1">
      {renderArrowBody(style, primary, secondary)}
    </svg>
  )
}

export function NorthArrowSettingsDialog({ open, onClose }: { open: boolean; onClose(): void }) {
  const settings = useSpatialStore((spatial) => spatial.northArrowSettings)
  // Placed after the hook, which has to run on closed renders too.
  if (!open) return null

  const { setNorthArrowSettings } = useSpatialStore.getState()
  // The full set of defaults also restores style, position and the label fields that may be
  // hidden.
  const reset = () => setNorthArrowSettings(DEFAULT_NORTH_ARROW_SETTINGS)
  // Ties each control to one setting by name, as value and change handler.
  const field = fieldsOf(settings, setNorthArrowSettings)
  // Built anew on each render, because the previews depend on the current colours. A changed
  // secondary colour shows in all previews, a changed primary one only in those styles that use
  // it.
  const styles = STYLE_OPTIONS.map((option) => ({
    ...option,
    label: (
      <>
        <ArrowPreview style={option.value} primary={settings.primaryColor} secondary={settings.secondaryColor} />
        {option.title}
      </>
    ),
  }))

  // The size is the arrow's width, and its height follows from that. The label's colour and size
  // are offered only while the label is shown, and keep their values meanwhile.
  return (
    <StyleDialog title="North Arrow Settings" onClose={onClose} onReset={reset}>
      <Section title="Style">
        <ButtonGroup options={styles} buttonClassName="gap-1 py-1 text-2xs" {...field('style')} />
      </Section>
      <PositionSection field={field} />
      <Section title="Appearance">
        <Slider label="Size" min={14} max={64} unit="px" {...field('size')} />
        <ColorField label="Primary color" {...field('primaryColor')} />
        <ColorField label="Secondary color" {...field('secondaryColor')} />
        <PercentSlider label="Opacity" {...field('opacity')} />
      </Section>
      <Section title="Label">
        <ToggleRow label='Show "N" label' {...field('showLabel')} />
        {settings.showLabel && (
          <>
            <ColorField label="Label color" {...field('labelColor')} />
            <Slider label="Label size" min={6} max={16} unit="px" {...field('labelSize')} />
          </>
        )}
      </Section>
    </StyleDialog>
  )
}

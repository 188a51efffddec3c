/*
 * Edits the fill, border and halo of a vector layer, with shape and size for points and thickness
 * and dash for lines. The controls show the effective symbology that getEffectiveSym derives from
 * the layer, and changes reach the spatial store through one store function. The drawn family
 * decides which controls appear, while the three colours share ColorSection.
 */
import { Field } from '@/core/components/fields'
import { ButtonGroup } from '@/core/controls/ButtonGroup'
import { fieldsOf } from '@/core/controls/bind'
import { Section } from '@/core/controls/Section'
import { PercentSlider, Slider } from '@/core/controls/Slider'
import { StyleDialog } from '@/core/controls/StyleDialog'
import { drawnFamily } from '@/layers/families'
import { useLayer, useSpatialStore } from '@/layers/spatial-store'
import type { LayerSymbology } from '@/layers/styles'
import { ColorSection } from './ColorSection'
import { POINT_SHAPES, shapePath } from './point-shapes'
import { getEffectiveSym, getLayerDataColumns, LINE_DASHES } from './symbology'

/**
 * Built once, since the icons do not depend on a layer. The point 8, 8 is the middle of the 16 by
 * 16 view box.
 */
const SHAPE_OPTIONS = POINT_SHAPES.map((shape) => ({
  value: shape,
  title: shape,
  label: (
    <svg aria-hidden viewBox="0 0 16 16" className="size-4 fill-current">
      <path d={shapePath(shape, 8, 8, 5.5)} />
    </svg>
  ),
}))
const DASH_OPTIONS = LINE_DASHES.map(({ dash, text, title }) => ({
  value: dash,
  title,
  label: <span className="max-w-10 overflow-hidden">{text}</span>,
}))

/** The colours, sizes and shapes of a vector layer. */
export function SymbologyDialog({ layerId, onClose }: { layerId: string | null; onClose(): void }) {
  const layer = useLayer(layerId)
  if (!layer) return null

  const store = (symbology: LayerSymbology) => useSpatialStore.getState().updateLayerSymbology(layer.id, symbology)
  // Hiding the stored symbology makes getEffectiveSym work from the rest of the layer alone. The
  // result is stored in full, not as undefined.
  const reset = () => store(getEffectiveSym({ ...layer, symbology: undefined }))
  const sym = getEffectiveSym(layer)
  const field = fieldsOf(sym, store)
  const family = drawnFamily(layer.geometryType)
  const columns = getLayerDataColumns(layer)
  // Pairs a colour with its binding by name: "fillColor" goes with "fillColorBinding", so a new
  // role needs both fields in the symbology. Points of any shape but the circle count as custom,
  // which limits them to fixed colours.
  const colorRole = (role: 'fillColor' | 'borderColor' | 'haloColor') => ({
    color: field(role),
    binding: field(`${role}Binding`),
    columns,
    hasCustomShape: family === 'point' && sym.pointShape !== 'circle',
  })

  // Lines have no colour field of their own: they use the fill colour under another title. The key
  // remounts the controls when the layer changes.
  return (
    <StyleDialog key={layer.id} title={`Symbology — ${layer.name}`} onClose={onClose} onReset={reset}>
      {family === 'point' && (
        <Section>
          <Field label="Shape" group>
            <ButtonGroup options={SHAPE_OPTIONS} {...field('pointShape')} />
          </Field>
          <Slider label="Size" min={1} max={20} step={0.5} {...field('pointSize')} />
        </Section>
      )}
      {family === 'line' && (
        <Section>
          <Slider label="Line Thickness" min={0.5} max={20} step={0.5} {...field('lineWidth')} />
          <Field label="Line Type" group>
            <ButtonGroup options={DASH_OPTIONS} {...field('lineDash')} />
          </Field>
        </Section>
      )}
      <ColorSection title={family === 'line' ? 'Line Color' : 'Fill Color'} {...colorRole('fillColor')}>
        {family === 'polygon' && <PercentSlider label="Opacity" {...field('fillOpacity')} />}
      </ColorSection>
      <ColorSection title="Border Color" {...colorRole('borderColor')}>
        <Slider label="Border Thickness" min={0} max={10} step={0.5} {...field('borderWidth')} />
      </ColorSection>
      <ColorSection title="Halo Color" {...colorRole('haloColor')}>
        <Slider label="Halo Strength" min={0} max={20} step={0.5} {...field('haloStrength')} />
      </ColorSection>
    </StyleDialog>
  )
}

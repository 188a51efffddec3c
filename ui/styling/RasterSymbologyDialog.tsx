/*
 * Edits how a raster layer is drawn and shows the requested symbology ahead of the map. A change
 * goes to restyleRaster, and the entry that useRestyles holds for the layer overlays the stored
 * symbology, besides supplying the spinner and the error line. Opacity takes a shorter path and is
 * written straight to the spatial store. The mode decides which sections appear.
 */
import { useLayoutEffect } from 'react'
import { ErrorLine, Field } from '@/core/components/fields'
import { Spinner } from '@/core/components/Spinner'
import { ButtonGroup, type Option } from '@/core/controls/ButtonGroup'
import { fieldsOf } from '@/core/controls/bind'
import { Section } from '@/core/controls/Section'
import { PercentSlider } from '@/core/controls/Slider'
import { StyleDialog } from '@/core/controls/StyleDialog'
import { ToggleRow } from '@/core/controls/ToggleRow'
import type { RasterSymbology } from '@/core/r/protocol'
import { useLayer, useSpatialStore } from '@/layers/spatial-store'
import { BandStatistics } from './BandStatistics'
import { dropFailedRestyle, restyleRaster, useRestyles } from './raster-restyle'
import { BandChoice, LevelList, ModeSection, RampSection, StretchSection } from './raster-sections'
import { defaultRasterSymbology } from './raster-symbology'

const RESAMPLINGS: readonly Option<RasterSymbology['resampling']>[] = [
  { value: 'nearest', label: 'Nearest' },
  { value: 'bilinear', label: 'Bilinear' },
]

/** The bands, stretch and colours of a raster layer. The controls change at once, the map when R has answered. */
export function RasterSymbologyDialog({ layerId, onClose }: { layerId: string | null; onClose(): void }) {
  const layer = useLayer(layerId)
  const restyle = useRestyles((restyles) => (layerId ? restyles[layerId] : undefined))
  // Clears a failure left over from earlier when the dialog gets its layer. A layout effect runs
  // before the browser paints, so the old error does not flash up.
  useLayoutEffect(() => {
    if (layerId) dropFailedRestyle(layerId)
  }, [layerId])
  if (!layer?.raster) return null

  // The sections read this merged copy and build their next change from it. Starting from
  // layer.raster instead would drop a choice that is still under way, such as a new resampling
  // followed at once by a NoData toggle.
  const info = { ...layer.raster, symbology: restyle?.symbology ?? layer.raster.symbology }
  const apply = (symbology: RasterSymbology) => restyleRaster(layer.id, symbology)
  const setOpacity = (opacity: number) => useSpatialStore.getState().setLayerOpacity(layer.id, opacity)
  const field = fieldsOf(info.symbology, apply)
  // "rgb" shows the stretch alone, "singleband" the stretch and the ramp, and "categorical"
  // neither of them but the list of levels.
  const { mode } = info.symbology

  // A reset is worked out from the raster's metadata and sent through apply like any other change,
  // so it too can be pending or fail.
  return (
    <StyleDialog
      key={layer.id}
      title={`Raster Symbology — ${layer.name}`}
      titleAside={restyle?.busy && <Spinner className="size-3.5" />}
      onClose={onClose}
      onReset={() => apply(defaultRasterSymbology(info.meta))}
      withDone
    >
      <ErrorLine className="sticky top-0 z-10 bg-panel px-4 py-2">{restyle?.error}</ErrorLine>
      <ModeSection info={info} apply={apply} />
      <Section title={mode === 'rgb' ? 'Band mapping' : 'Band'}>
        <BandChoice info={info} apply={apply} />
        {/* Another server id means that the raster has changed, and its histogram with it. */}
        <BandStatistics key={info.layerId} layer={layer} info={info} />
        {mode === 'categorical' && <LevelList info={info} />}
      </Section>
      {mode !== 'categorical' && <StretchSection info={info} apply={apply} />}
      {mode === 'singleband' && <RampSection info={info} apply={apply} />}
      <Section title="Rendering">
        <PercentSlider label="Opacity" value={layer.opacity} onChange={setOpacity} />
        <Field label="Resampling" group>
          <ButtonGroup options={RESAMPLINGS} {...field('resampling')} />
        </Field>
        <ToggleRow label="Render NoData as transparent" {...field('nodataTransparent')} />
      </Section>
    </StyleDialog>
  )
}

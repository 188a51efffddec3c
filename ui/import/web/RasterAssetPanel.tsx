/*
 * Chooses between importing the outlines of the matched items and importing the imagery behind
 * them. The second mode also asks which asset to take and from how many items at most. The values
 * live in the parent's form.
 */
import { Field, SegmentedControl, Select } from '@/core/components/fields'
import { Note } from '@/core/controls/Section'
import { CountInput } from '../CountInput'
import type { RasterAsset } from './contract'
import type { ImportForm } from './import-plan'

/**
 * `as const` keeps the values as the literals 'features' and 'raster'; as plain strings they would
 * be too wide for a form that accepts only these modes.
 */
const MODES = [
  { value: 'features', label: 'Footprints (sf)' },
  { value: 'raster', label: 'Raster assets' },
] as const

/**
 * `onChange` takes a part of the form, and each control sends just its own field.
 */
type RasterAssetPanelProps = { assets: RasterAsset[]; form: ImportForm; onChange(change: Partial<ImportForm>): void }

/**
 * Changing the mode sends the mode alone, so the asset and the number of items are still there
 * after a switch to footprints and back. An asset with a title is listed as "key — title", one
 * without by its key.
 */
export function RasterAssetPanel({ assets, form, onChange }: RasterAssetPanelProps) {
  return (
    <div className="flex flex-col gap-2 rounded-md border p-3">
      <SegmentedControl
        label="Import mode"
        className="self-start"
        options={MODES}
        value={form.mode}
        onChange={(mode) => onChange({ mode })}
      />
      {form.mode === 'features' ? (
        <Note>
          Footprints import the matched items' outlines + metadata as an sf table — useful for checking coverage and
          dates before pulling the imagery itself.
        </Note>
      ) : (
        <>
          <div className="flex gap-3">
            <Field stacked label="Asset (band/product)" className="flex-1">
              <Select value={form.assetKey} onChange={({ target }) => onChange({ assetKey: target.value })}>
                {assets.map(({ key, title }) => (
                  <option key={key} value={key}>
                    {title ? `${key} — ${title}` : key}
                  </option>
                ))}
              </Select>
            </Field>
            <Field stacked label="Max items">
              <CountInput
                min={1}
                className="w-28"
                value={form.assetItems}
                onChange={(assetItems) => onChange({ assetItems })}
              />
            </Field>
          </div>
          <Note>
            Reads lazily via /vsicurl/ (no full download). One item → SpatRaster; several → named list. Use the filters
            above to pick which items match.
          </Note>
        </>
      )}
    </div>
  )
}

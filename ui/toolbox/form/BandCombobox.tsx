/*
 * Offers the bands of a raster by index and name, for one choice or several. The dataset name is
 * resolved to its environment through the environment store, and the bands are then looked up in R
 * and remembered. The value stays with the parent as text: one index, or a list such as "1, 3".
 */
import { Select } from '@/core/components/fields'
import { listedObjects } from '@/core/pickers/listed-objects'
import { remembered, useLookUp } from '@/core/pickers/look-up'
import { rClient } from '@/core/r/client'
import { useEnvironmentStore } from '@/core/stores/environment'
import { cols } from '../operations/r-text'
import { Chips } from './Chips'

// The route wants a plain name, which stands here in the place of the path.
const lookUpBands = remembered(async ({ accessPath: name, envName }) => {
  const reply = await rClient.rasterInfo(name, envName)
  // Indices become texts because option values are texts. A failed reply leaves the list empty.
  return reply.success ? reply.bands.map(({ index, name }) => ({ index: String(index), name })) : []
}, [])

type BandComboboxProps = {
  label: string
  value: string
  onChange(value: string): void
  datasetName: string
  multi?: boolean
}

export function BandCombobox({ label, value, onChange, datasetName, multi = false }: BandComboboxProps) {
  const envName = useEnvironmentStore(({ environments }) => listedObjects(environments).get(datasetName)?.envName)
  // An object that isn't listed gives no raster to look up, so only the prompt is offered.
  const rasters = envName ? [{ accessPath: datasetName, envName }] : []
  const bands = rasters.flatMap(useLookUp(lookUpBands, rasters)).filter((band) => band !== undefined)
  // Empty for a single choice, so the joined text in onChange is then just the picked index.
  const chosen = multi ? cols(value) : []
  const prompt = multi ? 'Add band…' : 'Select band…'
  // Until the names are there, a chosen index 3 reads "band 3".
  const nameOf = (index: string) => bands.find((band) => band.index === index)?.name ?? `band ${index}`

  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1.5">
      <Chips chosen={chosen} labelOf={nameOf} onChange={onChange} />
      <Select
        aria-label={label}
        disabled={!datasetName}
        value={multi ? '' : value}
        onChange={({ target }) => onChange([...chosen, target.value].join(', '))}
      >
        <option value="">{datasetName ? prompt : 'Pick a raster first'}</option>
        {bands
          .filter(({ index }) => !chosen.includes(index))
          .map(({ index, name }) => (
            <option key={index} value={index}>
              {index}: {name}
            </option>
          ))}
      </Select>
    </div>
  )
}

/*
 * Edits the spatial settings: the map's initial extent, the attribute popup and the two coordinate
 * reference systems. The controls share one settings store, and a change is first put there and
 * then written out by a save that takes its data from no argument. Choices and toggles save at
 * once. Typed text waits for the field to lose the focus, which is why the settings window blurs
 * an active input before it closes.
 */
import { clamp } from '@/core/clamp'
import { Checkbox, Input, Options, SegmentedControl, Select } from '@/core/components/fields'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import { saveSpatialSettings } from '@/layers/settings-file'
import { CALC_CRS_CHOICES } from '@/toolbox/calc-crs'
import { Hint, Setting } from './parts'

/** The choice of a calculation CRS that is typed instead of picked. */
const CUSTOM = 'custom'

const MODES = [
  { value: 'world', label: 'World' },
  { value: 'user', label: 'User Definable' },
] as const

/**
 * Each limit holds in both directions: 90 allows -90 to 90, and 180 allows -180 to 180.
 */
const BOUNDS = [
  { bound: 'minLat', label: 'Min Latitude', limit: 90 },
  { bound: 'maxLat', label: 'Max Latitude', limit: 90 },
  { bound: 'minLng', label: 'Min Longitude', limit: 180 },
  { bound: 'maxLng', label: 'Max Longitude', limit: 180 },
] as const

/**
 * The store has to change first, because the save is given no values. The change is merged at the
 * top level only, so a nested object such as userExtent must be passed whole.
 */
function changeAndSave(change: Partial<ReturnType<typeof useSpatialSettingsStore.getState>>): void {
  useSpatialSettingsStore.setState(change)
  void saveSpatialSettings()
}

export function InitialExtentPicker() {
  const { initialExtentMode, userExtent } = useSpatialSettingsStore()

  // The fields are uncontrolled, so half-typed numbers such as a lone minus sign never reach the
  // store; this runs on blur.
  function commit(field: HTMLInputElement, { bound, limit }: (typeof BOUNDS)[number]) {
    // A blank or unreadable number field gives NaN. The stored bound then stays as it was.
    if (!Number.isFinite(field.valueAsNumber)) return
    // Typing 95 as Max Latitude gives clamp(95, -90, 90) = 90, and the field shows the corrected
    // number too.
    field.valueAsNumber = clamp(field.valueAsNumber, -limit, limit)
    // The other three bounds are copied along, since the merge would otherwise drop them.
    changeAndSave({ userExtent: { ...userExtent, [bound]: field.valueAsNumber } })
  }

  return (
    <>
      <SegmentedControl
        label="Initial extent"
        options={MODES}
        value={initialExtentMode}
        onChange={(mode) => changeAndSave({ initialExtentMode: mode })}
        className="*:flex-1 [&>[aria-pressed=true]]:text-accent"
      />
      {initialExtentMode === 'user' && (
        <div className="grid grid-cols-2 gap-2">
          {BOUNDS.map((row) => (
            <Setting key={row.bound} label={row.label}>
              {(id) => (
                <Input
                  id={id}
                  type="number"
                  step={0.1}
                  min={-row.limit}
                  max={row.limit}
                  defaultValue={userExtent[row.bound]}
                  onBlur={(event) => commit(event.target, row)}
                />
              )}
            </Setting>
          ))}
        </div>
      )}
    </>
  )
}

export function AttributePopupToggle() {
  // Subscribes to this one flag, so edits of the extent or a CRS don't render the toggle again.
  const isOn = useSpatialSettingsStore((s) => s.showAttributePopup)
  return (
    <div>
      <Checkbox
        checked={isOn}
        onChange={(showAttributePopup) => changeAndSave({ showAttributePopup })}
        className="flex font-medium"
      >
        Attribute popup for new features
      </Checkbox>
      <div className="mt-0.5 pl-5.5">
        <Hint>
          After drawing a new feature's geometry, pop up a small form to fill its attribute values. When off, drawing
          continues uninterrupted and values are entered in the data editor.
        </Hint>
      </div>
    </div>
  )
}

/**
 * Decides between the drop-down and the text field: a code outside the list counts as custom.
 */
const isListed = (crs: string) => CALC_CRS_CHOICES.some(({ value }) => value === crs)

export function CrsSettings() {
  // The custom marker is never stored. Picking it stores an empty code, and the drop-down shows
  // Custom for whatever is not listed. Unlisted text goes to the store with each keystroke and is
  // saved on blur, whereas a listed code is saved at once. The default CRS is also saved on blur,
  // with blank or whitespace replaced by 4326, so it may be empty only while it is being edited.
  const { calcCrs, defaultCrs, setCalcCrs, setDefaultCrs } = useSpatialSettingsStore()
  // A typed code that is in the list hides its field, which then never loses the focus.
  const typeCalcCrs = (typed: string) => (isListed(typed) ? changeAndSave({ calcCrs: typed }) : setCalcCrs(typed))

  return (
    <>
      <Setting
        label="Default calculation CRS (spatial tools)"
        hint="Buffer, overlay, centroid and simplify tools transform into this CRS, compute, and transform back. Auto-detect picks the UTM zone from each dataset's centroid; already projected data is used as-is. Tools can override per run."
      >
        {(id) => (
          <>
            <Select
              id={id}
              value={isListed(calcCrs) ? calcCrs : CUSTOM}
              onChange={({ target }) => changeAndSave({ calcCrs: target.value === CUSTOM ? '' : target.value })}
            >
              <Options of={CALC_CRS_CHOICES} />
              <option value={CUSTOM}>Custom EPSG…</option>
            </Select>
            {!isListed(calcCrs) && (
              <Input
                aria-label="Custom calculation CRS"
                placeholder="EPSG code or CRS string, e.g. 32610"
                value={calcCrs}
                onChange={({ target }) => typeCalcCrs(target.value)}
                onBlur={() => saveSpatialSettings()}
              />
            )}
          </>
        )}
      </Setting>
      <Setting
        label="Default CRS for new geometry"
        hint="Used as the CRS (projected or geographic) of sf geometry columns created in Tervik's data dialogs."
      >
        {(id) => (
          <Input
            id={id}
            className="w-32"
            placeholder="e.g. 4326"
            value={defaultCrs}
            onChange={({ target }) => setDefaultCrs(target.value)}
            onBlur={() => changeAndSave({ defaultCrs: defaultCrs.trim() ? defaultCrs : '4326' })}
          />
        )}
      </Setting>
    </>
  )
}

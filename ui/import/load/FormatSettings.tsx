/*
 * Draws the part of the load dialog that depends on the file format. FORMATS gives the format its
 * kind, SETTINGS turns the kind into a component, and FormatSettings renders that with its own
 * props. No state is held here: a control shows a value of the form and hands a small patch to
 * change, and the next render brings the new value back. Sheets and vector layers are typed until
 * the form holds a list of them, then picked from a select.
 */
import type { ComponentProps, ComponentType } from 'react'
import { Checkbox, Field, Input, SegmentedControl, Select } from '@/core/components/fields'
import { Note, Section } from '@/core/controls/Section'
import { CountInput } from '../CountInput'
import { FORMATS, type FormatClass } from './formats'
import { CUSTOM_DELIMITER, type FormProps } from './use-load-form'

/**
 * Apart from the custom entry, each value is the separator itself, which optionsOf passes on
 * unchanged as the delimiter.
 */
const DELIMITERS = [
  { value: ',', label: 'Comma' },
  { value: '\t', label: 'Tab' },
  { value: ';', label: 'Semicolon' },
  { value: '|', label: 'Pipe' },
  { value: ' ', label: 'Space' },
  { value: CUSTOM_DELIMITER, label: 'Custom' },
]

/**
 * The keys go into form.encoding and from there into the R call; the labels are only shown. The
 * reader of delimited text compares with 'UTF-8' and 'windows-1252' literally, so a renamed key
 * would take another branch there.
 */
const ENCODINGS = { 'UTF-8': 'UTF-8', latin1: 'Latin-1', 'UTF-16': 'UTF-16', 'windows-1252': 'Windows-1252' }

/**
 * The components are declared further down, which works because function declarations are hoisted.
 * As const arrow functions they would throw when this table is built.
 */
const SETTINGS: Record<FormatClass, ComponentType<FormProps>> = {
  tabular: TabularSettings,
  spreadsheet: SpreadsheetSettings,
  spatial: SpatialSettings,
  raster: RasterSettings,
  plain: () => null,
}

export function FormatSettings(props: FormProps) {
  const Settings = SETTINGS[FORMATS[props.form.format].kind]
  return <Settings {...props} />
}

type TextSettingProps = FormProps &
  Pick<ComponentProps<'input'>, 'placeholder' | 'title'> & {
    label: string
    field: 'naStrings' | 'sheet' | 'crsOverride' | 'layerName'
  }

/**
 * Callers spread all their props into this, so form and change are taken out by name and hints
 * keeps only the attributes meant for the input. The computed key makes the patch: field 'sheet'
 * with the text Data gives { sheet: 'Data' }.
 */
function TextSetting({ form, change, label, field, ...hints }: TextSettingProps) {
  return (
    <Field stacked label={label}>
      <Input value={form[field]} onChange={(event) => change({ [field]: event.target.value })} {...hints} />
    </Field>
  )
}

function HeaderRow({ form, change }: FormProps) {
  return (
    <Checkbox className="h-7" checked={form.hasHeader} onChange={(hasHeader) => change({ hasHeader })}>
      Header row
    </Checkbox>
  )
}

function SkipRows({ form, change }: FormProps) {
  return (
    <Field stacked label="Skip rows">
      <CountInput value={form.skipRows} onChange={(skipRows) => change({ skipRows })} />
    </Field>
  )
}

function TabularSettings(props: FormProps) {
  const { form, change } = props
  // TSV has no delimiter control because its reader writes no sep argument. The preset stays in
  // the form while hidden, so it is back after a switch to CSV.
  return (
    <Section title="Tabular settings">
      {form.format !== 'tsv' && (
        <Field stacked group label="Delimiter">
          <SegmentedControl
            label="Delimiters"
            options={DELIMITERS}
            value={form.delimiterPreset}
            onChange={(delimiterPreset) => change({ delimiterPreset })}
          />
          {form.delimiterPreset === CUSTOM_DELIMITER && (
            <Input
              aria-label="Custom delimiter"
              className="w-20 font-mono"
              placeholder="e.g. |"
              maxLength={4}
              value={form.customDelimiter}
              onChange={(event) => change({ customDelimiter: event.target.value })}
            />
          )}
        </Field>
      )}
      <div className="grid grid-cols-[auto_1fr_1fr_1fr] items-end gap-3">
        <HeaderRow {...props} />
        <SkipRows {...props} />
        <Field stacked label="Encoding">
          <Select value={form.encoding} onChange={(event) => change({ encoding: event.target.value })}>
            {Object.entries(ENCODINGS).map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
        <TextSetting
          {...props}
          label="NA strings"
          field="naStrings"
          placeholder="NA, N/A, ..."
          title="Comma-separated list of strings to treat as NA"
        />
      </div>
    </Section>
  )
}

function SpreadsheetSettings(props: FormProps) {
  const { form, change } = props
  // An empty sheet name leaves the sheet argument out of the R call.
  return (
    <Section title="Spreadsheet settings">
      <div className="grid grid-cols-[2fr_1fr_auto] items-end gap-3">
        {form.availableSheets.length > 0 ? (
          <Field stacked label="Sheet">
            <Select value={form.sheet} onChange={(event) => change({ sheet: event.target.value })}>
              {form.availableSheets.map((name) => (
                <option key={name} value={name}>
                  {name}
                </option>
              ))}
            </Select>
          </Field>
        ) : (
          <TextSetting {...props} label="Sheet" field="sheet" placeholder="Sheet1 or 1" />
        )}
        <SkipRows {...props} />
        <HeaderRow {...props} />
      </div>
    </Section>
  )
}

function SpatialSettings(props: FormProps) {
  const { form, change } = props
  // Choosing from the list also clears the error, since the request to choose a layer is shown
  // there. A row count of null gives the name alone, 1 gives "roads (1 row)" and 12 gives "roads
  // (12 rows)". A listed name is used exactly as it is, a typed one is trimmed.
  return (
    <Section title="Spatial settings">
      <div className="grid grid-cols-2 gap-3">
        <TextSetting
          {...props}
          label="CRS override"
          field="crsOverride"
          placeholder="e.g. 4326"
          title="EPSG code to reproject to (blank = use file's CRS)"
        />
        {form.availableLayers.length > 0 ? (
          <Field stacked label="Layer">
            <Select value={form.layerName} onChange={({ target }) => change({ layerName: target.value, error: null })}>
              {form.availableLayers.map(({ name, rows }) => (
                <option key={name} value={name}>
                  {rows === null ? name : `${name} (${rows} ${rows === 1 ? 'row' : 'rows'})`}
                </option>
              ))}
            </Select>
          </Field>
        ) : (
          <TextSetting
            {...props}
            label="Layer"
            field="layerName"
            placeholder="layer name"
            title="Layer name (for multi-layer formats like GeoPackage)"
          />
        )}
      </div>
      <Note>Leave CRS override blank to use the file's native CRS.</Note>
    </Section>
  )
}

/**
 * Both fields are those that SpatialSettings edits, under other labels, so typed text survives a
 * switch between the two kinds. Layers are listed for spatial formats only, hence no select here.
 */
function RasterSettings(props: FormProps) {
  return (
    <Section title="Raster settings">
      <div className="grid grid-cols-2 gap-3">
        <TextSetting
          {...props}
          label="Reproject to"
          field="crsOverride"
          placeholder="e.g. 4326"
          title="EPSG code to warp to on import (blank = keep the file's CRS)"
        />
        <TextSetting
          {...props}
          label="Subdataset"
          field="layerName"
          placeholder="variable name"
          title="Subdataset/variable to read (for NetCDF/HDF containers)"
        />
      </div>
      <Note>Loaded with terra::rast() — lazy, GDAL-backed. Add it to the map from the Spatial Editor.</Note>
    </Section>
  )
}

/*
 * The form for a new table column: name, type, geometry options and a formula to fill it. It holds
 * no form data itself; the values come from `form`, and edits go up through `onChange` as partial
 * changes. The chosen type decides which further fields appear, with the largest set for sf.
 * Fields that are hidden keep their values in the form, so they come back when shown again.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { PLAIN_TYPES, type PlainType } from '@/core/column-types'
import { Button } from '@/core/components/Button'
import { FormulaInput, R_FUNCTIONS } from '@/core/components/FormulaInput'
import { Checkbox, Field, Input, Select } from '@/core/components/fields'
import { RadioGroup } from '@/core/components/RadioGroup'
import { AGR_CHOICES, type ColumnForm } from '@/core/tables/add-column-code'
import { isDataTable, type TableShape } from '@/core/tables/table-shape'
import { GeometryTypeField } from '../GeometryTypeField'

/**
 * `onChange` gets just the fields that changed, and the parent must merge them into the form, or
 * the others would be lost.
 */
type FormProps = { form: ColumnForm; onChange(change: Partial<ColumnForm>): void }

/**
 * Shown as the placeholder for both geometry libraries; plain columns have no example.
 */
const GEOMETRY_FORMULA = 'e.g. sf::st_point(c(lon, lat))  or  sf::st_as_sfc(wkt_col)'

/**
 * One radio group serves two form fields, and `spatialLib` wins over `colType` when both are set.
 * Choosing 'sf' after 'integer' sends `{ spatialLib: 'sf' }` and leaves `colType` at 'integer'.
 * Choosing a plain type must therefore also set `spatialLib` to null, or the group would go on
 * showing the geometry library.
 */
export function ColumnFields({ table, form, onChange }: FormProps & { table: TableShape }) {
  const formulaLabel = (
    <>
      Formula <span className="opacity-70">(optional — leave blank for NA/empty fill)</span>
    </>
  )
  // The formula suggestions put the table's own columns ahead of the R functions. The geometry
  // type is asked for with both sf and geos, but the conversion to an sf object is offered for sf
  // alone, and its checkbox is disabled for a data.table.
  return (
    <>
      <Field label="Column name" stacked>
        <Input
          autoFocus
          placeholder="e.g. new_column"
          value={form.colName}
          onChange={({ target }) => onChange({ colName: target.value })}
        />
      </Field>
      <RadioGroup<PlainType | 'sf' | 'geos'>
        label="Column type"
        groups={[PLAIN_TYPES, ['sf', 'geos']]}
        value={form.spatialLib ?? form.colType}
        onChange={(type) =>
          onChange(type === 'sf' || type === 'geos' ? { spatialLib: type } : { colType: type, spatialLib: null })
        }
      />
      {form.spatialLib && <GeometryTypeField value={form.geomType} onChange={(geomType) => onChange({ geomType })} />}
      {form.spatialLib === 'sf' && <SfFields form={form} onChange={onChange} available={!isDataTable(table)} />}
      {form.spatialLib === 'geos' && (
        <p className="text-muted">geos geometry columns live in a plain data.frame — no object conversion needed.</p>
      )}
      <Field label={formulaLabel} stacked>
        <FormulaInput
          value={form.formula}
          onChange={(formula) => onChange({ formula })}
          suggestions={[...table.columns.map(({ name }) => name), ...R_FUNCTIONS]}
          placeholder={form.spatialLib ? GEOMETRY_FORMULA : undefined}
        />
      </Field>
    </>
  )
}

/**
 * Mounted only while 'sf' is chosen. `available` is false for a data.table, which disables the
 * checkbox and explains why beside it and in the tooltip.
 */
function SfFields({ form, onChange, available }: FormProps & { available: boolean }) {
  // Starts open if a setting other than 'NA' was made earlier, so that it isn't hidden. Being
  // local state, it is worked out again when the user leaves 'sf' and comes back, while the
  // setting itself lives in the form.
  const [showAgr, setShowAgr] = useState(form.agr !== 'NA')
  // CRS and precision stay text as typed, which keeps a blank precision distinct from 0. The
  // placeholder for the geometry column follows the column name and shows 'geom' while that is
  // empty. The AGR choice is read by position, so its options must keep the order of
  // `AGR_CHOICES`; an index outside the list keeps the current value.
  return (
    <>
      <div className="flex" title={available ? undefined : 'st_sf() does not work with data.table'}>
        <Checkbox
          disabled={!available}
          checked={form.convertToSf}
          onChange={(convertToSf) => onChange({ convertToSf })}
        >
          Convert to sf object
          {!available && <span className="text-muted">(unavailable for data.table)</span>}
        </Checkbox>
      </div>
      {form.convertToSf && (
        <div className="ml-1.5 grid gap-2.5 border-l pl-4">
          <Field label="CRS (EPSG code or proj string)" stacked>
            <Input placeholder="4326" value={form.crs} onChange={({ target }) => onChange({ crs: target.value })} />
          </Field>
          <Field label="Geometry column name (optional)" stacked>
            <Input
              placeholder={form.colName || 'geom'}
              value={form.geomColAlias}
              onChange={({ target }) => onChange({ geomColAlias: target.value })}
            />
          </Field>
          <Field label="Precision (0 = default, leave blank to omit)" stacked>
            <Input
              type="number"
              min={0}
              value={form.precision}
              onChange={({ target }) => onChange({ precision: target.value })}
            />
          </Field>
          <Button
            variant="ghost"
            size="xs"
            className="-ml-1.5 justify-self-start"
            aria-expanded={showAgr}
            onClick={() => setShowAgr(!showAgr)}
          >
            {showAgr ? <ChevronDown /> : <ChevronRight />}
            AGR settings
          </Button>
          {showAgr && (
            <Field label="Attribute-geometry relationship applied to all non-geometry columns" stacked>
              <Select
                value={form.agr}
                onChange={({ target }) => onChange({ agr: AGR_CHOICES[target.selectedIndex] ?? form.agr })}
              >
                {AGR_CHOICES.map((choice) => (
                  <option key={choice}>{choice}</option>
                ))}
              </Select>
            </Field>
          )}
        </div>
      )}
    </>
  )
}

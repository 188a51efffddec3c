/*
 * A labelled select for the geometry types of sf, controlled by its parent.
 */
import { SF_GEOM_TYPES, type SfGeomType, sfGeomTypeLabel } from '@/core/column-types'
import { Field, Select } from '@/core/components/fields'

type GeometryTypeFieldProps = { value: SfGeomType; onChange(type: SfGeomType): void; className?: string }

/**
 * The choice is read by its position, so the options must keep the order of `SF_GEOM_TYPES`. An
 * index outside the list leaves the value as it was.
 */
export function GeometryTypeField({ value, onChange, className }: GeometryTypeFieldProps) {
  return (
    <Field stacked label="Geometry type" className={className}>
      <Select value={value} onChange={({ target }) => onChange(SF_GEOM_TYPES[target.selectedIndex] ?? value)}>
        {SF_GEOM_TYPES.map((type) => (
          <option key={type} value={type}>
            {sfGeomTypeLabel(type)}
          </option>
        ))}
      </Select>
    </Field>
  )
}

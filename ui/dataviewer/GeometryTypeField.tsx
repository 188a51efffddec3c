import { Field, Select } from '@/core/components/fields'
import { SF_GEOM_TYPES, type SfGeomType, sfGeomTypeLabel } from './column-types'

type GeometryTypeFieldProps = { value: SfGeomType; onChange(type: SfGeomType): void; className?: string }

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

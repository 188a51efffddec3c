/*
 * Renders the form row for one column of the object to be created: name, type, formula and, for
 * spatial types, a second line of geometry settings. The row keeps no state of its own. Each edit
 * goes up through onChange as a partial column, and the new values come back down as props from
 * the owner of the column list.
 */
import { X } from 'lucide-react'
import { cn } from '@/core/components/cn'
import { FormulaInput, R_FUNCTIONS } from '@/core/components/FormulaInput'
import { Checkbox, Field, Input, Select } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { GeometryTypeField } from '@/dataviewer/GeometryTypeField'
import { type DataKind, isSpatial, isTable, NEW_COLUMN_TYPES, type NewColumn } from './code'

type ColumnRowProps = {
  column: NewColumn
  kind: DataKind
  /**
   * Names of the whole list, this column's own and blank ones included; blanks are filtered out
   * before they become formula suggestions.
   */
  columnNames: string[]
  /**
   * Receives just the edited fields, which the owner has to merge into the column.
   */
  onChange(change: Partial<NewColumn>): void
  /** Absent for the only column. */
  onRemove?(): void
}

/**
 * The example is a placeholder and never a value: a formula left blank stays blank, and buildCode
 * then makes an empty column. The vector check comes first, so a vector gets the plain example
 * even when its type is sf or geos.
 */
function formulaExample(kind: DataKind, type: string): string {
  if (kind === 'vector') return 'seq(1, 10)'
  if (type === 'sf') return 'sf::st_as_sfc(wkt_col, crs = 4326)'
  return type === 'geos' ? 'geos::as_geos_geometry(wkt_col)' : 'seq_len(n) * 2'
}

export function ColumnRow({ column, kind, columnNames, onChange, onRemove }: ColumnRowProps) {
  return (
    <li className={cn('flex flex-col gap-2', isSpatial(column) && 'pb-1')}>
      <div className="flex items-center gap-1.5">
        {kind !== 'vector' && (
          <Input
            aria-label="Column name"
            placeholder="column name"
            className="w-28 flex-none"
            value={column.name}
            onChange={(event) => onChange({ name: event.target.value })}
          />
        )}
        <Select
          aria-label="Type"
          className="w-26 flex-none"
          value={column.type}
          onChange={(event) => onChange({ type: event.target.value })}
        >
          {NEW_COLUMN_TYPES.map((type) => (
            <option key={type}>{type}</option>
          ))}
        </Select>
        <FormulaInput
          className="min-w-0 flex-1"
          value={column.formula}
          onChange={(formula) => onChange({ formula })}
          suggestions={[...columnNames.filter(Boolean), ...R_FUNCTIONS]}
          placeholder={`e.g. ${formulaExample(kind, column.type)}`}
        />
        {onRemove && <IconButton icon={X} label="Remove column" onClick={onRemove} />}
      </div>
      {isSpatial(column) && <GeometryFields column={column} kind={kind} onChange={onChange} />}
    </li>
  )
}

/**
 * A geos column gets the geometry type alone, an sf column also a CRS. The checkbox is further
 * limited to table kinds, since buildCode promotes no column of a vector or matrix. A tick left
 * over from when the column was sf does no harm, because promotion checks the type too.
 */
function GeometryFields({ column, kind, onChange }: Pick<ColumnRowProps, 'column' | 'kind' | 'onChange'>) {
  return (
    <div className="ml-2 flex flex-wrap items-end gap-x-3 gap-y-2 border-l-2 pl-3">
      <GeometryTypeField
        className="w-44"
        value={column.sfGeomType}
        onChange={(sfGeomType) => onChange({ sfGeomType })}
      />
      {column.type === 'sf' && (
        <Field stacked label="CRS (EPSG)" className="w-20">
          <Input
            placeholder="4326"
            value={column.sfCrs}
            onChange={(event) => onChange({ sfCrs: event.target.value })}
          />
        </Field>
      )}
      {column.type === 'sf' && isTable(kind) && (
        <Checkbox className="h-7" checked={column.sfSetAsGeom} onChange={(sfSetAsGeom) => onChange({ sfSetAsGeom })}>
          Set as sf geometry column
        </Checkbox>
      )}
    </div>
  )
}

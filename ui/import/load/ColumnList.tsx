/*
 * Shows the columns of the file to be loaded, first those detected and then those the user adds,
 * with controls for type and formula. It keeps no state of its own: a row reports a patch, the
 * list merges it into a copy of the right array, and the whole array goes out through change.
 * Detected rows can be left out but not renamed or removed; added rows can be both.
 */
import { Eye, EyeOff, Lock, Plus, X } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { COLUMN_TYPES, type ColumnType } from '@/core/column-types'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { FormulaInput, R_FUNCTIONS } from '@/core/components/FormulaInput'
import { Input, Select } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { VirtualList } from '@/core/components/VirtualList'
import type { AddedColumn, LoadColumn } from './load-code'
import { mapRTypeToColumn } from './preview'
import type { FormProps } from './use-load-form'

/**
 * In rem, and equal to the h-8 of a detected row. The virtual list works out positions from this
 * number, so the two have to change together.
 */
const ROW_REM = 2
/**
 * The half row lets a cut-off line show that the list scrolls. Three columns take 6rem; from nine
 * on the height stays at 17rem.
 */
const ROWS_IN_SIGHT = 8.5

type ColumnListProps = Pick<FormProps, 'change'> & {
  columns: readonly LoadColumn[]
  newColumns: readonly AddedColumn[]
}

/** In a low window the list appears below the edge, and the preview would seem to have done nothing. */
function reveal(list: HTMLElement | null): void {
  // React calls this with the element on mounting and with null on unmounting. It is defined
  // outside the component so that the ref stays the same between renders; an inline function would
  // scroll at each edit. With "nearest", a list already in view does not move.
  list?.scrollIntoView({ block: 'nearest' })
}

/** Enter ends a formula here. In the dialog's other fields it loads the file. */
function loadNothing(event: KeyboardEvent): void {
  // Key presses bubble up from all rows to the fieldset. Buttons are exempt because Enter is how
  // the keyboard presses them, and preventing the default would stop the click.
  if (event.key === 'Enter' && !(event.target instanceof HTMLButtonElement)) event.preventDefault()
}

export function ColumnList({ columns, newColumns, change }: ColumnListProps) {
  // Excluded columns are still suggested, and added ones are not.
  const words = [...columns.map(({ name }) => name), ...R_FUNCTIONS]
  // An added column starts without a name and names may repeat for a while, so a random id serves
  // as its key. Keyed by name, the row would be rebuilt at every letter and the field would lose
  // focus.
  const add = () =>
    change({ newColumns: [...newColumns, { id: crypto.randomUUID(), name: '', type: 'character', formula: '' }] })
  return (
    <fieldset ref={reveal} aria-label="Columns" onKeyDown={loadNothing} className="flex min-w-0 scroll-mb-3 flex-col">
      <Heading>Detected columns</Heading>
      {/* Survey files have columns by the thousand. */}
      <div
        className="-mr-3 flex flex-col"
        style={{ height: `${Math.min(columns.length, ROWS_IN_SIGHT) * ROW_REM}rem` }}
      >
        <VirtualList className="min-h-0 flex-1" items={columns} rowHeight={ROW_REM} rowKey={({ name }) => name}>
          {(column, index) => (
            <DetectedRow
              column={column}
              words={words}
              onChange={(patch) => change({ columns: columns.with(index, { ...column, ...patch }) })}
            />
          )}
        </VirtualList>
      </div>
      {newColumns.length > 0 && <Heading>Added columns</Heading>}
      {newColumns.map((column, index) => (
        <AddedRow
          key={column.id}
          column={column}
          words={words}
          onChange={(patch) => change({ newColumns: newColumns.with(index, { ...column, ...patch }) })}
          onRemove={() => change({ newColumns: newColumns.toSpliced(index, 1) })}
        />
      ))}
      <Button variant="ghost" size="xs" className="mt-1 self-start" onClick={add}>
        <Plus /> Add Column
      </Button>
    </fieldset>
  )
}

function Heading({ children }: { children: string }) {
  return <h3 className="mt-1 font-semibold text-2xs text-soft uppercase leading-6 tracking-wider">{children}</h3>
}

export function Badge({ children }: { children: string }) {
  return <span className="flex-none rounded bg-pick px-1.5 text-2xs text-accent leading-5">{children}</span>
}

/**
 * A patch holds only the changed fields; the parent lays it over the column at the row's index.
 */
type RowProps<Column> = { column: Column; words: readonly string[]; onChange(patch: Partial<Column>): void }

/**
 * Excluding a column changes only its include flag. The type and the formula stay in the data
 * while the formula field is hidden, so they return when the column is included again. A geometry
 * column gets a badge in place of both controls.
 */
function DetectedRow({ column, words, onChange }: RowProps<LoadColumn>) {
  const { name, include, isGeometry } = column
  return (
    <fieldset aria-label={name} className="flex h-8 min-w-0 items-center gap-2 pr-3">
      <IconButton
        icon={include ? Eye : EyeOff}
        label={include ? 'Exclude column' : 'Include column'}
        onClick={() => onChange({ include: !include })}
      />
      <span title={name} className={cn('flex w-44 flex-none items-center gap-1.5', !include && 'opacity-50')}>
        <Lock className="size-3 flex-none text-muted" />
        <span className="truncate font-mono">{name}</span>
      </span>
      {isGeometry ? (
        <Badge>geometry</Badge>
      ) : (
        <TypeSelect value={column.type} disabled={!include} onChange={(type) => onChange({ type })} />
      )}
      {include && !isGeometry && (
        <FormulaInput
          value={column.formula}
          suggestions={words}
          placeholder={`e.g. log(${name})`}
          onChange={(formula) => onChange({ formula })}
        />
      )}
    </fieldset>
  )
}

/**
 * The name field takes the focus when the row appears, so the user can type right after adding.
 */
function AddedRow({ column, words, onChange, onRemove }: RowProps<AddedColumn> & { onRemove(): void }) {
  return (
    <fieldset aria-label="Added column" className="flex h-8 min-w-0 items-center gap-2">
      <Input
        autoFocus
        className="w-52 flex-none font-mono"
        placeholder="column name"
        value={column.name}
        onChange={(event) => onChange({ name: event.target.value })}
      />
      <TypeSelect value={column.type} onChange={(type) => onChange({ type })} />
      <FormulaInput
        value={column.formula}
        suggestions={words}
        placeholder="e.g. col1 + col2"
        onChange={(formula) => onChange({ formula })}
      />
      <IconButton icon={X} label="Remove column" onClick={onRemove} />
    </fieldset>
  )
}

type TypeSelectProps = { value: ColumnType; disabled?: boolean; onChange(type: ColumnType): void }

/**
 * The handler is taken out of the props because they are spread last; left in, it would replace
 * the wrapped one and receive the raw event. The element reports a plain string, which is mapped
 * back to a column type.
 */
function TypeSelect({ onChange, ...props }: TypeSelectProps) {
  return (
    <Select
      aria-label="Type"
      className="w-28 flex-none"
      onChange={(event) => onChange(mapRTypeToColumn(event.target.value))}
      {...props}
    >
      {COLUMN_TYPES.map((type) => (
        <option key={type}>{type}</option>
      ))}
    </Select>
  )
}

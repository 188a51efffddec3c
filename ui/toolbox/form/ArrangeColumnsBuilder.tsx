/*
 * Edits the sort columns of a tool as numbered rows, each with a column and a direction. RowList
 * holds the rows and gives each one its key and a way to replace it; a change passes a whole new
 * key, so the other field must be spread in.
 */
import { SegmentedControl } from '@/core/components/fields'
import { DEFAULT_ARRANGE_COLUMN } from '../conditions'
import type { ColumnPickerProps } from './picker-props'
import { ColumnSelect, RowList } from './RowList'

const TEXTS = { empty: 'No sort columns yet — add one below.', add: 'Add Sort Column', remove: 'Remove sort column' }

const DIRECTIONS = [
  { value: 'asc', label: '↑ Asc', title: 'Sort ascending (A → Z, 1 → 9)' },
  { value: 'desc', label: '↓ Desc', title: 'Sort descending (Z → A, 9 → 1)' },
] as const

/**
 * The order of the rows matters: the first column sorts, and later ones only break ties, hence the
 * visible numbers.
 */
export function ArrangeColumnsBuilder(props: ColumnPickerProps) {
  return (
    <RowList {...props} blank={DEFAULT_ARRANGE_COLUMN} texts={TEXTS}>
      {(key, replace, index) => (
        <>
          <span className="w-4 flex-none text-muted tabular-nums">{index + 1}.</span>
          <ColumnSelect
            label="Column"
            columns={props.columns}
            value={key.col}
            onChange={(col) => replace({ ...key, col })}
          />
          <SegmentedControl
            label="Direction"
            className="flex-none"
            options={DIRECTIONS}
            value={key.dir}
            onChange={(dir) => replace({ ...key, dir })}
          />
        </>
      )}
    </RowList>
  )
}

/*
 * Edits the conditions of a row filter, one row each: a column, an operator and, where the
 * operator takes one, a right-hand side. RowList owns reading and writing the JSON text; the parts
 * here get one condition and a `replace` that puts a changed copy in its place, so no component
 * keeps state of its own. The dialect decides the wording, the operators on offer and whether
 * another column can be compared with.
 */
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { Input, Options, SegmentedControl, Select } from '@/core/components/fields'
import {
  DEFAULT_CONDITION,
  FILTER_OPERATORS,
  type FilterCondition,
  getOpRhs,
  QUERY_OPERATORS,
  withOperator,
} from '../conditions'
import type { ColumnPickerProps } from './picker-props'
import { ColumnSelect, RowList } from './RowList'

/**
 * The keys of `hints` are the kinds of right-hand side that getOpRhs tells apart. The kind 'none'
 * needs no hint, because RightSide has returned before it looks one up.
 */
const DIALECTS = {
  toolbox: {
    empty: 'No conditions yet — add one below.',
    hints: { set: 'a, b, c  (comma-separated)', value: 'value', 'value-or-column': 'value or NA / TRUE / FALSE' },
  },
  query: {
    empty: 'No conditions — add one below.',
    hints: { set: 'a, b, c', value: 'value', 'value-or-column': 'value' },
  },
}

/**
 * The values are what a condition stores in `rhsType`; `as const` keeps them as literals, so that
 * `onChange` passes on a type that fits that field.
 */
const SIDES = [
  { value: 'value', label: 'val', title: 'Compare to a literal value' },
  { value: 'column', label: 'col', title: 'Compare to another column' },
] as const

/**
 * The Set keeps each group's first appearance, so the groups follow the order of FILTER_OPERATORS
 * even if a group's operators aren't adjacent there: groups A, B, A give A, then B, with both A
 * entries under the first. Built once, when the module loads.
 */
const GROUPED_OPTIONS = [...new Set(FILTER_OPERATORS.map(({ group }) => group))].map((name) => (
  <optgroup key={name} label={name}>
    <Options of={FILTER_OPERATORS.filter(({ group }) => group === name)} />
  </optgroup>
))

type RowProps = { condition: FilterCondition; replace(condition: FilterCondition): void }

/**
 * The operator between two rows is stored in the lower one, as its `joinOp`. RowList draws no
 * joint above the first row, so the `joinOp` of that row can't be seen or toggled here.
 */
function Joint({ condition, replace }: RowProps) {
  const isAnd = condition.joinOp === 'AND'
  return (
    <div className="flex items-center gap-2 before:flex-1 before:border-t after:flex-1 after:border-t">
      <Button
        variant="secondary"
        size="xs"
        title="Click to toggle AND / OR"
        className={cn('h-5 w-11 font-semibold text-2xs', isAnd ? 'text-accent' : 'text-warning')}
        onClick={() => replace({ ...condition, joinOp: isAnd ? 'OR' : 'AND' })}
      >
        {condition.joinOp}
      </Button>
    </div>
  )
}

function RightSide({
  condition,
  replace,
  columns,
  dialect,
}: RowProps & Pick<ColumnPickerProps, 'columns' | 'dialect'>) {
  // The kind of right-hand side follows from the operator at each render and isn't stored in the
  // condition.
  const rhs = getOpRhs(condition.op)
  if (rhs === 'none') return null
  // The switch between value and column needs both an operator that allows either and the toolbox
  // dialect, but what is drawn after it depends on `rhsType` alone. `rhsVal` and `rhsCol` are
  // separate, so going from val to col and back brings the typed value up again.
  return (
    <>
      {rhs === 'value-or-column' && dialect === 'toolbox' && (
        <SegmentedControl
          label="Compare to"
          className="flex-none"
          options={SIDES}
          value={condition.rhsType}
          onChange={(rhsType) => replace({ ...condition, rhsType })}
        />
      )}
      {condition.rhsType === 'column' ? (
        <ColumnSelect
          label="Other column"
          columns={columns}
          value={condition.rhsCol}
          onChange={(rhsCol) => replace({ ...condition, rhsCol })}
        />
      ) : (
        <Input
          aria-label="Value"
          placeholder={DIALECTS[dialect].hints[rhs]}
          value={condition.rhsVal}
          onChange={({ target }) => replace({ ...condition, rhsVal: target.value })}
        />
      )}
    </>
  )
}

/** A query offers fewer operators, and compares with values only. */
export function FilterConditionsBuilder(props: ColumnPickerProps) {
  // The whole of `props` goes on to RowList, and these two are taken out because the rows need
  // them as well.
  const { columns, dialect } = props
  return (
    <RowList
      {...props}
      blank={DEFAULT_CONDITION}
      texts={{ empty: DIALECTS[dialect].empty, add: 'Add Condition', remove: 'Remove condition' }}
      joint={(condition, replace) => <Joint condition={condition} replace={replace} />}
    >
      {(condition, replace) => (
        <>
          <ColumnSelect
            label="Column"
            columns={columns}
            value={condition.col}
            onChange={(col) => replace({ ...condition, col })}
          />
          <Select
            aria-label="Operator"
            className="w-38 flex-none"
            value={condition.op}
            onChange={({ target }) => replace(withOperator(condition, target.value))}
          >
            {dialect === 'toolbox' ? GROUPED_OPTIONS : <Options of={QUERY_OPERATORS} />}
          </Select>
          <div className="flex min-w-0 flex-[1.9] items-center gap-1.5">
            <RightSide condition={condition} replace={replace} columns={columns} dialect={dialect} />
          </div>
        </>
      )}
    </RowList>
  )
}

/*
 * Lets the user choose a dataset and lists its variables as chips, which are clicked or dragged to
 * map them. A click hands the column's name to the parent. A drag carries the name in the
 * browser's drag data, while the variable's type goes to the parent by callback. Only the filter
 * text is held here.
 */
import { useState } from 'react'
import { EmptyState, SearchBox } from '@/core/components/Panel'
import { containing } from '@/core/components/use-option-list'
import { VirtualList } from '@/core/components/VirtualList'
import { Section } from '@/core/controls/Section'
import { DatasetCombobox } from '@/core/pickers/DatasetCombobox'
import { TypeBadge } from './TypeBadge'
import { type Columns, getVarType, type VarType } from './var-types'

type ChipActions = {
  onAssign(column: string): void
  /** The type of the variable that is being dragged; none once the drag has ended. */
  onDrag(type: VarType | undefined): void
}

type VariablesColumnProps = ChipActions & { dataset: string; columns: Columns; onDatasetChange(text: string): void }

export function VariablesColumn({ dataset, columns, onDatasetChange, ...actions }: VariablesColumnProps) {
  // Stays as it is when the dataset changes, so the new columns are filtered by the same text.
  const [filter, setFilter] = useState('')
  return (
    <div className="flex flex-col">
      <Section title="Dataset">
        <DatasetCombobox aria-label="Dataset" value={dataset} onChange={onDatasetChange} />
        {columns.length > 0 && <SearchBox placeholder="Filter variables…" value={filter} onChange={setFilter} />}
      </Section>
      {dataset === '' ? (
        <EmptyState title="Select a dataset to see variables" />
      ) : (
        <VirtualList
          items={containing(columns, filter, ({ name }) => name)}
          rowHeight={1.75}
          className="min-h-0 flex-1 px-2"
        >
          {(column) => <VarChip {...column} {...actions} />}
        </VirtualList>
      )}
      <p className="flex-none border-t px-2 py-2 text-center text-2xs text-muted">
        Drag variables onto aesthetic slots →
      </p>
    </div>
  )
}

function VarChip({ name, type, onAssign, onDrag }: Columns[number] & ChipActions) {
  // The badge and the drag use this short type; the tooltip keeps the column's type as it was
  // given.
  const varType = getVarType(type)
  return (
    <button
      type="button"
      draggable
      title={`${name} (${type})`}
      className="flex h-7 w-full cursor-grab items-center gap-2 rounded-md px-2 transition-colors hover:bg-hover active:bg-press"
      onClick={() => onAssign(name)}
      onDragStart={({ dataTransfer }) => {
        dataTransfer.setData('text/plain', name)
        // A drop target that asks for another effect, such as a move, gets no drop.
        dataTransfer.effectAllowed = 'copy'
        // Browsers hide the drag data from targets until the drop, so the type has to travel this
        // way to be known during the drag.
        onDrag(varType)
      }}
      onDragEnd={() => onDrag(undefined)}
    >
      <TypeBadge type={varType} />
      <span className="truncate">{name}</span>
    </button>
  )
}

/*
 * Gives list-like fields a shared editor: rows that can be changed, removed and added, and a
 * column picker to put in them. The JSON text in `value` is the single source. It is parsed at
 * each render, and every edit serialises a new list into `onChange`, so a change shows once the
 * parent passes the new text back. The caller supplies the controls of a row as a function and a
 * blank item for new rows.
 */
import { Plus, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '@/core/components/Button'
import { Select } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { readList } from '../conditions'
import { type ColumnPickerProps, columnPrompt } from './picker-props'

type RowListProps<Item> = Pick<ColumnPickerProps, 'value' | 'onChange' | 'columns'> & {
  blank: Item
  texts: { empty: string; add: string; remove: string }
  /** What stands above every row but the first. */
  joint?(item: Item, replace: (item: Item) => void): ReactNode
  children(item: Item, replace: (item: Item) => void, index: number): ReactNode
}

/** Edits a list of records, which the field holds as JSON text, as rows of controls. */
export function RowList<Item>({ value, onChange, columns, blank, texts, joint, children }: RowListProps<Item>) {
  // `blank` goes to the reader too, besides serving as the row that the add button appends.
  const items = readList(value, blank)
  const write = (next: readonly Item[]) => onChange(JSON.stringify(next))
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1.5">
      {items.length === 0 && <p className="text-muted italic">{texts.empty}</p>}
      {items.map((item, index) => {
        // Bound to this row's position in the list of this render. `with` returns a copy, so
        // `items` itself is never changed.
        const replace = (next: Item) => write(items.with(index, next))
        // The items carry no id, so the position serves as key. A key made from the content would
        // change at each keystroke, and the input would be remounted and lose its focus.
        return (
          <div key={index} className="flex flex-col gap-1.5">
            {index > 0 && joint?.(item, replace)}
            <div className="flex items-center gap-1.5">
              {children(item, replace, index)}
              <IconButton icon={X} label={texts.remove} onClick={() => write(items.toSpliced(index, 1))} />
            </div>
          </div>
        )
      })}
      <Button
        variant="outline"
        size="xs"
        className="self-start pr-2"
        disabled={!columns}
        onClick={() => write([...items, blank])}
      >
        <Plus />
        {texts.add}
      </Button>
    </div>
  )
}

/**
 * Picks one column by name, with the empty text for none. Null columns disable it and change the
 * prompt.
 */
export function ColumnSelect({ label, value, onChange, columns }: Omit<ColumnPickerProps, 'dialect'>) {
  const names = columns?.map(({ name }) => name) ?? []
  // A name that the dataset doesn't have is still in the code, so it stays in sight.
  const shown = value && !names.includes(value) ? [value, ...names] : names
  // With the value 'b' and the columns a and c, the list reads b, a, c; once b is a column of the
  // dataset, it keeps its own place.
  return (
    <Select
      aria-label={label}
      className="flex-1"
      disabled={!columns}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    >
      <option value="">{columnPrompt(columns !== null)}</option>
      {shown.map((name, index) => (
        <option key={index} value={name}>
          {name}
        </option>
      ))}
    </Select>
  )
}

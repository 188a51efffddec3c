import { Popover } from 'radix-ui'
import type { ReactElement, ReactNode } from 'react'
import { cn } from './cn'
import { reveal } from './reveal'
import type { OptionListState } from './use-option-list'
import { VirtualList } from './VirtualList'

const MAX_HEIGHT_REM = 15.5

type OptionListProps<Item> = {
  list: OptionListState<Item>
  /** The field under which the list hangs. */
  anchor: ReactElement
  /** Stands in place of an open list without entries. Without it, nothing is drawn then. */
  empty?: ReactNode
  /** In rem. */
  rowHeight?: number
  className?: string
  children(item: Item): ReactNode
}

/** The list of a `useOptionList`, floating above everything. Only the rows in sight are drawn. */
export function OptionList<Item>({ list, anchor, empty, rowHeight, className, children }: OptionListProps<Item>) {
  const { id, items } = list
  return (
    <Popover.Root open={list.isOpen && (items.length > 0 || Boolean(empty))}>
      <Popover.Anchor asChild>{anchor}</Popover.Anchor>
      <Popover.Portal>
        <Popover.Content
          id={id}
          role="listbox"
          align="start"
          sideOffset={2}
          className={cn('floating z-60 w-(--radix-popover-trigger-width) p-1 text-xs', className)}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onEscapeKeyDown={() => list.dismiss('escape')}
          onPointerDownOutside={(event) => event.target !== list.input.current && list.dismiss('outside')}
          // The focus stays in the field.
          onMouseDown={(event) => event.preventDefault()}
          // A dialog stops the wheel everywhere outside its own frame.
          onWheel={(event) => event.stopPropagation()}
        >
          {items.length === 0 ? (
            <p className="px-2 text-muted leading-6">{empty}</p>
          ) : (
            <OptionRows list={list} rowHeight={rowHeight}>
              {children}
            </OptionRows>
          )}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

type OptionRowsProps<Item> = Pick<OptionListProps<Item>, 'list' | 'rowHeight' | 'children'>

/** The rows alone, for a picker whose field lies inside its own panel. */
export function OptionRows<Item>({ list, rowHeight = 1.5, children }: OptionRowsProps<Item>) {
  const { id, items, active } = list
  return (
    <div style={{ height: `${Math.min(items.length * rowHeight, MAX_HEIGHT_REM)}rem` }}>
      <VirtualList items={items} rowHeight={rowHeight} keepIndex={active} className="h-full">
        {(item, index) => (
          <div
            ref={index === active ? reveal : undefined}
            id={`${id}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={index === active}
            className="flex items-center gap-2 overflow-hidden whitespace-nowrap rounded pr-3 pl-2 aria-selected:bg-pick"
            style={{ height: `${rowHeight}rem` }}
            onMouseMove={() => list.setActive(index)}
            onMouseDown={() => list.pick(item)}
          >
            {children(item)}
          </div>
        )}
      </VirtualList>
    </div>
  )
}

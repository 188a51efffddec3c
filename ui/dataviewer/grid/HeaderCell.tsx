/*
 * Draws one column header and, where a sheet is given, a grip at its right edge that resizes the
 * column. A press on the grip starts a drag, and each move writes the new width to the sheet.
 */
import type { ComponentProps, MouseEvent } from 'react'
import { cn } from '@/core/components/cn'
import { startDrag } from '@/core/components/drag'
import { useThemeStore } from '@/core/themes/store'
import type { Sheet } from './sheet'
import type { DrawnColumn } from './use-drawn-columns'

type Props = ComponentProps<'th'> & {
  column: DrawnColumn
  /** Given for a column that can be resized. */
  sheet?: Sheet
}

function startResize(press: MouseEvent, sheet: Sheet, column: number) {
  // The press is the grip's alone: twice on a header, it would start to drag the column.
  press.stopPropagation()
  // Read once at the press, because every move adds its distance to this same starting width.
  const width = sheet.state.colWidths[column] ?? 0
  startDrag(press, {
    cursor: 'col-resize',
    // Widths are kept at a UI scale of 1: at a scale of 2, dragging by 100 pixels widens the
    // column by 50.
    onMove: ({ dx }) => sheet.setWidth(column, width + dx / useThemeStore.getState().uiScale),
  })
}

/**
 * A `style` among the other props replaces that of the column, while `className` is merged.
 */
export function HeaderCell({ column, sheet, className, children, ...props }: Props) {
  return (
    <th
      scope="col"
      aria-colindex={column.position + 2}
      style={column.style}
      className={cn(
        'relative flex min-w-0 flex-col justify-center px-2 py-0 font-semibold leading-4',
        column.alignRight ? 'items-end text-right' : 'items-start text-left',
        className,
      )}
      {...props}
    >
      {children}
      {sheet && (
        <span
          data-grip
          className="absolute inset-y-0 right-0 w-1.5 cursor-col-resize after:absolute after:inset-y-2.5 after:right-0 after:w-px after:bg-line hover:after:inset-y-0 hover:after:w-0.5 hover:after:bg-accent"
          onPointerDown={(press) => startResize(press, sheet, column.index)}
        />
      )}
    </th>
  )
}

/*
 * Shows a geometry value as text, with a pencil button that appears on hover or focus and starts
 * drawing for that row. It also outlines the cell while the active editing session is drawing this
 * very geometry. Drawing and the context menu are both handed to the map links with the row and
 * column.
 */
import { Pencil } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { sameObject } from '@/editing/session'
import { selectActiveSession, useGeometryEditStore } from '@/editing/store'
import type { Row } from '../grid/sheet'
import type { DrawnColumn } from '../grid/use-drawn-columns'
import type { ViewedObject } from '../viewed-object'
import type { MapLinks } from './use-map-links'

type Props = { object: ViewedObject; row: number; held: Row; column: DrawnColumn; map: MapLinks }

export function GeometryCell({ object, row, held, column, map }: Props) {
  // The selector returns a plain boolean, so a cell renders again only when its own answer flips,
  // not on each change in the store. Without a session the column name is undefined and the answer
  // is false.
  const isBeingDrawn = useGeometryEditStore((state) => {
    const session = selectActiveSession(state)
    if (session?.columnName !== column.name) return false
    // A database row is recognised by its key, which still fits when its position changes; a row
    // of an object in R has only its position to go by.
    return session.databaseRow
      ? session.accessPath === object.accessPath && session.databaseRow.key === held.key
      : sameObject(session, object) && session.currentRow === row
  })
  const text = held.cells[column.index]
  const label = text === 'NA' ? 'Draw geometry for this row' : 'Redraw geometry for this row'

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu only repeats the button inside
    <div
      aria-current={isBeingDrawn || undefined}
      className={cn(
        'absolute inset-0 flex items-center gap-1 pr-1 pl-2',
        isBeingDrawn && 'inset-ring-2 inset-ring-accent',
      )}
      onContextMenu={(event) => map.openGeometryMenu(event, row, column)}
    >
      <span className="flex-1 truncate">{text}</span>
      <Button
        variant="ghost"
        size="icon"
        title={label}
        aria-label={label}
        className="size-5 rounded opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100"
        onClick={(event) => {
          // Keeps the click from also reaching the click handlers of the elements around the cell.
          event.stopPropagation()
          map.drawRow(event, row, column)
        }}
      >
        <Pencil className="size-3" />
      </Button>
    </div>
  )
}

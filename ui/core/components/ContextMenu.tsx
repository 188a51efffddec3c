import { DropdownMenu as Radix } from 'radix-ui'
import { useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { cn } from './cn'
import { MENU_SURFACE, MenuItem, MenuSeparator, Submenu } from './DropdownMenu'

type MenuAction = { label: string; onClick?(): void; disabled?: boolean; destructive?: boolean }
export type ContextMenuItem = (MenuAction & { separator?: false; submenu?: MenuAction[] }) | Separator
type Separator = { separator: true; label?: string }

type ContextMenuProps = { x: number; y: number; items: ContextMenuItem[]; onClose(): void }

/** How far the menu moves along one axis: to the pointer's other side when it wouldn't fit, never past 0. */
const shift = (pointer: number, size: number, room: number) => (pointer + size > room ? -Math.min(size, pointer) : 0)

/** A menu at a point of the window. The caller removes it on `onClose`. */
export function ContextMenu({ x, y, items, onClose }: ContextMenuProps) {
  const [menu, setMenu] = useState<HTMLElement | null>(null)
  const [offset, setOffset] = useState({ x: 0, y: 0 })
  const [owner] = useState(() => document.activeElement)
  // Before the entry acts, so that a dialog it opens knows where the focus belongs.
  const returnFocus = () => owner instanceof HTMLElement && owner.focus({ preventScroll: true })

  useLayoutEffect(() => {
    if (menu) setOffset({ x: shift(x, menu.offsetWidth, innerWidth), y: shift(y, menu.offsetHeight, innerHeight) })
  }, [menu, x, y])

  return createPortal(
    <Radix.Root open modal={false} onOpenChange={onClose}>
      <Radix.Trigger aria-label="Context menu" tabIndex={-1} className="fixed" style={{ left: x, top: y }} />
      <Radix.Content
        ref={setMenu}
        align="start"
        avoidCollisions={false}
        updatePositionStrategy="always"
        alignOffset={offset.x}
        sideOffset={offset.y}
        className={cn(MENU_SURFACE, 'max-h-screen')}
        onCloseAutoFocus={(event) => event.preventDefault()}
        // React carries events through the portal to the row that opened the menu.
        onClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => event.stopPropagation()}
        onContextMenu={(event) => {
          event.preventDefault()
          event.stopPropagation()
        }}
      >
        {entries(items, returnFocus)}
      </Radix.Content>
    </Radix.Root>,
    document.body,
  )
}

function entries(items: ContextMenuItem[], beforeAction: () => void) {
  return items.map((item, index) => {
    if (item.separator) return <MenuSeparator key={index} />
    if (item.submenu?.length) {
      return (
        <Submenu key={index} label={item.label} disabled={item.disabled}>
          {entries(item.submenu, beforeAction)}
        </Submenu>
      )
    }
    const act = () => {
      beforeAction()
      item.onClick?.()
    }
    return (
      <MenuItem key={index} disabled={item.disabled} onSelect={act}>
        <span className={cn('overflow-hidden text-ellipsis whitespace-pre', item.destructive && 'text-error')}>
          {item.label}
        </span>
      </MenuItem>
    )
  })
}

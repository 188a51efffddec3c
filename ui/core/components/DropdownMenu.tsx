/*
 * Styles Radix dropdown menus and supplies the rows that go inside them. `DropdownMenu` ties a
 * trigger to a floating surface, and its children are built from the row components, which need
 * the Radix menu around them. The surface and row classes are shared, so that nested and context
 * menus look the same.
 */
import { Check, ChevronRight, type LucideIcon } from 'lucide-react'
import { DropdownMenu as Radix } from 'radix-ui'
import type { ComponentProps, ReactElement, ReactNode } from 'react'
import { cn } from './cn'

/**
 * Above a dialog's z-50 and below a tooltip's z-70, so a menu opened from a dialog isn't covered
 * by it.
 */
export const MENU_SURFACE = 'floating z-60 min-w-35 max-w-96 overflow-y-auto p-1 text-xs outline-none'
/**
 * The open state matters for a submenu's row, which stays tinted while its submenu shows.
 */
const MENU_ROW = `flex h-6 flex-none items-center gap-2 rounded px-2 outline-none data-highlighted:bg-pick
  data-disabled:text-muted data-disabled:opacity-70 data-[state=open]:bg-hover`
/**
 * Radix measures the room left in the window; a longer menu scrolls.
 */
const FITS_WINDOW = 'max-h-(--radix-dropdown-menu-content-available-height)'

type DropdownMenuProps = {
  /** The button that opens the menu. */
  trigger: ReactElement
  /**
   * Without it Radix keeps the state; with it the caller must follow `onOpenChange`.
   */
  open?: boolean
  onOpenChange?(open: boolean): void
  align?: 'start' | 'end'
  side?: 'top' | 'bottom'
  /** False: the trigger doesn't get the focus when the menu closes. */
  returnFocus?: boolean
  className?: string
  children: ReactNode
}

export function DropdownMenu({
  trigger,
  open,
  onOpenChange,
  align = 'start',
  side,
  returnFocus = true,
  className,
  children,
}: DropdownMenuProps) {
  // On closing, Radix may focus the trigger only if `returnFocus` is true and the focus has fallen
  // to the body. If an entry moved it to a field, the default is prevented and the field keeps it.
  return (
    <Radix.Root modal={false} open={open} onOpenChange={onOpenChange}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          className={cn(MENU_SURFACE, FITS_WINDOW, 'animate-appear', className)}
          // What the chosen entry focused keeps the focus.
          onCloseAutoFocus={(event) =>
            (returnFocus && document.activeElement === document.body) || event.preventDefault()
          }
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

type MenuItemProps = ComponentProps<typeof Radix.Item> & { icon?: LucideIcon }

/** `onSelect` runs the entry; the menu then closes unless the event's default was prevented. */
export function MenuItem({ icon: Icon, className, children, ...props }: MenuItemProps) {
  return (
    <Radix.Item className={cn(MENU_ROW, className)} {...props}>
      {Icon && <Icon className="size-3.5 text-muted" />}
      {children}
    </Radix.Item>
  )
}

/** An entry with a tick; the menu stays open when it is toggled. */
export function MenuCheckItem({ className, children, ...props }: ComponentProps<typeof Radix.CheckboxItem>) {
  // An `onSelect` among the props replaces the one that holds the menu open. The unticked mark is
  // invisible, not absent, so labels stay aligned.
  return (
    <Radix.CheckboxItem className={cn(MENU_ROW, className)} onSelect={(event) => event.preventDefault()} {...props}>
      <Check className={cn('size-3.5 text-accent', !props.checked && 'invisible')} />
      {children}
    </Radix.CheckboxItem>
  )
}

export function Submenu({ label, disabled, children }: { label: string; disabled?: boolean; children: ReactNode }) {
  return (
    <Radix.Sub>
      <Radix.SubTrigger disabled={disabled} className={MENU_ROW}>
        <span className="flex-1 truncate">{label}</span>
        <ChevronRight className="-mr-1 size-3.5 text-muted" />
      </Radix.SubTrigger>
      <Radix.Portal>
        <Radix.SubContent sideOffset={4} alignOffset={-5} className={cn(MENU_SURFACE, FITS_WINDOW)}>
          {children}
        </Radix.SubContent>
      </Radix.Portal>
    </Radix.Sub>
  )
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <Radix.Label className="px-2 py-1 text-2xs text-muted">{children}</Radix.Label>
}

export function MenuSeparator() {
  // The negative margin cancels the surface's padding, so the line reaches both edges.
  return <Radix.Separator className="-mx-1 my-1 h-px bg-line" />
}

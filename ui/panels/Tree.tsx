import { ChevronRight } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { cn } from '@/core/components/cn'
import { VirtualList } from '@/core/components/VirtualList'
import { type TreeRow, treeStep } from './tree-keys'

/** In rem. */
export const ROW_HEIGHT = 1.5

export type MenuPlace = { x: number; y: number; onClose(): void }

type TreeProps<Row> = {
  label: string
  rows: readonly Row[]
  rowHeight?(row: Row): number
  onToggle(row: Row): void
  /** Enter or Space on a row that can't be unfolded. */
  onActivate?(row: Row): void
  onDoubleClick?(row: Row): void
  /** Rows for which this is false fold on a double click, or on a click on their chevron. */
  foldsOnClick?(row: Row): boolean
  /** The row's context menu; null for a row that has none. */
  menu(row: Row, place: MenuPlace): ReactNode
  children(row: Row): ReactNode
}

const rowKey = ({ key }: TreeRow) => key
const isOnChevron = ({ target }: MouseEvent) => target instanceof Element && target.closest('[data-chevron]') !== null

/** The one row that Tab reaches. When it goes, the row that takes its place follows it. */
function useCurrentRow(rows: readonly TreeRow[], isCovered: boolean) {
  const element = useRef<HTMLDivElement>(null)
  const [chosen, setChosen] = useState<{ key: string; index: number } | null>(null)
  const found = chosen ? rows.findIndex(({ key }) => key === chosen.key) : 0
  const index = found >= 0 ? found : Math.min(chosen?.index ?? 0, rows.length - 1)
  const followedKey = chosen && rows[index]?.key

  useEffect(() => {
    // A menu that closes and a row that goes leave the focus nowhere.
    const isFocusLost = document.activeElement === document.body
    if (followedKey && !isCovered && isFocusLost) element.current?.focus({ preventScroll: true })
  }, [followedKey, isCovered])

  const choose = (index: number) => setChosen({ key: rows[index]?.key ?? '', index })
  function goTo(index: number) {
    flushSync(() => choose(index))
    element.current?.focus({ preventScroll: true })
    element.current?.scrollIntoView({ block: 'nearest' })
  }
  return { element, index, choose, goTo }
}

/** The tree of every workspace panel: drawn only where it is seen, and worked by pointer or keyboard. */
export function Tree<Row extends TreeRow>(props: TreeProps<Row>) {
  const { label, rows, rowHeight, onToggle, onActivate, foldsOnClick = () => true, menu, children } = props
  const [opened, setOpened] = useState<{ key: string; x: number; y: number } | null>(null)
  const menuRow = opened && rows.find(({ key }) => key === opened.key)
  const openMenu = menuRow && menu(menuRow, { x: opened.x, y: opened.y, onClose: () => setOpened(null) })
  if (opened && !openMenu) setOpened(null)
  const current = useCurrentRow(rows, opened !== null)

  function onKeyDown(event: KeyboardEvent, row: Row, index: number) {
    if (event.target !== event.currentTarget || event.ctrlKey || event.metaKey || event.altKey) return
    const isMainKey = event.key === 'Enter' || event.key === ' '
    const step = isMainKey && row.expanded !== undefined ? 'toggle' : treeStep(rows, index, event.key)
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
      const { left, width, bottom } = event.currentTarget.getBoundingClientRect()
      setOpened({ key: row.key, x: left + width / 4, y: bottom })
    } else if (step === 'toggle') onToggle(row)
    else if (step !== null) current.goTo(step)
    else if (isMainKey) onActivate?.(row)
    else return
    event.preventDefault()
  }

  const drawRow = (row: Row, index: number) => (
    <div
      ref={index === current.index ? current.element : null}
      role="treeitem"
      aria-label={row.label}
      aria-level={row.level}
      aria-expanded={row.expanded}
      tabIndex={index === current.index ? 0 : -1}
      className={cn('focus:bg-pick', row.key === opened?.key ? 'bg-pick' : 'not-focus:hover:bg-hover')}
      onFocus={() => current.choose(index)}
      onKeyDown={(event) => onKeyDown(event, row, index)}
      onClick={(event) => {
        event.currentTarget.focus({ preventScroll: true })
        if (row.expanded !== undefined && (foldsOnClick(row) || isOnChevron(event))) onToggle(row)
      }}
      onDoubleClick={(event) => {
        if (row.expanded !== undefined && !foldsOnClick(row) && !isOnChevron(event)) onToggle(row)
        props.onDoubleClick?.(row)
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        setOpened({ key: row.key, x: event.clientX, y: event.clientY })
      }}
    >
      {children(row)}
    </div>
  )

  return (
    <div role="tree" aria-label={label} className="flex min-h-0 flex-1 flex-col text-xs">
      <VirtualList
        items={rows}
        rowHeight={rowHeight ?? ROW_HEIGHT}
        rowKey={rowKey}
        keepIndex={current.index}
        className="flex-1"
      >
        {drawRow}
      </VirtualList>
      {openMenu}
    </div>
  )
}

type TreeLineProps = {
  /** In rem. */
  indent: number
  /** Absent, an empty space stands for the chevron. */
  expanded?: boolean
  title?: string
  className?: string
  children: ReactNode
}

export function TreeLine({ indent, expanded, title, className, children }: TreeLineProps) {
  return (
    <div
      title={title}
      className={cn('flex h-6 items-center gap-1 whitespace-nowrap pr-3', className)}
      style={{ paddingLeft: `${indent}rem` }}
    >
      <span data-chevron className="grid h-full w-3.5 flex-none place-items-center">
        {expanded !== undefined && <ChevronRight className={cn('size-3.5 text-muted', expanded && 'rotate-90')} />}
      </span>
      {children}
    </div>
  )
}

/** What stands quietly at the right end of a line: a count, a version, a kind. */
export function LineTag({ className, children }: { className?: string; children: ReactNode }) {
  return <span className={cn('ml-auto flex-none pl-1 font-normal text-muted tabular-nums', className)}>{children}</span>
}

/*
 * Draws the rows that `environmentRows` produces: headers for environments and classes, objects,
 * and the input that replaces an object's row during an edit. `rowHeight` gives a row's height in
 * rem apart from the drawing, so it and the markup must agree. Indents come from the row's depth.
 */
import { Database, Link } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { formatBytes } from '@/core/format-bytes'
import { LineTag, ROW_HEIGHT, TreeLine } from '../Tree'
import type { EnvironmentRow, GroupRow, ObjectRow } from './model'

/**
 * In rem, equal to the `h-5` of the preview line below; change both together.
 */
const PREVIEW_HEIGHT = 1.25
/** The chevron and the gap after it. */
const NAME_OFFSET = 1.125

/**
 * Objects directly in an environment have depth 0 and start at 1.75rem; at depth 2 it is 3.25rem.
 */
const indentOf = ({ depth }: ObjectRow) => 1.75 + 0.75 * depth

export const rowHeight = (row: EnvironmentRow) =>
  row.kind === 'object' && row.object.preview ? ROW_HEIGHT + PREVIEW_HEIGHT : ROW_HEIGHT

export function EnvironmentGroup({ row }: { row: GroupRow }) {
  return (
    <TreeLine indent={0.5} expanded={row.expanded} className="font-semibold">
      <span className="truncate">{row.label}</span>
      <LineTag>{row.count}</LineTag>
    </TreeLine>
  )
}

/**
 * `classRows` makes this header only where an environment's shown objects have more than one
 * class.
 */
export function TypeGroup({ row }: { row: GroupRow }) {
  return (
    <TreeLine indent={1.25} expanded={row.expanded} className="text-2xs text-muted">
      <span className="truncate">{row.label}</span>
      <LineTag>{row.count}</LineTag>
    </TreeLine>
  )
}

/**
 * `memo` compares `row` by reference, and `environmentRows` builds new rows on each call, so
 * drawing is skipped only while the same row object is passed.
 */
export const EnvironmentItem = memo(function EnvironmentItem({ row }: { row: ObjectRow }) {
  const { name, class: cls, size, preview, tvikProxy } = row.object
  return (
    <>
      <TreeLine indent={indentOf(row)} expanded={row.expanded}>
        {cls === 'tbl_dbi' && <Database className="size-3.5 text-muted" />}
        {tvikProxy && <Link role="img" aria-label="Connected to .Tvik database" className="size-3 text-accent" />}
        <span title={name} className="truncate font-medium">
          {name}
        </span>
        {/* The class gives way first: its group names it too. */}
        <span title={cls} className="min-w-0 flex-1 truncate pl-1 text-right text-muted">
          {cls}
        </span>
        {size > 0 && <LineTag className="min-w-13 text-right">{formatBytes(size)}</LineTag>}
      </TreeLine>
      {preview && (
        <div
          title={preview}
          className="h-5 truncate pr-3 font-mono text-2xs text-muted"
          style={{ paddingLeft: `${indentOf(row) + NAME_OFFSET}rem` }}
        >
          {preview}
        </div>
      )}
    </>
  )
})

/** An input in the place of a row, and as high, so that nothing moves. */
export function EditedItem({ row, children }: { row: ObjectRow; children: ReactNode }) {
  // A row with a preview keeps its extra 1.25rem here, although the preview itself isn't drawn.
  return (
    <div style={{ height: `${rowHeight(row)}rem` }}>
      <TreeLine indent={indentOf(row) - 0.25}>{children}</TreeLine>
    </div>
  )
}

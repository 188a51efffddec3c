/*
 * Turns the rows built in the model into the lines of the database tree. drawRow chooses icon,
 * tooltip and tag by the row's kind and passes them to Line, which holds the layout they share.
 * The prompt to choose a folder is the exception: it draws its own taller block with a button, and
 * rowHeight has to report that height. Nothing here keeps state, so what a line shows follows from
 * its row alone.
 */
import { Clock, Database, Folder, FolderOpen, FolderTree } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { LineTag, ROW_HEIGHT, TreeLine } from '../Tree'
import { FileExtIcon } from './FileExtIcon'
import { type DatabaseRow, describeObject } from './model'
import { ObjectIcon } from './ObjectIcon'
import { handlePickWorkspace } from './workspace'

/**
 * The 5 matches the h-20 of the block drawn for this kind, which is 5rem on Tailwind's default
 * scale. Change both together, or the height reported here no longer fits what is drawn.
 */
export const rowHeight = (row: DatabaseRow) => (row.kind === 'choose-workspace' ? 5 : ROW_HEIGHT)

type LineProps = { row: DatabaseRow; icon?: ReactNode; title?: string; tag?: ReactNode; className?: string }

/**
 * Level 1 is indented by 0.5, level 2 by 1.25 and level 3 by 2. The 'detail' test narrows the
 * union to the section headers, the only rows that can carry that text.
 */
function Line({ row, icon, title, tag, className }: LineProps) {
  return (
    <TreeLine indent={0.5 + 0.75 * (row.level - 1)} expanded={row.expanded} title={title} className={className}>
      {icon}
      <span className="truncate pl-0.5">{row.label}</span>
      {'detail' in row && <span className="flex-1 truncate pl-1 font-normal text-2xs text-muted">{row.detail}</span>}
      <LineTag className={cn(row.level > 1 && 'text-2xs')}>{tag}</LineTag>
    </TreeLine>
  )
}

/**
 * Each kind needs its own case: without one the switch falls through to the end and the row is
 * drawn as nothing.
 */
export function drawRow(row: DatabaseRow): ReactNode {
  switch (row.kind) {
    case 'recents':
    case 'workspace': {
      // The capital letter matters, because JSX takes a lower-case tag for an HTML element instead
      // of a component held in a variable.
      const Icon = row.kind === 'recents' ? Clock : FolderTree
      return (
        <Line row={row} icon={<Icon className="size-3.5 text-muted" />} tag={row.count} className="font-semibold" />
      )
    }
    case 'database': {
      const icon = <Database className={cn('size-3.5', row.isOpen ? 'text-accent' : 'text-muted')} />
      // For an open file the tag is false, which React renders as nothing.
      return <Line row={row} icon={icon} title={row.path} tag={!row.isOpen && 'closed'} />
    }
    case 'object': {
      const { kind, geometry_type, r_class } = row.object
      const icon = <ObjectIcon kind={kind} geometryType={geometry_type} rClass={r_class} size={13} />
      return <Line row={row} icon={icon} title={describeObject(row.object)} tag={kind} />
    }
    case 'folder': {
      const Icon = row.expanded ? FolderOpen : Folder
      const icon = <Icon className={cn('size-3.5', row.expanded ? 'text-accent' : 'text-muted')} />
      return <Line row={row} icon={icon} title={row.path} />
    }
    case 'file':
      return <Line row={row} icon={<FileExtIcon name={row.label} className="mx-px" />} title={row.path} />
    case 'note':
      return <Line row={row} className="text-2xs text-muted italic *:pr-0.5" />
    case 'choose-workspace':
      return (
        <div className="flex h-20 flex-col items-start justify-center gap-1.5 pr-3 pl-6.5 text-muted">
          {row.label}
          <Button variant="outline" size="sm" className="h-6 text-fg" onClick={handlePickWorkspace}>
            Choose…
          </Button>
        </div>
      )
  }
}

/*
 * Draws the folder's contents as a list with name, size and date. It holds no state: the entries,
 * already filtered and sorted, and the selection come from the chooser, and mouse actions go back
 * to it. Pressing the mouse selects a row, and a double click opens a folder or confirms a file.
 * When there are no entries, a message says why.
 */
import { File, Folder, FolderOpen, SearchX } from 'lucide-react'
import { EmptyState } from '@/core/components/Panel'
import { VirtualList } from '@/core/components/VirtualList'
import type { Entry } from '../protocol'
import type { Chooser } from './use-chooser'

/**
 * Shared by the heading and the rows, so that their columns line up.
 */
const COLUMNS = 'grid grid-cols-[minmax(0,1fr)_5rem_10rem] items-center gap-3 pr-4 pl-3'
const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

const dateFormat = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })

function sizeText(bytes: number): string {
  // Each unit is 2^10 of the one before. 1536 bytes have a log2 of about 10.6, so the power is 1
  // and the text "1.5 KB". Zero counts as 1 for the logarithm only and shows as "0 B"; sizes
  // beyond the last unit stay in TB.
  const power = Math.min(SIZE_UNITS.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10))
  return `${(bytes / 1024 ** power).toFixed(power === 0 ? 0 : 1)} ${SIZE_UNITS[power]}`
}

/**
 * The name field points to the selected row by this id, so both must build it here. Encoding
 * removes spaces, which would split an id reference in two.
 */
export const rowId = (entry: Entry) => `entry-${encodeURIComponent(entry.name)}`

/**
 * Runs when a row becomes the selected one or is drawn as such. A row already in full view does
 * not move.
 */
const keepInSight = (row: HTMLElement | null) => void row?.scrollIntoView({ block: 'nearest' })

function Row({ entry, chooser }: { entry: Entry; chooser: Chooser }) {
  // Compares objects, not names, so the selection must be an entry of the current listing.
  const isSelected = entry === chooser.selected
  return (
    <div
      id={rowId(entry)}
      ref={isSelected ? keepInSight : null}
      role="option"
      tabIndex={-1}
      aria-label={entry.name}
      aria-selected={isSelected}
      className={`${COLUMNS} h-7 whitespace-nowrap hover:bg-hover aria-selected:bg-pick`}
      onMouseDown={() => chooser.select(entry)}
      onDoubleClick={() => chooser.activate(entry)}
    >
      <span className="flex items-center gap-2">
        {entry.isFolder ? <Folder className="fill-accent/20 text-accent" /> : <File className="text-muted" />}
        <span className="truncate">{entry.name}</span>
      </span>
      <span className="text-right text-muted tabular-nums">{entry.isFolder ? '' : sizeText(entry.size)}</span>
      <span className="text-right text-muted tabular-nums">{dateFormat.format(entry.modifiedMs)}</span>
    </div>
  )
}

function Nothing({ search, foldersOnly }: { search: string; foldersOnly: boolean }) {
  // A search is named first as the reason, since clearing it may bring entries back.
  if (search) return <EmptyState icon={SearchX} title={`Nothing here is named like "${search}"`} />
  return <EmptyState icon={FolderOpen} title={foldersOnly ? 'No folders here' : 'No files of this type here'} />
}

export function EntryList({ chooser, foldersOnly }: { chooser: Chooser; foldersOnly: boolean }) {
  const { entries, selected, search } = chooser
  // A change of file type can filter out the selected entry. The index is then -1, and the list
  // gets no index to keep.
  const selectedIndex = selected ? entries.indexOf(selected) : -1
  return (
    <>
      <div className={`${COLUMNS} h-7 flex-none border-b text-2xs text-muted`}>
        <span className="pl-6">Name</span>
        <span className="text-right">Size</span>
        <span className="text-right">Modified</span>
      </div>
      <div id="entries" role="listbox" aria-label="Folder contents" className="flex min-h-0 flex-1 flex-col">
        {entries.length === 0 ? (
          <Nothing search={search} foldersOnly={foldersOnly} />
        ) : (
          <VirtualList
            className="min-h-0 flex-1"
            items={entries}
            rowHeight={1.75}
            rowKey={(entry) => entry.name}
            keepIndex={selectedIndex < 0 ? undefined : selectedIndex}
          >
            {(entry) => <Row entry={entry} chooser={chooser} />}
          </VirtualList>
        )}
      </div>
    </>
  )
}

/*
 * Lets the user tick the files of a Kaggle dataset and name a prefix for their variables. The
 * listing, the ticks and the prefix all live in the connector store, and this code only reads the
 * listing. Ticks go through `checkFile`, while the prefix is written directly.
 */
import { useMemo } from 'react'
import { Checkbox, Field, Input } from '@/core/components/fields'
import { Spinner } from '@/core/components/Spinner'
import { VirtualList } from '@/core/components/VirtualList'
import { formatBytes } from '@/core/format-bytes'
import { Notice } from '../Notice'
import { checkFile } from './browse'
import { isLoadableExtension } from './kaggle'
import { useConnectorStore } from './store'

/**
 * Must equal the height of a drawn row, `h-6`, since the virtual list places rows by this number.
 */
const ROW_REM = 1.5
/**
 * The half row hints that the list scrolls. Three files give a box of 3 × 1.5 = 4.5rem; a hundred
 * stop at 7.5 × 1.5 = 11.25rem.
 */
const ROWS_IN_SIGHT = 7.5

export function KaggleFields() {
  const prefix = useConnectorStore((s) => s.varPrefix)
  return (
    <>
      <section aria-label="Files to load" className="flex flex-col gap-1">
        <span className="text-muted">Files to load</span>
        <Files />
      </section>
      <Field stacked label={'Variable prefix (optional — e.g. "titanic" → titanic_train, titanic_test)'}>
        <Input
          placeholder="Leave blank to use file stems directly"
          value={prefix}
          onChange={(event) => useConnectorStore.setState({ varPrefix: event.target.value })}
        />
      </Field>
    </>
  )
}

function Files() {
  const listing = useConnectorStore((s) => s.listing)
  const checkedFiles = useConnectorStore((s) => s.checkedFiles)
  // Each drawn row asks whether its name is ticked. The set answers without searching the array,
  // and is rebuilt only when the ticks change.
  const checked = useMemo(() => new Set(checkedFiles), [checkedFiles])
  // No listing yet means that the download is still under way. This test must come first, because
  // `in` below throws on null.
  if (!listing) {
    return (
      <div className="flex items-center gap-3 rounded-md border px-3 py-2">
        <Spinner />
        <div>
          <p>Downloading dataset to inspect files…</p>
          <p className="text-muted">This may take a moment for large datasets.</p>
        </div>
      </div>
    )
  }
  // A listing is either an error or a list of files; past this point the type is narrowed to the
  // files.
  if ('error' in listing) {
    return <Notice tone="error">{listing.error}</Notice>
  }
  // An archive of images holds files by the hundred thousand.
  return (
    <div
      className="box-content flex flex-col rounded-md border bg-canvas py-1"
      style={{ height: `${Math.min(listing.files.length, ROWS_IN_SIGHT) * ROW_REM}rem` }}
    >
      <VirtualList className="min-h-0 flex-1" items={listing.files} rowHeight={ROW_REM} rowKey={({ name }) => name}>
        {({ name, totalBytes }) => (
          <Checkbox
            className="flex h-6 px-3 hover:bg-hover"
            checked={checked.has(name)}
            disabled={!isLoadableExtension(name)}
            onChange={(isChecked) => checkFile(name, isChecked)}
          >
            <span className="flex-1 truncate font-mono">{name}</span>
            <span className="flex-none text-muted tabular-nums">{formatBytes(totalBytes)}</span>
          </Checkbox>
        )}
      </VirtualList>
    </div>
  )
}

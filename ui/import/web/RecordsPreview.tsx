/*
 * Shows the preview rows as a table, or one message in their place while loading, after a failure
 * or when there is nothing to show. The frame keeps a fixed height and scrolls inside, and the
 * content fills it.
 */
import { cn } from '@/core/components/cn'
import { ErrorLine } from '@/core/components/fields'
import { Spinner } from '@/core/components/Spinner'
import { asText } from '../providers/replies'
import type { PreviewRow } from './contract'

type RecordsPreviewProps = { cols: string[]; rows: PreviewRow[]; loading: boolean; error?: string }

/** Of one height whatever it shows, so that nothing below it jumps. */
export function RecordsPreview(props: RecordsPreviewProps) {
  return (
    <section aria-label="Preview" aria-busy={props.loading} className="h-44 overflow-auto rounded-md border bg-canvas">
      <Content {...props} />
    </section>
  )
}

/**
 * Fills at least the height of the frame, so that a short message sits in its middle.
 */
const MESSAGE = 'flex min-h-full items-center justify-center gap-2 p-3'

/**
 * The order of the checks matters: a running query hides the rows or the error of the one before,
 * and a failure is told before the lack of rows that comes with it.
 */
function Content({ cols, rows, loading, error }: RecordsPreviewProps) {
  if (loading) {
    return (
      <p className={cn(MESSAGE, 'text-muted')}>
        <Spinner /> Running query…
      </p>
    )
  }
  if (error) return <ErrorLine className={MESSAGE}>{error}</ErrorLine>
  if (cols.length === 0 || rows.length === 0) {
    return <p className={cn(MESSAGE, 'text-muted')}>No rows returned for this query.</p>
  }
  // Separate borders stay with the sticky header, where collapsed ones would scroll away with the
  // rows. A cell reads NA if its value is null or the row lacks the column, whereas 0, false and
  // empty text go through `asText`.
  return (
    <table className="min-w-full select-text border-separate border-spacing-0 tabular-nums">
      <thead className="sticky top-0 bg-panel">
        <tr>
          {cols.map((col) => (
            <th key={col} className="h-6 max-w-56 truncate border-b px-2 text-left font-medium">
              {col}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row, index) => (
          <tr key={index}>
            {cols.map((col) => (
              <td key={col} className="h-6 max-w-56 truncate border-b px-2 text-soft">
                {(row[col] ?? null) === null ? <span className="text-muted/70">NA</span> : asText(row[col])}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  )
}

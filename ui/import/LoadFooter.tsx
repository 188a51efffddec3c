import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine } from '@/core/components/fields'
import { Spinner } from '@/core/components/Spinner'

type LoadFooterProps = {
  error: string | null
  canLoad: boolean
  /** What the button reads while it is at work, such as "Loading…". */
  busy: string | null
  /** Enter in any field of the dialog presses Load, unless the field prevents it. */
  loadsOnEnter?: boolean
  onLoad(): void
  onCancel(): void
}

/** The foot of an import's pane. It stays in sight below whatever scrolls. */
export function LoadFooter({ error, canLoad, busy, loadsOnEnter, onLoad, onCancel }: LoadFooterProps) {
  return (
    <footer className="flex flex-none items-end justify-end gap-2 border-t px-4 py-3">
      <ErrorLine className="max-h-24 min-w-0 flex-1 self-center overflow-y-auto whitespace-pre-wrap">{error}</ErrorLine>
      <CancelButton onClick={onCancel} />
      <Button size="sm" type={loadsOnEnter ? 'submit' : 'button'} disabled={!canLoad || busy !== null} onClick={onLoad}>
        {busy !== null && <Spinner className="size-3.5 text-current" />}
        {busy ?? 'Load'}
      </Button>
    </footer>
  )
}

/** What the three workspace panels have in common around their trees. */
import type { ReactNode } from 'react'
import { Button } from '@/core/components/Button'
import { EmptyState } from '@/core/components/Panel'
import { Spinner } from '@/core/components/Spinner'

type ListingBodyProps = { isFirstLoad: boolean; error: string | null; onRetry(): void; children: ReactNode }

/** A listing from R, or what stands in its place while there is none to trust. */
export function ListingBody({ isFirstLoad, error, onRetry, children }: ListingBodyProps) {
  if (isFirstLoad) return <Spinner className="m-auto" />
  if (error === null) return children
  return (
    <EmptyState tone="error" title={error}>
      <Button variant="outline" size="sm" onClick={onRetry}>
        Retry
      </Button>
    </EmptyState>
  )
}

export function SubmitButton({ busy, disabled, children }: { busy?: boolean; disabled?: boolean; children: string }) {
  return (
    <Button type="submit" size="sm" disabled={busy || disabled}>
      {busy && <Spinner className="size-3.5 text-current" />}
      {children}
    </Button>
  )
}

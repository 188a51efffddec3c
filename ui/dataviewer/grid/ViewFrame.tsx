/*
 * Frames a grid with a title bar, the caller's controls and a refresh button. A failure in the
 * state takes the place of all this and offers a retry, which calls the same `onReload` as the
 * refresh button.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { EmptyState, Panel, PanelHeader } from '@/core/components/Panel'
import type { SheetState } from './sheet'

type Props = {
  name: string
  /** What follows the name in the title, piece by piece. */
  facts: readonly string[]
  mark?: ReactNode
  controls?: ReactNode
  state: Pick<SheetState, 'loading' | 'failure'>
  onReload(): void
  children: ReactNode
}

/** The bar above a grid; while the object can't be read, the reason in place of both. */
export function ViewFrame({ name, facts, mark, controls, state, onReload, children }: Props) {
  // The children are unmounted here, so whatever state they hold themselves starts anew once a
  // reload succeeds.
  if (state.failure) {
    return (
      <Panel label="Data viewer" className="bg-panel">
        <EmptyState icon={TriangleAlert} tone="error" title="Failed to load data" hint={state.failure.reason}>
          <Button variant="outline" size="sm" onClick={() => onReload()}>
            Retry
          </Button>
        </EmptyState>
      </Panel>
    )
  }
  // Facts of `5 rows` and `2 columns` follow the name as ` — 5 rows — 2 columns`.
  const title = (
    <>
      {mark}
      <span className="truncate">
        {name}
        <span className="font-normal text-muted tabular-nums">{facts.map((fact) => ` — ${fact}`).join('')}</span>
      </span>
    </>
  )
  // While loading, the children stay in place and only the button is disabled, its icon spinning.
  return (
    <Panel label="Data viewer" className="bg-panel">
      <PanelHeader title={title} className="@container">
        {controls}
        <Button variant="ghost" size="xs" disabled={state.loading} onClick={() => onReload()}>
          <RefreshCw className={cn(state.loading && 'animate-spin')} />
          Refresh
        </Button>
      </PanelHeader>
      {children}
    </Panel>
  )
}

/*
 * Lays out an import's fields above the R code its plan holds, with a footer that runs that code.
 * The loading flag and the error live in the connector store, so a new load clears the previous
 * error before it starts. A run answers null on success, which opens the plan's results and closes
 * the dialog; any other answer is kept as the error.
 */
import type { ReactNode } from 'react'
import { CodePane } from '@/core/components/CodeBlock'
import { consoleError } from '@/core/r/run'
import { rememberSecret } from '@/core/secrets'
import { LoadFooter } from '../LoadFooter'
import { openResult, runImport } from '../run-import'
import { useIsOpen } from '../use-close'
import type { ImportPlan } from './plan'
import { useConnectorStore } from './store'

type PlanFormProps = { plan: ImportPlan; onClose(): void; children: ReactNode }

/** The fields of an import above the code they make, and the footer that runs it. */
export function PlanForm({ plan, onClose, children }: PlanFormProps) {
  const isLoading = useConnectorStore((s) => s.isLoading)
  const error = useConnectorStore((s) => s.error)
  // A function, not a value: load calls it after the await, when the dialog may have gone.
  const isOpen = useIsOpen()

  async function load() {
    useConnectorStore.setState({ isLoading: true, error: null })
    plan.secrets?.forEach(rememberSecret)
    const failure = await runImport(plan.code)
    useConnectorStore.setState({ isLoading: false, error: failure })
    if (failure === null) {
      plan.results.forEach(openResult)
      onClose()
    } else if (!isOpen()) {
      // The footer that would show the error is gone by now, so it goes to the console.
      consoleError(failure)
    }
  }

  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <div className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-4 *:flex-none">
        {children}
        <CodePane label="Generated R code">{plan.code.shown}</CodePane>
      </div>
      <LoadFooter
        loadsOnEnter
        error={error}
        canLoad={plan.canLoad}
        busy={isLoading ? 'Loading…' : null}
        onLoad={load}
        onCancel={onClose}
      />
    </div>
  )
}

export function RequiredLabel({ children }: { children: string }) {
  return (
    <>
      {children} <span className="text-error">*</span>
    </>
  )
}

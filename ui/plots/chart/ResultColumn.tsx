/*
 * Shows the chart's preview above its generated code, and runs that code in R on request. A click
 * records the code in state, then its result beside it; an effect sees a successful result and
 * tells the parent through `onDrawn`. The preview comes ready-made from the parent and is
 * independent of that run.
 */
import { ChartColumn, Play, TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { Button } from '@/core/components/Button'
import { CodeBlock } from '@/core/components/CodeBlock'
import { CopyButton } from '@/core/components/CopyButton'
import { cn } from '@/core/components/cn'
import { ErrorLine } from '@/core/components/fields'
import { EmptyState } from '@/core/components/Panel'
import { Spinner } from '@/core/components/Spinner'
import { Section } from '@/core/controls/Section'
import { type RunResult, runCode } from '@/core/r/run'
import type { Preview } from './use-preview'

type PreviewProps = { preview: Preview; hasDataset: boolean }

/** The preview, the code, and the ways to take it along. */
export function ResultColumn({ code, onDrawn, ...previewProps }: PreviewProps & { code: string; onDrawn(): void }) {
  // Undefined until the first click, without a result during a run, and with both once it has
  // ended. The code is kept so that an error is shown only beside the code that caused it: a
  // change to the chart hides the message.
  const [lastRun, setLastRun] = useState<{ code: string; result?: RunResult }>()
  const result = lastRun?.result
  const isRunning = lastRun !== undefined && !result

  // By way of the state, so that a run that outlasts its dialog can't close the next one.
  const finish = useEffectEvent(onDrawn)
  // Depends on the result alone, so a new `onDrawn` from a rerender doesn't report the same
  // success twice.
  useEffect(() => {
    if (result?.success) finish()
  }, [result])

  async function run() {
    // Dropping the old result first clears its error and disables the button, so a second run
    // can't start during this one.
    setLastRun({ code })
    setLastRun({ code, result: await runCode(code, { history: false, namesCall: false }) })
  }

  return (
    <div className="flex flex-col">
      <PreviewArea {...previewProps} />
      <Section title="Generated Code">
        <CodeBlock aria-label="Chart code" className={cn('h-[min(10rem,20vh)]', !code && 'text-muted')}>
          {code || 'Code appears here…'}
        </CodeBlock>
        <ErrorLine className="max-h-20 overflow-y-auto whitespace-pre-wrap">
          {lastRun?.code === code && result?.success === false && result.error}
        </ErrorLine>
        <div className="flex justify-end gap-2 pt-1">
          <CopyButton text={code} />
          <Button size="sm" disabled={code === '' || isRunning} onClick={run}>
            {isRunning ? <Spinner className="size-3.5 text-current" /> : <Play className="size-3.5" />}
            Run & Add to Plots
          </Button>
        </div>
      </Section>
    </div>
  )
}

/**
 * The last image stays in place beneath the spinner while a new one is made, if the preview still
 * carries it. The invitation needs all three to be missing, so it doesn't flash up during the
 * first drawing.
 */
function PreviewArea({ preview: { image, error, isBusy = false }, hasDataset }: PreviewProps) {
  const invitation = hasDataset ? 'Map variables to aesthetics to see a preview.' : 'Select a dataset to begin.'
  return (
    <section aria-label="Preview" aria-busy={isBusy} className="relative flex min-h-0 flex-1 border-b bg-canvas">
      {image && (
        <div className="relative m-4 flex-1">
          <img
            src={image}
            alt="Chart preview"
            draggable={false}
            className="absolute inset-0 m-auto max-h-full max-w-full rounded"
          />
        </div>
      )}
      {error && (
        <EmptyState icon={TriangleAlert} tone="error" title="Preview error">
          <p className="wrap-anywhere max-h-48 select-text overflow-y-auto whitespace-pre-wrap text-left text-muted">
            {error}
          </p>
        </EmptyState>
      )}
      {!image && !error && !isBusy && <EmptyState icon={ChartColumn} title={invitation} />}
      {isBusy && (
        <div className="absolute inset-0 grid animate-appear place-items-center bg-canvas/40">
          <Spinner className="size-6 text-accent" />
        </div>
      )}
    </section>
  )
}

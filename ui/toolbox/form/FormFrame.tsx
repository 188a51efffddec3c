/*
 * Lays out a tool's form and keeps the outcome of running it. useRun turns an asynchronous piece
 * of work into a RunState, which goes to FormFrame as `outcome` and appears in the footer as an
 * error or a success; known R errors gain a hint on the way. The buttons are passed in ready-made,
 * so the frame itself starts nothing.
 */
import { Check, Play } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, type ButtonProps } from '@/core/components/Button'
import { ErrorLine } from '@/core/components/fields'
import { Tooltip } from '@/core/components/Tooltip'
import { errorMessage } from '@/core/r/errors'
import type { ToolOperation } from '../model'

/**
 * Each step of a run replaces the whole object, so a new run wipes the last message and an error
 * never stands beside a success.
 */
export type RunState = { running?: boolean; error?: string; success?: string }

/** What the packages leave unsaid. */
const REMEDIES: [refusal: RegExp, remedy: string][] = [
  [
    /st_crs\(x\) == st_crs\(y\)|different crs/i,
    "The layers are in different CRSs: first bring one into the other's with CRS Transform.",
  ],
  [
    /Loop \d+ is not valid/,
    'In degrees sf refuses shapes that cross themselves: first run sf::sf_use_s2(FALSE) in the console, or take the data to a projected CRS with CRS Transform.',
  ],
  [
    /convert from .* <character> to .* <factor/,
    'The column is a factor, which takes no new text: first make it Character with Cast Column Type.',
  ],
]

/**
 * Every remedy whose pattern matches goes on a line of its own below the error, which is why the
 * error line keeps its line breaks. An error that matches none comes back unchanged.
 */
const withRemedy = (error: string) =>
  [error, ...REMEDIES.flatMap(([refusal, remedy]) => (refusal.test(error) ? remedy : []))].join('\n')

/** `work` gives the text of its success, nothing when it was called off, and throws its failure. */
export function useRun() {
  const [state, setState] = useState<RunState>({})
  // A failure of `work` ends up in the state and isn't thrown on, so a caller can't learn of it by
  // catching.
  async function run(work: () => Promise<string | undefined>) {
    setState({ running: true })
    try {
      // Work that was called off resolves to undefined, which leaves neither `running` nor a
      // message: the footer is as it was before any run.
      setState({ success: await work() })
    } catch (failure) {
      // A failure with an empty text would otherwise show nothing at all, so it gets a general
      // message.
      setState({ error: withRemedy(errorMessage(failure)) || 'Unknown error' })
    }
  }
  // Drops the messages but carries `running` over, so clearing in the middle of a run doesn't make
  // the form look idle.
  return { state, run, clear: () => setState(({ running }) => ({ running })) }
}

export type Run = ReturnType<typeof useRun>

type FormFrameProps = {
  tool: ToolOperation
  preview: ReactNode
  outcome: RunState
  /** At the footer's left end, and at its right. */
  aside?: ReactNode
  buttons: ReactNode
  children: ReactNode
}

/** A tool's heading and fields, which scroll, above its code and buttons, which stay. */
export function FormFrame({ tool, preview, outcome, aside, buttons, children }: FormFrameProps) {
  // Children take both columns of the grid unless they carry `col-span-1`, the class that FieldRow
  // gives to short fields.
  return (
    <section aria-label={tool.label} className="flex min-h-0 flex-1 flex-col">
      <div className="grid min-h-0 flex-1 auto-rows-max grid-cols-2 gap-3 overflow-y-auto p-4 [&>:not(.col-span-1)]:col-span-2">
        <header>
          <h3 className="font-semibold text-sm">{tool.label}</h3>
          <p className="text-muted">{tool.description}</p>
        </header>
        {children}
      </div>
      <footer className="flex flex-none flex-col gap-2 border-t px-4 py-3">
        {preview}
        <ErrorLine className="max-h-24 overflow-y-auto whitespace-pre-wrap">{outcome.error}</ErrorLine>
        <div className="flex items-center gap-2">
          {aside}
          <p role="status" className="flex min-w-0 flex-1 items-center gap-1.5 text-success">
            {outcome.success && <Check className="size-3.5" />}
            {outcome.success}
          </p>
          {buttons}
        </div>
      </footer>
    </section>
  )
}

export function PipeButton({ tooltip, ...props }: ButtonProps & { tooltip: string }) {
  return (
    <Tooltip text={tooltip} side="top">
      <Button variant="outline" size="sm" {...props}>
        Pipe →
      </Button>
    </Tooltip>
  )
}

/**
 * `disabled` is taken out of the props because the spread comes last: left in there, it would
 * override the button's own value and a running tool could be started again.
 */
export function RunButton({ running, disabled, children, ...props }: ButtonProps & { running?: boolean }) {
  return (
    <Button size="sm" disabled={running || disabled} {...props}>
      <Play className="size-3.5" />
      {running ? 'Running…' : children}
    </Button>
  )
}

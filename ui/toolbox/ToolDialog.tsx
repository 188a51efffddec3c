/*
 * Lays out a tool dialog: the browser on the left, and on the right the pipeline so far above the
 * form passed as children. It keeps no state. Selection, folding and the pipeline arrive as props,
 * and their changes go back through the callbacks inside those props. Title, subtitle and onClose
 * are handed on to the modal.
 */
import { X } from 'lucide-react'
import { Fragment, type ReactNode, useEffect } from 'react'
import { cn } from '@/core/components/cn'
import { IconButton } from '@/core/components/IconButton'
import { Modal } from '@/core/components/Modal'
import { fetchEnvironments } from '@/core/r/environments'
import type { PipedSteps } from './pipeline'
import { ToolBrowser, type ToolBrowserProps } from './ToolBrowser'

type PipelineBarProps = { start: string; pipeline: PipedSteps; current: string; onClear(): void }

/**
 * Shows the source and then the steps in the order they were piped. While the pipeline is open,
 * the current tool follows as the step still being filled in. Once complete, it ends with its last
 * step.
 */
function PipelineBar({ start, pipeline, current, onClear }: PipelineBarProps) {
  const pipe = <span className="font-mono text-muted">{'|>'}</span>
  return (
    <section aria-label="Pipeline" className="flex flex-none items-start gap-2 border-b bg-canvas py-1.5 pr-2.5 pl-4">
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 leading-6">
        <span className="truncate font-mono text-accent">{start}</span>
        {pipeline.steps.map(({ toolLabel, pipeStep }, index) => (
          <Fragment key={index}>
            {pipe}
            <span title={pipeStep} className="max-w-48 truncate">
              {toolLabel}
            </span>
          </Fragment>
        ))}
        {!pipeline.isComplete && (
          <>
            {pipe}
            <span className="text-accent">{current}</span>
          </>
        )}
      </div>
      <IconButton icon={X} label="Clear pipeline" onClick={onClear} />
    </section>
  )
}

type ToolDialogProps = {
  title: string
  subtitle?: ReactNode
  className: string
  onClose(): void
  browser: ToolBrowserProps
  /**
   * Null hides the bar.
   */
  pipeline: PipelineBarProps | null
  /** The form of the selected tool. */
  children: ReactNode
}

/** The frame of the toolbox and of Select by Query. A slip of the hand must not cost a filled-in form. */
export function ToolDialog({ browser, pipeline, className, children, ...modal }: ToolDialogProps) {
  // Runs when the dialog mounts. The void matters: an effect may return a cleanup function or
  // nothing, and without it the arrow would return the promise.
  useEffect(() => void fetchEnvironments({ inBackground: true }), [])
  return (
    <Modal
      {...modal}
      persistent
      className={cn('inset-y-0 my-auto', className)}
      bodyClassName="flex overflow-hidden p-0"
    >
      <ToolBrowser {...browser} />
      <div className="flex min-w-0 flex-1 flex-col">
        {pipeline && <PipelineBar {...pipeline} />}
        {children}
      </div>
    </Modal>
  )
}

/*
 * Lets the user build a row selection for one data source from query tools, alone or as a pipeline
 * of steps. The chosen tool's form turns its values into a plan on each render, which supplies the
 * code preview, the next pipeline or a refusal. A run plans again with the current session, sends
 * the code to R and stores the returned row indices as the selection. The pipeline lives in the
 * dialog, above the form, so it survives a change of tool, while the form's values don't.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { create } from 'zustand'
import { CodeBlock } from '@/core/components/CodeBlock'
import { Field, Input } from '@/core/components/fields'
import { rClient } from '@/core/r/client'
import { echoCode } from '@/core/r/run'
import { triggerDataViewerRefresh } from '@/core/refresh-registry'
import { useSelectionStore } from '@/layers/selection-store'
import { FieldRow } from './form/FieldRow'
import { FormFrame, PipeButton, type Run, RunButton, type RunState } from './form/FormFrame'
import { initValues, type ToolOperation, type ToolValues } from './model'
import { ALL_SELECTION_TOOLS, SELECTION_CATEGORIES } from './operations/queries'
import { NOT_PIPED, type PipedSteps } from './pipeline'
import { planQuery, type QuerySource } from './plan-query'
import { currentSession, useSession } from './session'
import { ToolDialog } from './ToolDialog'

const CLOSE_AFTER_MS = 800

/**
 * Kept outside the component, so the folded categories outlast a closed dialog. It is held in
 * memory and starts empty after a reload.
 */
const useCollapsed = create<{ collapsed: readonly string[] }>(() => ({ collapsed: [] }))

async function selectRows(code: string, { accessPath, envName }: QuerySource): Promise<void> {
  echoCode(code, { history: false })
  const reply = await rClient.selectionQuery({ code, sourceName: accessPath, sourceEnv: envName })
  // Throwing here leaves the earlier selection as it was, since the store is written below.
  if (!reply.success) throw new Error(reply.error)
  useSelectionStore.getState().setSelection(accessPath, envName, reply.rowIndices)
  // These are R's rows of now, and the grid may still show those from before a sort in the console.
  triggerDataViewerRefresh(accessPath, envName)
}

type SelectionToolFormProps = {
  tool: ToolOperation
  source: QuerySource
  pipeline: PipedSteps
  outcome: RunState
  onPipe(pipeline: PipedSteps): void
  onChange(): void
  onRun(values: ToolValues): void
}

function SelectionToolForm(props: SelectionToolFormProps) {
  const { tool, source, pipeline, outcome, onPipe, onChange, onRun } = props
  // The initialiser runs once per mount, so values start afresh for another tool only because the
  // parent gives the form a key of toolId. The source is written last and wins over a default for
  // ds.
  const [values, setValues] = useState<ToolValues>(() => ({ ...initValues(tool), ds: source.accessPath }))
  const session = useSession(() => [source])
  const plan = planQuery(tool, values, source, pipeline, session)
  return (
    <FormFrame
      tool={tool}
      outcome={plan.code ? outcome : { error: plan.refusal }}
      preview={
        plan.code && (
          <CodeBlock aria-label="Code Preview" className="max-h-[min(10rem,20vh)] min-h-15">
            {plan.code}
          </CodeBlock>
        )
      }
      buttons={
        <>
          <PipeButton
            tooltip="Add this step to the pipeline without running"
            disabled={!plan.piped}
            onClick={() => plan.piped && onPipe(plan.piped)}
          />
          <RunButton running={outcome.running} disabled={plan.refusal !== undefined} onClick={() => onRun(values)}>
            Run Selection
          </RunButton>
        </>
      }
    >
      {tool.fields.map((field) =>
        field.id === 'ds' ? (
          <Field key={field.id} stacked label={field.label}>
            <Input readOnly tabIndex={-1} className="bg-hover font-mono text-muted" value={source.accessPath} />
          </Field>
        ) : (
          <FieldRow
            key={field.id}
            dialect="query"
            field={field}
            values={values}
            columnsOf={() => session.factsOf(source)?.columns}
            onChange={(text) => {
              // Built on the old values, so several changes before a render don't overwrite each
              // other. The onChange call then reopens a completed pipeline.
              setValues((old) => ({ ...old, [field.id]: text }))
              onChange()
            }}
          />
        ),
      )}
    </FormFrame>
  )
}

type SelectionQueryProps = { source: QuerySource; run: Run; onClose(): void }

export default function SelectionQuery({ source, run: { state, run, clear }, onClose }: SelectionQueryProps) {
  const [toolId, setToolId] = useState('sel-filter')
  const [pipeline, setPipeline] = useState(NOT_PIPED)
  const { collapsed } = useCollapsed()

  // The timer goes with this dialog, and so can't close the next one.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    // Without success no timer is set, so a failed run leaves the dialog open with its message.
    const timer = state.success ? setTimeout(close, CLOSE_AFTER_MS) : undefined
    return () => clearTimeout(timer)
  }, [state.success])

  const tool = ALL_SELECTION_TOOLS.find(({ id }) => id === toolId)
  // This return must stay below the hooks, which React needs to run in the same order on every
  // render.
  if (!tool) return null

  // Choosing a tool or editing a field means that another step is coming, so a completed pipeline
  // becomes open again. An open one is returned as the same object, which spares a render.
  const continuePipeline = () => setPipeline((old) => (old.isComplete ? { ...old, isComplete: false } : old))
  const handleRunSelection = (values: ToolValues) =>
    run(async () => {
      // The plan is made anew because the session may have moved on since the form was drawn.
      // Tool, values and pipeline are those of the click.
      const { code, refusal } = planQuery(tool, values, source, pipeline, await currentSession(() => [source]))
      if (refusal) throw new Error(refusal)
      await selectRows(code, source)
      // Reached only when the selection was applied. After an error the steps remain for another
      // try.
      setPipeline(NOT_PIPED)
      return 'Selection applied.'
    })

  return (
    <ToolDialog
      title="Select by Query"
      subtitle={<span className="font-mono">{source.accessPath}</span>}
      className="h-[85vh] max-h-170 w-195"
      onClose={onClose}
      browser={{
        categories: SELECTION_CATEGORIES.filter(({ id }) => id !== 'spatial' || /sf/i.test(source.cls)),
        searchPlaceholder: 'Search…',
        toolId,
        // The new id remounts the form, the pipeline is kept and opened for the new tool, and the
        // outcome of the previous tool is cleared.
        onSelect(id) {
          setToolId(id)
          continuePipeline()
          clear()
        },
        collapsed,
        onCollapse: (collapsed) => useCollapsed.setState({ collapsed }),
      }}
      pipeline={
        pipeline.steps.length > 0
          ? { start: source.accessPath, pipeline, current: tool.label, onClear: () => setPipeline(NOT_PIPED) }
          : null
      }
    >
      <SelectionToolForm
        key={toolId}
        tool={tool}
        source={source}
        pipeline={pipeline}
        outcome={state}
        onRun={handleRunSelection}
        onChange={continuePipeline}
        onPipe={(piped) => {
          // The piped plan replaces the whole pipeline, as it already contains the earlier steps.
          setPipeline(piped)
          clear()
        }}
      />
    </ToolDialog>
  )
}
